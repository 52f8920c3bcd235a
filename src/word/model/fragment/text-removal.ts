import type { DocxCommand } from '../commands'
import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import type { TextRange, WordPosition } from '../records/position'
import { beginsControl } from '../reading'
import { type ObjectPlace, objectsBeside, pastObjects } from '../text/objects-beside'
import { orderSelection } from '../text/selection'
import { inlineLength, isAtTextEnd } from '../text/text'
import { findParagraph, lineBehindColumns, locateBlock, locateBoth } from '../text/walk'

export interface TextRemoval {
  /** All that goes, apart from what stays inside. */
  readonly range: TextRange
  readonly commands: readonly DocxCommand<'text.delete'>[]
  /** Where other text goes in its place. */
  readonly at: WordPosition
  /** Objects in the range that stay. */
  readonly staying: ReadonlySet<string>
}

/** The letters between two places of a paragraph, the last ones first, so that the places of the others hold. */
function lettersBetween(start: WordPosition, end: WordPosition, objects: readonly ObjectPlace[]): TextRange[] {
  const { blockId } = start
  const inside = objects.filter(({ offset }) => start.offset <= offset && offset < end.offset)
  const cuts = inside.flatMap(({ offset }) => [
    { blockId, offset },
    { blockId, offset: offset + 1 },
  ])
  const ends = [start, ...cuts, end]
  return ends
    .flatMap((anchor, index) => (index % 2 === 0 ? [{ anchor, focus: ends[index + 1]! }] : []))
    .filter(({ anchor, focus }) => anchor.offset < focus.offset)
    .toReversed()
}

const idsIn = (objects: readonly ObjectPlace[], from: number, to: number) =>
  objects.filter(({ offset }) => from <= offset && offset < to).map(({ id }) => id)

const deletion = (range: TextRange) => ({ type: 'text.delete', range }) as const

/**
 * How a person's deletion takes text away. Objects beside the text stay as long as their paragraph does: of several
 * paragraphs, they go with those that are taken whole.
 */
export function textRemoval(document: WordDocument, selected: TextRange): TextRemoval {
  const range = withinColumns(document, selected)
  const { anchor, focus } = range
  if (anchor.blockId !== focus.blockId) return removalAcross(document, range)
  const [start, end] = anchor.offset <= focus.offset ? [anchor, focus] : [focus, anchor]
  const paragraph = findParagraph(document, anchor.blockId)
  const objects = paragraph ? objectsBeside(paragraph) : []
  const staying = new Set(idsIn(objects, start.offset, end.offset))
  if (staying.size === 0) {
    const isInControl = paragraph && beginsControl(document, paragraph, start.offset, end.offset)
    const at = isInControl ? ({ ...start, isInControl } as const) : start
    return { range, commands: [deletion(range)], at, staying }
  }
  const letters = lettersBetween(start, end, objects)
  return { range, commands: letters.map(deletion), at: letters.at(-1)?.anchor ?? end, staying }
}

/**
 * How text gives way to what is written in its place. The objects beside it stay, whichever of its paragraphs they belong
 * to: who writes a story anew goes on with its pictures.
 */
export function textReplacement(document: WordDocument, selected: TextRange): TextRemoval {
  const removal = textRemoval(document, selected)
  if (removal.range.anchor.blockId === removal.range.focus.blockId) return removal
  const { start, end, startIndex, endIndex, paragraphs } = orderSelection(document, removal.range)
  const { blocks, from, to } = locateBoth(document.blocks, start.blockId, end.blockId)!
  // Tables and sections between go with all that they hold.
  if (blocks.slice(from, to + 1).some(({ type }) => type !== 'paragraph')) return removal
  const objects = paragraphs.slice(startIndex, endIndex + 1).flatMap((paragraph, index, { length }) => {
    const [first, last] = [index === 0 ? start.offset : 0, index === length - 1 ? end.offset : Infinity]
    const inside = objectsBeside(paragraph).filter(({ offset }) => first <= offset && offset < last)
    return inside.map(({ id, offset }) => ({ id, blockId: paragraph.id, offset }))
  })
  if (objects.length === 0) return removal
  const places = [
    start,
    ...objects.flatMap(({ blockId, offset }) => [offset, offset + 1].map((at) => ({ blockId, offset: at }))),
    end,
  ]
  const letters = places
    .flatMap((anchor, index) => (index % 2 === 0 ? [{ anchor, focus: places[index + 1]! }] : []))
    .filter(({ anchor, focus }) => anchor.blockId !== focus.blockId || anchor.offset < focus.offset)
  return {
    range: removal.range,
    // The last ones first, so that the places of the others hold.
    commands: letters.toReversed().map(deletion),
    at: letters[0]!.anchor,
    staying: new Set(objects.map(({ id }) => id)),
  }
}

/** Whoever selects to the end in the last columns means their text: they would go with the line behind them. */
export function withinColumns(document: WordDocument, range: TextRange): TextRange {
  const last = lineBehindColumns(document)
  const { anchor, focus } = range
  if (!last || (anchor.blockId === last.id) === (focus.blockId === last.id)) return range
  const start = anchor.blockId === last.id ? focus : anchor
  const inside = document.blocks.slice(
    document.blocks.findIndex(({ id }) => id === start.blockId),
    -2,
  )
  const text = inside.at(-1)
  const isInColumns = text?.type === 'paragraph' && !inside.some(({ type }) => type === 'sectionBreak')
  const end = isInColumns && { blockId: text.id, offset: inlineLength(text.children) }
  return end && (start.blockId !== end.blockId || start.offset < end.offset) ? { anchor: start, focus: end } : range
}

function removalAcross(document: WordDocument, range: TextRange): TextRemoval {
  const { start, end, startIndex, endIndex, paragraphs } = orderSelection(document, range)
  const [first, last] = [paragraphs[startIndex]!, paragraphs[endIndex]!]
  const [before, behind] = [objectsBeside(first), objectsBeside(last)]
  if (before.length + behind.length === 0) {
    return { range, commands: [deletion(range)], at: start, staying: new Set() }
  }
  const lengthOf = ({ children }: ParagraphBlock) => inlineLength(children)
  const isFromStart = pastObjects(first, start.offset, -1) === 0
  const isToEnd =
    end.offset > 0 && pastObjects(last, end.offset, 1) === lengthOf(last) && behind.length < lengthOf(last)
  // Objects that a paragraph begins or ends with belong to it, on whichever side of them the range ends.
  const whole = { blockId: first.id, offset: 0 }
  const from = isFromStart && start.offset > 0 ? whole : start
  const to = isToEnd && end.offset < lengthOf(last) ? { blockId: last.id, offset: lengthOf(last) } : end
  const left = isFromStart ? [] : idsIn(before, from.offset, Infinity)
  const right = isToEnd ? [] : idsIn(behind, 0, to.offset)
  const joinedFrom = left.length > 0 ? { blockId: first.id, offset: from.offset + left.length } : from
  const joinedTo = right.length > 0 ? { blockId: last.id, offset: 0 } : to
  const commands = [
    ...(right.length > 0 ? lettersBetween({ blockId: last.id, offset: 0 }, to, behind) : []),
    ...(left.length > 0 ? lettersBetween(from, { blockId: first.id, offset: lengthOf(first) }, before) : []),
    { anchor: joinedFrom, focus: joinedTo },
  ].map(deletion)
  return { range: { anchor: from, focus: to }, commands, at: from, staying: new Set([...left, ...right]) }
}

/** A range in one paragraph without the objects beside the text at its ends: they aren't what people mean by it. */
export function lettersOf<Range extends TextRange>(document: WordDocument, range: Range): Range {
  const { anchor, focus } = range
  const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, anchor.blockId) : undefined
  if (!paragraph || objectsBeside(paragraph).length === 0) return range
  const isForward = anchor.offset <= focus.offset
  const inward = (at: WordPosition, step: 1 | -1) => {
    const offset = pastObjects(paragraph, at.offset, step)
    return offset === at.offset ? at : { blockId: at.blockId, offset }
  }
  const [from, to] = [inward(anchor, isForward ? 1 : -1), inward(focus, isForward ? -1 : 1)]
  const areLetters = isForward ? from.offset < to.offset : to.offset < from.offset
  return areLetters ? { ...range, anchor: from, focus: to } : range
}

/** What moves with a range over several paragraphs: from the start of one to the end of another, that end as well. */
export function withLastEnd(document: WordDocument, range: TextRange): TextRange {
  if (range.anchor.blockId === range.focus.blockId) return range
  const { start, end } = orderSelection(document, range)
  const last = findParagraph(document, end.blockId)
  const place = locateBlock(document.blocks, end.blockId)
  const next = place?.blocks[place.index + 1]
  const isWhole = start.offset === 0 && last && end.offset > 0 && isAtTextEnd(last, end.offset)
  return isWhole && next?.type === 'paragraph' ? { anchor: start, focus: { blockId: next.id, offset: 0 } } : range
}
