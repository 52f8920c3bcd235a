import {
  boxedCaptionHost,
  captionBoxOf,
  captionParts,
  type DrawingNode,
  findInlineNode,
  inlineLength,
  type InlineNode,
  mapNodes,
  mapParagraphs,
  type ObjectPlacement,
  type ObjectPosition,
  type ParagraphBlock,
  paragraphText,
  walkInlineNodes,
  type WordDrawingElement,
} from '@/word/model'
import type { DocumentEdit } from './document-edit'
import { findNode, replaceNode } from './inline-nodes'
import { sectionAt } from './text-width'

/** Nodes with each paragraph in their text boxes mapped. What doesn't change is shared. */
export const mapBoxedParagraphs = (
  nodes: readonly InlineNode[],
  map: (text: ParagraphBlock) => ParagraphBlock,
): readonly InlineNode[] =>
  mapNodes(nodes, (node) => {
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element) => {
      const textBlocks = element.textBlocks && mapParagraphs(element.textBlocks, map)
      return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
    })
    return elements.some((element, index) => element !== node.elements[index]) ? { ...node, elements } : node
  })

/** Gives a caption in a text box other content. Answers whether there is such a caption. */
export function changeBoxedCaption(
  edit: DocumentEdit,
  id: string,
  change: (children: readonly InlineNode[]) => readonly InlineNode[],
): boolean {
  const host = boxedCaptionHost(edit.document, id)
  if (!host) return false
  edit.checkBlocks([host.id])
  const children = mapBoxedParagraphs(host.children, (text) =>
    text.id === id ? { ...text, children: change(text.children) } : text,
  )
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

/** About the height of a caption's line in CSS pixels, the width of its letters, and the room between it and its object. */
const LINE = 18
const LETTER = 5
const GAP = 4

/** A text box as wide as an object that text runs round, right below or above it. Nothing for objects that it can't follow. */
export function besideObject(
  edit: DocumentEdit,
  node: InlineNode,
  target: string,
  caption: ParagraphBlock,
  isAbove: boolean,
): DrawingNode | undefined {
  const text = paragraphText(caption)
  const heightIn = (width: number) => Math.ceil((text.length * LETTER) / width) * LINE + GAP
  const place = placeOfCaption(edit, node, target, heightIn, isAbove)
  if (!place) return undefined
  const { widthPx, heightPx: height } = place
  const element: WordDrawingElement = {
    id: edit.ids.next('element'),
    kind: 'shape',
    shapeType: 'rectangle',
    x: 0,
    y: 0,
    width: widthPx,
    height,
    zIndex: 0,
    fill: 'none',
    stroke: 'none',
    text,
    textBlocks: [caption],
    textMargins: { top: isAbove ? 0 : GAP, right: 0, bottom: isAbove ? GAP : 0, left: 0 },
    verticalAlignment: 'top',
    textFit: 'resize',
  }
  const box: DrawingNode = {
    id: edit.ids.next('insert'),
    type: 'inlineDrawing',
    ...place,
    elements: [element],
  }
  return box
}

/** Files round places, and nobody puts a caption back to the very pixel. */
const isClose = (one: ObjectPosition = {}, other: ObjectPosition = {}) =>
  one.relativeTo === other.relativeTo &&
  one.align === other.align &&
  Math.abs((one.offsetPx ?? 0) - (other.offsetPx ?? 0)) < 8

const isInText = (node: InlineNode): boolean => !('wrap' in node) || (node.wrap ?? 'inline') === 'inline'

/** What a caption may hold to stand in a text box: notes and comments have no place there, and changes no review. */
const PLAIN: ReadonlySet<string> = new Set(['text', 'tab', 'break', 'math', 'hyperlink', 'bookmark', 'field'])

function fitsIntoBox(caption: ParagraphBlock): boolean {
  let isPlain = !caption.markRevision && !caption.propertyRevision && !caption.markFormatRevision
  walkInlineNodes([caption], ({ type }) => (isPlain &&= PLAIN.has(type)))
  return isPlain
}

/** An object that text runs round from now on takes the caption beside its paragraph along into a text box. */
function putIntoBox(edit: DocumentEdit, node: InlineNode, { id, children }: ParagraphBlock): void {
  if (children.some((other) => other.id !== node.id && inlineLength([other]) > 0)) return
  for (const side of ['after', 'before'] as const) {
    const caption = edit.neighbour(id, side)
    if (caption?.type !== 'paragraph' || !captionParts(caption) || !fitsIntoBox(caption)) continue
    const { keepWithNext, ...format } = caption.format
    // Captions above objects stay with what follows, and those above tables belong to these.
    const isAbove = keepWithNext === true || edit.neighbour(caption.id, 'after')?.type === 'table'
    if (isAbove !== (side === 'before')) continue
    const box = besideObject(edit, node, id, { ...caption, format: { ...format, spaceAfterPt: 0 } }, isAbove)
    if (!box) return
    const { selection } = edit
    edit.removeBlocks([caption.id])
    const { offset } = findNode(edit, node.id, 'Object', node.type)
    edit.insertInlines({ blockId: id, offset: offset + 1 }, [box])
    // The object stays selected.
    edit.selection = selection
    return
  }
}

/** Back in the text, an object has its caption in a paragraph again. */
function takeOutOfBox(edit: DocumentEdit, id: string, box: DrawingNode, isAbove: boolean): void {
  const texts = box.elements.flatMap(({ textBlocks = [] }) => textBlocks)
  const captions = texts.map((text) => {
    if (text.type !== 'paragraph') return text
    const { spaceAfterPt: _, ...format } = text.format
    return { ...text, format: { ...format, ...(isAbove && { keepWithNext: true }) } }
  })
  replaceNode(edit, findNode(edit, box.id, 'Caption', 'inlineDrawing'), [])
  edit.insertBlocks(id, isAbove ? 'before' : 'after', captions)
}

/** The caption of an object that was moved, resized or wrapped goes along, unless somebody has put it elsewhere. */
export function takeCaptionAlong(edit: DocumentEdit, before: InlineNode, after: InlineNode): void {
  const { paragraph } = findInlineNode(edit.document, after.id) ?? {}
  if (!paragraph) return
  if (isInText(before) && !isInText(after)) return putIntoBox(edit, after, paragraph)
  const box = captionBoxOf(paragraph, after.id)
  if (!box) return
  const heightIn = () => box.heightPx ?? 0
  for (const isAbove of [false, true]) {
    const [old, now] = [before, after].map((node) => placeOfCaption(edit, node, paragraph.id, heightIn, isAbove))
    if (!old || !isClose(old.verticalPosition, box.verticalPosition)) continue
    if (!isClose(old.horizontalPosition, box.horizontalPosition)) continue
    if (isInText(after)) return takeOutOfBox(edit, paragraph.id, box, isAbove)
    if (!now) continue
    const elements = box.elements.map((one) => (one.width === box.widthPx ? { ...one, width: now.widthPx } : one))
    return replaceNode(edit, findNode(edit, box.id, 'Caption', 'inlineDrawing'), [{ ...box, ...now, elements }])
  }
}
