import type { PackageEditor } from '@/ooxml'
import { nextPath } from './media'

/** Parts that belong to one owner; everything else can be shared. */
const OWNED: ReadonlySet<string> = new Set([
  'chart',
  'chartEx',
  'diagramData',
  'diagramLayout',
  'diagramQuickStyle',
  'diagramColors',
  'diagramDrawing',
  'package',
  'chartUserShapes',
  'themeOverride',
  'chartStyle',
  'chartColorStyle',
])

/** A second part like the first, with copies of what only the first may have. `moved` are parts that it has others for. */
export function copyPart(editor: PackageEditor, source: string, moved?: ReadonlyMap<string, string>): string {
  const [, prefix, extension] = /^(.*?)\d*\.([^.]+)$/.exec(source)!
  const path = nextPath(editor, prefix!, extension!)
  const bytes = editor.bytes(source)!
  const text = extension === 'xml' ? editor.text(source)! : undefined
  const contentType = editor.contentType(source)
  if (contentType) editor.add({ path, contentType, content: text ?? bytes })
  else editor.write(path, text ?? bytes)
  const ids = new Map<string, string>()
  for (const { id, type, kind, target, isExternal, partPath } of editor.relationships(source)) {
    const isOwned = partPath !== undefined && OWNED.has(kind)
    const linked = isOwned ? copyPart(editor, partPath) : (moved?.get(partPath ?? '') ?? partPath ?? target)
    // Diagrams name their drawing by its id, too.
    ids.set(id, editor.relate(path, type, linked, isExternal, id))
  }
  if (text !== undefined) editor.write(path, withIds(text, ids))
  return path
}

/** The text with other ids in the places of relationships. */
export function withIds(text: string, ids: ReadonlyMap<string, string>): string {
  return text.replaceAll(
    /(\s[\w.-]+:(?:id|embed|link|pict|dm|lo|qs|cs)\s*=\s*")([^"]*)"/g,
    (whole, start: string, id: string) => (ids.has(id) ? `${start}${ids.get(id)}"` : whole),
  )
}
