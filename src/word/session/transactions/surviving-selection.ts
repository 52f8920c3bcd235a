import { caretAfter, changesBetween, placeAfter } from '@/text/differences'
import {
  findBlock,
  findParagraph,
  inlineLength,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type SelectionSnapshot,
  selectionSnapshot,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'

/**
 * A selection in a later version of its document. An end whose paragraph is gone goes to the nearest one that is left. With
 * `followsText`, ends stay at their letters when somebody else has changed the text before them.
 */
export function survivingSelection(
  selection: WordSelection | null,
  before: WordDocument,
  after: WordDocument,
  { followsText = false }: { readonly followsText?: boolean } = {},
): SelectionSnapshot | null {
  if (!selection) return null
  const offsets = [selection.anchor.offset, selection.focus.offset]
  const isRange = selection.anchor.blockId === selection.focus.blockId && offsets[0] !== offsets[1]
  const move = (position: WordPosition): WordPosition | undefined => {
    const paragraph = findParagraph(after, position.blockId)
    const old = followsText ? findParagraph(before, position.blockId) : undefined
    if (!paragraph) {
      if (findBlock(after, position.blockId)) return position
      return (old && placeWhereJoined(position, old, before, after)) ?? nearestPosition(position, before, after)
    }
    const changes = old && old !== paragraph ? changesBetween(paragraphText(old), paragraphText(paragraph)) : []
    if (old && changes.some(({ start, end }) => end > start)) {
      const place = placeWhereSplit(position, old, before, after)
      if (place) return place
    }
    // What was put in right before selected letters isn't selected: a key would replace it.
    const isFirst = old !== undefined && isRange && position.offset === Math.min(...offsets)
    const place = isFirst
      ? caretAfter(position.offset, paragraphText(old), paragraphText(paragraph), true)
      : placeAfter(position.offset, changes)
    const offset = Math.min(place, inlineLength(paragraph.children))
    return offset === position.offset ? position : { ...position, offset }
  }
  const moved = [move(selection.anchor), move(selection.focus)] as const
  const [anchor, focus] = (followsText && isRange && onSameWords(selection, moved, before, after)) || moved
  if (!anchor || !focus) return null
  // Where a chosen table stood, one writes on.
  const isGone = selection.kind === 'table' && !findBlock(after, selection.anchor.blockId)
  return selectionSnapshot(after, isGone ? { kind: 'text', anchor, focus } : { ...selection, anchor, focus })
}

type Ends = readonly [anchor: WordPosition | undefined, focus: WordPosition | undefined]

/**
 * Where selected words stand in a paragraph that was written anew. Letter by letter, their ends may have come to letters
 * beside them that are the same.
 */
function onSameWords(selection: WordSelection, [anchor, focus]: Ends, before: WordDocument, after: WordDocument) {
  const [old, now] = [findParagraph(before, selection.anchor.blockId), anchor && findParagraph(after, anchor.blockId)]
  if (!old || !now || !anchor || !focus || focus.blockId !== now.id) return undefined
  const isBackwards = selection.anchor.offset > selection.focus.offset
  const inOrder = (ends: readonly [WordPosition, WordPosition]) =>
    (isBackwards ? ends.toReversed() : ends).map(({ offset }) => offset) as [number, number]
  const words = paragraphText(old).slice(...inOrder([selection.anchor, selection.focus]))
  const text = paragraphText(now)
  const [start, end] = inOrder([anchor, focus])
  const place = start < end ? text.indexOf(words, Math.max(0, start - words.length + 1)) : -1
  if (place < 0 || place >= end || text.slice(start, end) === words) return undefined
  const ends = [place, place + words.length].map((offset) => ({ blockId: now.id, offset }))
  return (isBackwards ? ends.toReversed() : ends) as [WordPosition, WordPosition]
}

/** As many letters before a caret tell that a person can go on there. */
const LETTERS_BEFORE = 12

/** The cells that somebody comes to next who fills a table, and whether they are free. */
function cellsAhead({ blocks }: Pick<WordDocument, 'blocks'>, paragraphId: string): readonly string[] {
  const holds = (one: Pick<WordDocument, 'blocks'>) => paragraphsOf(one).some(({ id }) => id === paragraphId)
  for (const block of blocks) {
    if (block.type !== 'table' || !holds({ blocks: [block] })) continue
    const row = block.rows.findIndex(({ cells }) => cells.some(holds))
    const { cells } = block.rows[row]!
    const place = cells.findIndex(holds)
    const next = [...cells.slice(place + 1), ...(block.rows[row + 1]?.cells ?? [])]
    const ahead = next.map((cell) => `${cell.id} ${paragraphsOf(cell).some(paragraphText)}`)
    return [...cellsAhead(cells[place]!, paragraphId), ...ahead]
  }
  return []
}

/**
 * Whether a person who writes at a place finds the letters before it in a later version, wherever they have gone, and in a
 * table the same cells behind it.
 */
export function canWriteOn(place: WordPosition, before: WordDocument, after: WordDocument): boolean {
  const old = findParagraph(before, place.blockId)
  if (!old) return true
  const [ahead, aheadNow] = [before, after].map((document) => cellsAhead(document, place.blockId).join())
  if (ahead !== aheadNow && findParagraph(after, place.blockId)) return false
  const written = paragraphText(old).slice(Math.max(0, place.offset - LETTERS_BEFORE), place.offset)
  if (!written && !findParagraph(after, place.blockId)) return false
  const now = survivingSelection({ anchor: place, focus: place, kind: 'text' }, before, after, { followsText: true })
  const paragraph = now && findParagraph(after, now.focus.blockId)
  const found = paragraph ? paragraphText(paragraph).slice(0, now.focus.offset) : ''
  // Where the paragraph was split, fewer may stand before it.
  return found.endsWith(written) || (found !== '' && written.endsWith(found))
}

/** Where a place is whose paragraph was taken apart, with all of its letters left. */
function placeWhereSplit(
  { blockId, offset }: WordPosition,
  old: ParagraphBlock,
  before: WordDocument,
  after: WordDocument,
) {
  const paragraphs = paragraphsOf(after)
  const first = paragraphs.findIndex(({ id }) => id === blockId)
  const next = paragraphs.findIndex(({ id }, index) => index > first && findParagraph(before, id))
  const parts = paragraphs.slice(first, next < 0 ? undefined : next)
  const changes = changesBetween(paragraphText(old), parts.map(paragraphText).join('\n'))
  if (changes.some(({ start, end }) => end > start)) return undefined
  let place = placeAfter(offset, changes)
  for (const part of parts) {
    const length = paragraphText(part).length
    if (place <= length) return { blockId: part.id, offset: place }
    place -= length + 1
  }
  return undefined
}

/** Where a place is whose paragraph was joined to the one before. */
function placeWhereJoined({ offset }: WordPosition, old: ParagraphBlock, before: WordDocument, after: WordDocument) {
  const paragraphs = paragraphsOf(before)
  const previous = paragraphs[paragraphs.findIndex(({ id }) => id === old.id) - 1]
  const joined = previous && findParagraph(after, previous.id)
  if (!joined || !paragraphText(old)) return undefined
  const start = paragraphText(previous).length
  if (paragraphText(joined) !== paragraphText(previous) + paragraphText(old)) return undefined
  return { blockId: joined.id, offset: start + offset }
}

function nearestPosition({ blockId }: WordPosition, before: WordDocument, after: WordDocument) {
  const paragraphs = paragraphsOf(before)
  const block = findBlock(before, blockId)
  const [first] = block ? paragraphsOf({ blocks: [block] }) : []
  const index = paragraphs.findIndex(({ id }) => id === first?.id)
  if (index < 0) return undefined
  const next = paragraphs.slice(index + 1).find(({ id }) => findParagraph(after, id))
  if (next) return { blockId: next.id, offset: 0 }
  const previous = paragraphs.slice(0, index).findLast(({ id }) => findParagraph(after, id))
  const paragraph = previous && findParagraph(after, previous.id)
  return paragraph && { blockId: paragraph.id, offset: inlineLength(paragraph.children) }
}
