import type { PackageEditor } from '@/ooxml'

const NAME = 'RecalcDocument'
const FORMAT = '{D5CDD505-2E9C-101B-9397-08002B2CF9AE}'
const TYPE = 'application/vnd.openxmlformats-officedocument.custom-properties+xml'
const NAMESPACE = 'http://schemas.openxmlformats.org/officeDocument/2006/custom-properties'
const VALUES = 'http://schemas.openxmlformats.org/officeDocument/2006/docPropsVTypes'

/** Tells other programs to compute again what depends on the values that were written. */
export function requestRecalculation(editor: PackageEditor): void {
  const path = editor.relationshipsOf(null, 'custom-properties')[0]?.[1]
  const property = (pid: number) =>
    `<property fmtid="${FORMAT}" pid="${pid}" name="${NAME}"><vt:bool>true</vt:bool></property>`
  if (path === undefined) {
    const part = editor.freePath('docProps/custom.xml')
    const content =
      `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Properties xmlns="${NAMESPACE}" xmlns:vt="${VALUES}">` +
      `${property(2)}</Properties>`
    editor.add({ path: part, contentType: TYPE, content })
    editor.relate(null, 'custom-properties', part)
    return
  }
  const text = editor.text(path)!
  if (text.includes(`"${NAME}"`) || text.includes(`'${NAME}'`)) return
  const pids = Array.from(text.matchAll(/\spid\s*=\s*["'](\d+)["']/g), ([, pid]) => Number(pid))
  const next = property(Math.max(1, ...pids) + 1).replaceAll('vt:', prefixOf(text))
  const end = text.lastIndexOf('</')
  editor.write(
    path,
    end < 0 ? text.replace(/\s*\/>\s*$/, `>${next}</Properties>`) : text.slice(0, end) + next + text.slice(end),
  )
}

/** The prefix under which this part knows types of values. */
const prefixOf = (text: string): string => {
  const prefix = new RegExp(`xmlns:([\\w.-]+)\\s*=\\s*["']${VALUES}["']`).exec(text)?.[1]
  return prefix ? `${prefix}:` : 'vt:'
}
