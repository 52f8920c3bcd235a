import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import type { WordPosition } from '../records/position'
import { childrenOf, isDeletion, type InlineNode, type ObjectPlacement, type ObjectPosition } from '../records/inline'
import { inlineLength, inlineNodeLength, OBJECT_CHARACTER, paragraphText } from './text'
import { findParagraph } from './walk'

/*
 * Objects beside the text belong to a paragraph and take a place among its letters, where nobody sees them: people write,
 * delete and go past them.
 */

export interface ObjectPlace {
  readonly id: string
  readonly offset: number
}

export const isBesideText = (node: InlineNode): node is InlineNode & ObjectPlacement =>
  'wrap' in node && (node.wrap ?? 'inline') !== 'inline'

/** An object among the letters of its line. */
export function inLine<Placed extends InlineNode & ObjectPlacement>(node: Placed): Placed {
  const { alignment: _, horizontalPosition: __, verticalPosition: ___, ...rest } = node
  return { ...rest, wrap: 'inline' } as Placed
}

/** The objects beside a paragraph's text, in order. */
export function objectsBeside({ children }: ParagraphBlock): readonly ObjectPlace[] {
  const found: ObjectPlace[] = []
  const visit = (nodes: readonly InlineNode[], from: number) => {
    let offset = from
    for (const node of nodes) {
      if (isBesideText(node)) found.push({ id: node.id, offset })
      const inner = isDeletion(node) ? undefined : childrenOf(node)
      if (inner) visit(inner, offset)
      offset += inlineNodeLength(node)
    }
  }
  visit(children, 0)
  return found
}

/** The next offset, on one side, at which a letter or the paragraph's end stands: the same unless objects lie between. */
export function pastObjects(paragraph: ParagraphBlock, offset: number, step: 1 | -1): number {
  const text = paragraphText(paragraph)
  const isObject = (at: number) => text[step > 0 ? at : at - 1] === OBJECT_CHARACTER
  if (!isObject(offset)) return offset
  const places = new Set(objectsBeside(paragraph).map((one) => one.offset))
  let at = offset
  while (isObject(at) && places.has(step > 0 ? at : at - 1)) at += step
  return at
}

/** Where somebody writes: behind the letter before, and in front of the text behind the objects that it begins with. */
export const writingOffset = (paragraph: ParagraphBlock, offset: number): number =>
  pastObjects(paragraph, offset, -1) || pastObjects(paragraph, offset, 1)

/**
 * Where typed letters go: in front of a paragraph's words also before the objects that stand there, so that these go along
 * with the words when a line is begun above them.
 */
export function typingOffset(paragraph: ParagraphBlock, offset: number): number {
  const place = writingOffset(paragraph, offset)
  return place < inlineLength(paragraph.children) && pastObjects(paragraph, place, -1) === 0 ? 0 : place
}

/** Before a paragraph's words, also before the objects that stand beside them there. */
export function beforeObjects(document: WordDocument, at: WordPosition): WordPosition {
  const paragraph = at.offset > 0 ? findParagraph(document, at.blockId) : undefined
  return paragraph && typingOffset(paragraph, at.offset) === 0 ? { ...at, offset: 0 } : at
}

/** Where whole paragraphs, tables and breaks go in: at either end of a paragraph, objects stay beside its words. */
export function placeOfBlocks(document: WordDocument, at: WordPosition): WordPosition {
  const paragraph = findParagraph(document, at.blockId)
  const length = paragraph ? inlineLength(paragraph.children) : 0
  const isBehindWords =
    paragraph && pastObjects(paragraph, 0, 1) < length && pastObjects(paragraph, at.offset, 1) === length
  return isBehindWords ? { ...at, offset: length } : beforeObjects(document, at)
}

/** Where a paragraph parts for a new line or page: objects stay with the text beside them. */
export function splittingOffset(paragraph: ParagraphBlock, offset: number): number {
  const length = inlineLength(paragraph.children)
  return pastObjects(paragraph, offset, 1) === length ? length : pastObjects(paragraph, offset, -1)
}

/** What is aligned with something stays so. */
const shifted = (position: ObjectPosition | undefined, by: number): ObjectPosition =>
  position?.align ? position : { ...position, offsetPx: (position?.offsetPx ?? 0) + by }

/** An object beside the text so many pixels to the right and below. */
export const movedBy = <Node extends ObjectPlacement>(node: Node, dx: number, dy: number): Node => ({
  ...node,
  horizontalPosition: shifted(node.horizontalPosition, dx),
  verticalPosition: shifted(node.verticalPosition, dy),
})

/** So far a copy lies from its original when nobody says where. Pixels. */
export const COPY_OFFSET = 16

/** What a stretch of a paragraph holds between its objects, whether these stand in line or beside the text. */
export function lettersIn(paragraph: ParagraphBlock, from: number, to: number): { from: number; to: number }[] {
  let end = from
  return paragraphText(paragraph)
    .slice(from, to)
    .split(OBJECT_CHARACTER)
    .flatMap(({ length }) => {
      const start = end
      end += length + 1
      return length > 0 ? [{ from: start, to: start + length }] : []
    })
}
