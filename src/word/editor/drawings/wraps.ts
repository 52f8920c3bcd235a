import type { IconName, TextKey, TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import { type DocxCommand, findInlineNode, type ObjectPlacement } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

type Wrap = NonNullable<ObjectPlacement['wrap']>

/** How text flows round an object. */
const WRAPS: readonly (readonly [id: Wrap & TextIn<'docx.wrap'>, icon: IconName])[] = [
  ['inline', 'wrap-inline'],
  ['square', 'wrap-square'],
  ['tight', 'pane-picture'],
  ['through', 'pane-picture'],
  ['topBottom', 'wrap-top-bottom'],
  ['behindText', 'send-back'],
  ['inFrontText', 'bring-front'],
]

export const wrapItems = (tr: (key: TextKey) => string, current: string | undefined): MenuItem[] =>
  WRAPS.map(([id, icon]) => ({ id, icon, label: tr(`docx.wrap.${id}`), checked: (current ?? 'inline') === id }))

/** Between an object and the text beside it, in CSS pixels. */
const BESIDE_TEXT = 12

/** Another wrap. Text that begins to flow beside an object keeps a little away from it. */
export const wrapFormat = (
  wrap: string,
  object: ObjectPlacement | undefined,
): Pick<ObjectPlacement, 'wrap' | 'distanceFromTextPx'> => ({
  wrap: wrap as Wrap,
  ...(['square', 'tight', 'through'].includes(wrap) &&
    !object?.distanceFromTextPx?.left &&
    !object?.distanceFromTextPx?.right && {
      distanceFromTextPx: { top: 0, bottom: 0, ...object?.distanceFromTextPx, left: BESIDE_TEXT, right: BESIDE_TEXT },
    }),
})

export type Side = 'left' | 'center' | 'right'
/** Objects in a line go with their paragraph; the others stand at that side of the text. */
export function objectSideCommands(
  { snapshot }: Pick<DocxEditorController, 'snapshot'>,
  side: Side,
): readonly DocxCommand[] {
  const { document, selection } = snapshot.value
  const paragraphs = new Set<string>()
  const moves = (selection?.kind === 'object' ? (selection.objectIds ?? []) : []).flatMap((id): DocxCommand[] => {
    const found = findInlineNode(document, id)
    const node = found?.node
    if (node?.type !== 'inlinePicture' && node?.type !== 'inlineDrawing') return []
    if ((node.wrap ?? 'inline') === 'inline') {
      paragraphs.add(found!.paragraph.id)
      return []
    }
    const format = { horizontalPosition: { relativeTo: 'column', align: side } }
    return [
      node.type === 'inlinePicture'
        ? { type: 'picture.format', pictureId: id, format }
        : { type: 'drawing.format', drawingId: id, format },
    ]
  })
  const format = { alignment: side }
  return [
    ...moves,
    ...(paragraphs.size ? [{ type: 'paragraph.format' as const, blockIds: [...paragraphs], format }] : []),
  ]
}
