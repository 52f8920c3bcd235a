import {
  boxedCaptionHost,
  captionBoxOf,
  type DrawingNode,
  findInlineNode,
  type InlineNode,
  mapNodes,
  mapParagraphs,
  type ObjectPlacement,
  type ObjectPosition,
  type ParagraphBlock,
} from '@/word/model'
import type { DocumentEdit } from './document-edit'
import { findNode, replaceNode } from './inline-nodes'
import { sectionAt } from './text-width'

/** Gives a caption in a text box other content. Answers whether there is such a caption. */
export function changeBoxedCaption(
  edit: DocumentEdit,
  id: string,
  change: (children: readonly InlineNode[]) => readonly InlineNode[],
): boolean {
  const host = boxedCaptionHost(edit.document, id)
  if (!host) return false
  edit.checkBlocks([host.id])
  const changed = (text: ParagraphBlock): ParagraphBlock =>
    text.id === id ? { ...text, children: change(text.children) } : text
  const children = mapNodes(host.children, (node) => {
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element) => {
      const textBlocks = element.textBlocks && mapParagraphs(element.textBlocks, changed)
      return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
    })
    return elements.some((element, index) => element !== node.elements[index]) ? { ...node, elements } : node
  })
  edit.replace({ ...edit.paragraph(host.id), children })
  return true
}

/**
 * Where the caption of an aligned object stands. Other programs put what is aligned to the same side of a column next to
 * each other, so that it goes by the margins, where they are the column's edges.
 */
function placeBeside(edit: DocumentEdit, place: ObjectPosition | undefined, target: string) {
  const isColumn = (place?.relativeTo ?? 'column') === 'column' && edit.blocks.isTopLevel(target)
  const isMargin = place?.align !== undefined && isColumn && (sectionAt(edit, target)?.columnCount ?? 1) === 1
  return isMargin ? { ...place, relativeTo: 'margin' } : place
}

type CaptionPlace = ObjectPlacement & Required<Pick<DrawingNode, 'widthPx' | 'heightPx'>>

/**
 * Where the text box with a caption stands: as wide as an object that text runs round, right below or above it. Nothing
 * for objects that it can't follow.
 */
export function placeOfCaption(
  edit: DocumentEdit,
  node: InlineNode,
  target: string,
  heightIn: (width: number) => number,
  isAbove: boolean,
): CaptionPlace | undefined {
  if (node.type !== 'inlinePicture' && node.type !== 'inlineDrawing' && node.type !== 'inlineShape') return undefined
  const { wrap = 'inline', widthPx = 0, heightPx = 0, verticalPosition = {}, distanceFromTextPx: distance } = node
  const { relativeTo, align, offsetPx = 0 } = verticalPosition
  if (wrap === 'inline' || !widthPx || !heightPx || (align !== undefined && align !== 'top')) return undefined
  const horizontalPosition = placeBeside(edit, node.horizontalPosition, target)
  const height = heightIn(widthPx)
  return {
    wrap: wrap === 'tight' || wrap === 'through' ? 'square' : wrap === 'behindText' ? 'inFrontText' : wrap,
    ...(node.wrapText && { wrapText: node.wrapText }),
    ...(distance && { distanceFromTextPx: distance }),
    ...(node.alignment && { alignment: node.alignment }),
    ...(horizontalPosition && { horizontalPosition }),
    verticalPosition: { ...(relativeTo && { relativeTo }), offsetPx: offsetPx + (isAbove ? -height : heightPx) },
    widthPx,
    heightPx: height,
  }
}

/** Files round places. */
const isClose = (one: ObjectPosition = {}, other: ObjectPosition = {}) =>
  one.relativeTo === other.relativeTo &&
  one.align === other.align &&
  Math.abs((one.offsetPx ?? 0) - (other.offsetPx ?? 0)) < 2

/** The caption of an object that was moved or resized goes along, unless somebody has put it elsewhere. */
export function takeCaptionAlong(edit: DocumentEdit, before: InlineNode, after: InlineNode): void {
  const { paragraph } = findInlineNode(edit.document, after.id) ?? {}
  const box = paragraph && captionBoxOf(paragraph, after.id)
  if (!box) return
  const heightIn = () => box.heightPx ?? 0
  for (const isAbove of [false, true]) {
    const [old, now] = [before, after].map((node) => placeOfCaption(edit, node, paragraph.id, heightIn, isAbove))
    if (!old || !now || !isClose(old.verticalPosition, box.verticalPosition)) continue
    if (!isClose(old.horizontalPosition, box.horizontalPosition)) continue
    const elements = box.elements.map((one) => (one.width === box.widthPx ? { ...one, width: now.widthPx } : one))
    return replaceNode(edit, findNode(edit, box.id, 'Caption', 'inlineDrawing'), [{ ...box, ...now, elements }])
  }
}
