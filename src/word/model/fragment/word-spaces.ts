import { isSpacedLetter } from '@/text/scripts'
import type { DocxCommand } from '../commands'
import type { WordDocument } from '../records/document'
import type { TextRange, WordPosition } from '../records/position'
import { controlAt, inlineControlRange, isTypedIn } from '../reading'
import { inlineLength, paragraphText } from '../text/text'
import { findParagraph } from '../text/walk'
import { behindText, positionAfterDeletion, takenOut, takeOutCommands } from './edit-selection'
import type { ClipboardFragment } from './fragment'

const OPENING = /^[([{“‘«¿¡]/
const CLOSING = /^[.,;:!?…)\]}”’»%]/

const beginsWord = (character: string) => isSpacedLetter(character) || OPENING.test(character)
const endsWord = (character: string) => isSpacedLetter(character) || CLOSING.test(character)

/** The text of a range that holds whole words of one paragraph, without a space at either end. */
function wordsIn(document: WordDocument, { anchor, focus }: TextRange) {
  const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, anchor.blockId) : undefined
  if (!paragraph) return undefined
  const text = paragraphText(paragraph)
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  const words = text.slice(from, to)
  const [first, last] = [words.charAt(0), words.slice(-1)]
  const [before, after] = [text.charAt(from - 1), text.charAt(to)]
  const isCut = (isSpacedLetter(before) && isSpacedLetter(first)) || (isSpacedLetter(last) && isSpacedLetter(after))
  return isCut || !beginsWord(first) || !endsWord(last) ? undefined : { from, to, first, last, before, after }
}

/** The range with the space that would be left over once its words are gone. */
function withSpareSpace(document: WordDocument, range: TextRange): TextRange {
  const words = wordsIn(document, range)
  if (!words) return range
  const { from, to, before, after } = words
  const { blockId } = range.anchor
  const isSpareBefore = before === ' ' && (after === '' || after === ' ' || CLOSING.test(after))
  const isSpareBehind = !isSpareBefore && after === ' ' && (before === '' || OPENING.test(before))
  if (!isSpareBefore && !isSpareBehind) return range
  return {
    anchor: { blockId, offset: isSpareBefore ? from - 1 : from },
    focus: { blockId, offset: isSpareBehind ? to + 1 : to },
  }
}

/** Puts dragged text to another place, with spaces where its words would touch others. */
function insertDragged(
  document: WordDocument,
  range: TextRange,
  fragment: ClipboardFragment,
  dropped: WordPosition,
  at: WordPosition,
): DocxCommand[] {
  const words = wordsIn(document, range)
  const [piece] = fragment.blocks
  const target = findParagraph(document, dropped.blockId)
  const insert: DocxCommand = { type: 'fragment.insert', at, fragment: behindText(document, fragment, dropped) }
  // What goes with its end stands in a paragraph of its own.
  if (!words || fragment.hasEnd || !target || piece?.type !== 'paragraph') return [insert]
  const text = paragraphText(target)
  const [before, after] = [text.charAt(dropped.offset - 1), text.charAt(dropped.offset)]
  const space = (offset: number): DocxCommand => ({
    type: 'text.insert',
    at: { blockId: at.blockId, offset },
    text: ' ',
  })
  const start = endsWord(before) && beginsWord(words.first) ? at.offset + 1 : at.offset
  return [
    ...(start > at.offset ? [space(at.offset)] : []),
    { ...insert, at: { ...at, offset: start } },
    ...(endsWord(words.last) && beginsWord(after) ? [space(start + inlineLength(piece.children))] : []),
  ]
}

/** Copies dragged text to where it's dropped. */
export const copyDraggedText = (
  document: WordDocument,
  range: TextRange,
  fragment: ClipboardFragment,
  dropped: WordPosition,
): readonly DocxCommand[] => insertDragged(document, range, fragment, dropped, dropped)

/** Moves dragged text to where it's dropped; nothing when that lies inside it. */
export function moveDraggedText(
  document: WordDocument,
  range: TextRange,
  fragment: ClipboardFragment,
  dropped: WordPosition,
): readonly DocxCommand[] | undefined {
  const taken = withSpareSpace(document, range)
  const at = positionAfterDeletion(document, taken, dropped)
  if (!at) return undefined
  const deletion = takeOutCommands(document, fragment, [{ type: 'text.delete', range: taken }])
  // To the front of a field that it comes from it goes in the field.
  const field = controlAt(document, range)
  const start = field && isTypedIn(field) ? inlineControlRange(document, field)?.anchor : undefined
  const isInControl = start?.blockId === dropped.blockId && start.offset === dropped.offset
  const place = isInControl ? ({ ...at, isInControl } as const) : at
  return [...deletion, ...insertDragged(document, range, takenOut(document, fragment), dropped, place)]
}
