import type { IconName, TextKey, TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import {
  COPY_OFFSET,
  type DocxCommand,
  findInlineNode,
  isBesideText,
  type ObjectPlacement,
  type WordPosition,
} from '@/word/model'
import { caretRectInHost } from '@/word/canvas'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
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

/** Text that begins to flow beside an object keeps a little away from it. */
const distanceFor = (wrap: Wrap, { distanceFromTextPx: distance }: ObjectPlacement): ObjectPlacement =>
  ['square', 'tight', 'through'].includes(wrap) && !distance?.left && !distance?.right
    ? { distanceFromTextPx: { top: 0, bottom: 0, ...distance, left: BESIDE_TEXT, right: BESIDE_TEXT } }
    : {}

const scaleOf = (page: HTMLElement) => page.getBoundingClientRect().width / page.offsetWidth || 1

/** A place in the window, from the column and the paragraph. */
function placeIn(paragraph: Element, page: HTMLElement, box: { readonly left: number; readonly top: number }) {
  const text = paragraph.getBoundingClientRect()
  const scale = scaleOf(page)
  const indent = Number.parseFloat(getComputedStyle(paragraph).marginLeft) || 0
  const above = Number(paragraph.getAttribute(marks.spaceAbove))
  const down = (box.top - text.top) / scale + above
  return {
    horizontalPosition: { relativeTo: 'column', offsetPx: Math.round((box.left - text.left) / scale + indent) },
    // Any higher, the line above would make way for it.
    verticalPosition: { relativeTo: 'paragraph', offsetPx: Math.ceil(down - 0.1) },
  }
}

/** Where an object of a line is seen. Nothing in views without pages. */
function seenPlace(root: HTMLElement | undefined, id: string): ObjectPlacement {
  const object = root?.querySelector<HTMLElement>(`[${marks.nodeId}="${CSS.escape(id)}"][${marks.inlineOffsetStart}]`)
  const paragraph = object?.closest(`[${marks.blockId}]`)
  const page = object?.closest<HTMLElement>(`.${classes.page}`)
  return paragraph && page ? placeIn(paragraph, page, object!.getBoundingClientRect()) : {}
}

/**
 * A new shape stands in its line. Where objects in front of the text would hide it there, it lies in front of them, a step
 * beside their corners.
 */
export function placeOfNewShape(
  { snapshot, editorRoot }: Pick<DocxEditorController, 'snapshot' | 'editorRoot'>,
  at: WordPosition,
  { widthPx = 0, heightPx = 0 }: { readonly widthPx?: number; readonly heightPx?: number },
): ObjectPlacement {
  const { value: root } = editorRoot
  const caret = root && caretRectInHost(root, at)
  const paragraph = [...(root?.querySelectorAll(`[${marks.blockId}="${CSS.escape(at.blockId)}"]`) ?? [])].find(
    (one) => one.getBoundingClientRect().bottom >= (caret?.top ?? Infinity),
  )
  const page = paragraph?.closest<HTMLElement>(`.${classes.page}`)
  if (!caret || !paragraph || !page) return { wrap: 'inline' }
  const before = [...page.querySelectorAll(`[${marks.nodeId}][${marks.inlineOffsetStart}]`)].flatMap((element) => {
    const node = findInlineNode(snapshot.value.document, element.getAttribute(marks.nodeId)!)?.node
    return node && isBesideText(node) && node.wrap === 'inFrontText' ? [element.getBoundingClientRect()] : []
  })
  const scale = scaleOf(page)
  const [right, bottom] = [caret.left + widthPx * scale, caret.top + heightPx * scale]
  const isHidden = before.some(
    (box) => box.left < right && box.right > caret.left && box.top < bottom && box.bottom > caret.top,
  )
  if (!isHidden) return { wrap: 'inline' }
  const step = COPY_OFFSET * scale
  // At a line's end it would stand beside the text, or beyond the paper.
  const text = paragraph.getBoundingClientRect()
  const left = Math.max(text.left, Math.min(caret.left, text.right - widthPx * scale))
  const top = Math.min(caret.top, page.getBoundingClientRect().bottom - heightPx * scale)
  const isTaken = (by: number) =>
    before.some((box) => Math.abs(box.left - left - by) < step && Math.abs(box.top - top - by) < step)
  let by = 0
  while (isTaken(by)) by += step
  return { wrap: 'inFrontText', ...placeIn(paragraph, page, { left: left + by, top: top + by }) }
}

/**
 * Another wrap for the selected objects. One that leaves its line stays where it was, and one that is put in front of the
 * text lies in front of other objects, too.
 */
export function objectWrapCommands(
  { snapshot, editorRoot }: Pick<DocxEditorController, 'snapshot' | 'editorRoot'>,
  chosen: string,
): readonly DocxCommand[] {
  const { document, selection } = snapshot.value
  const wrap = chosen as Wrap
  return (selection?.kind === 'object' ? (selection.objectIds ?? []) : []).flatMap((id): DocxCommand[] => {
    const node = findInlineNode(document, id)?.node
    if (node?.type !== 'inlinePicture' && node?.type !== 'inlineDrawing' && node?.type !== 'inlineShape') return []
    const isLeaving = wrap !== 'inline' && (node.wrap ?? 'inline') === 'inline'
    const lifted = wrap === 'inFrontText' ? { __docxStackHeight: null } : {}
    const format = { wrap, ...lifted, ...(isLeaving && seenPlace(editorRoot.value, id)) }
    if (node.type === 'inlineShape') return [{ type: 'shape.format', shapeId: id, format }]
    const spaced = { ...format, ...distanceFor(wrap, node) }
    return [
      node.type === 'inlinePicture'
        ? { type: 'picture.format', pictureId: id, format: spaced }
        : { type: 'drawing.format', drawingId: id, format: spaced },
    ]
  })
}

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
