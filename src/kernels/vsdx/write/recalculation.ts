import type { PackageEditor } from '@/ooxml'
import { tag, XmlPiece } from './xml-piece'

const NAME = 'RecalcDocument'
const FORMAT = '{D5CDD505-2E9C-101B-9397-08002B2CF9AE}'
const TYPE = 'application/vnd.openxmlformats-officedocument.custom-properties+xml'
const NAMESPACE = 'http://schemas.openxmlformats.org/officeDocument/2006/custom-properties'
const VALUES = 'http://schemas.openxmlformats.org/officeDocument/2006/docPropsVTypes'

/** Tells other programs to compute again what depends on the values that were written. */
export function requestRecalculation(editor: PackageEditor): void {
  const path = editor.relationshipsOf(null, 'custom-properties')[0]?.[1]
  const known = path === undefined ? '' : editor.text(path)!
  // A damaged part may hold nothing that can be read.
  const text =
    known || `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${tag('Properties', { xmlns: NAMESPACE })}`
  if (text.includes(`"${NAME}"`) || text.includes(`'${NAME}'`)) return
  const pids = Array.from(text.matchAll(/\spid\s*=\s*["'](\d+)["']/g), ([, pid]) => Number(pid))
  const start = text.search(/<[^?!]/)
  const root = XmlPiece.read(text.slice(start).trimEnd())
  // Whatever names the part declares, those of this element are its own.
  const value = tag('vt:bool', { 'xmlns:vt': VALUES }, 'true')
  const attributes = { xmlns: NAMESPACE, fmtid: FORMAT, pid: Math.max(1, ...pids) + 1, name: NAME }
  root.append(XmlPiece.make('property', attributes, value))
  const content = text.slice(0, start) + root.toString()
  if (path !== undefined) return editor.write(path, content)
  const part = editor.freePath('docProps/custom.xml')
  editor.add({ path: part, contentType: TYPE, content })
  editor.relate(null, 'custom-properties', part)
}
