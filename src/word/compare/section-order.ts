import {
  headingLevelOf,
  isEmptyInlines,
  isListItem,
  type MarkRevision,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { BlockComparison } from './block-redline'
import type { ChangeMarks } from './change-marks'
import { paragraphFormatKey, propertyRevision } from './paragraph-redline'

type Styles = Pick<WordDocument, 'styles'>

const levelOf = ({ listLevel, format }: ParagraphBlock) => listLevel ?? format.listLevel ?? 0

/** Whether a block begins a section that takes in the other one when this follows it. */
function isAbove(styles: Styles, block: WordBlock, other: WordBlock): boolean {
  if (block.type !== 'paragraph') return false
  const level = headingLevelOf(styles, block)
  const below = other.type === 'paragraph' ? headingLevelOf(styles, other) : undefined
  if (level !== undefined || below !== undefined) return (level ?? Infinity) < (below ?? Infinity)
  return other.type === 'paragraph' && isListItem(block) && isListItem(other) && levelOf(block) < levelOf(other)
}

/**
 * Whether of two pieces that are new in one place the second one has to come first: it goes on with the section above, and
 * would stand in a new one of the first piece.
 */
export const goesOn = (styles: Styles, first: readonly WordBlock[], second: readonly WordBlock[]): boolean =>
  first.some((one) => isAbove(styles, one, second[0]!)) && !second.some((one) => isAbove(styles, one, first[0]!))

const isNew = (block: WordBlock): block is ParagraphBlock =>
  block.type === 'paragraph' &&
  !isEmptyInlines(block.children) &&
  block.children.every((node) => (node.type === 'revision' ? node.changeType === 'insert' : isEmptyInlines([node])))

/** New paragraphs of two copies that stand in one place, each piece in the section for which it was written. */
export function inSections(
  { marks, originals }: BlockComparison,
  blocks: readonly WordBlock[],
  isCopy: (block: WordBlock) => boolean,
): readonly WordBlock[] {
  const sorted = [...blocks]
  for (let from = 0; from < sorted.length; from++) {
    if (!isNew(sorted[from]!)) continue
    const end = sorted.findIndex((block, index) => index > from && !isNew(block))
    const run = sorted.slice(from, end < 0 ? undefined : end) as ParagraphBlock[]
    from += run.length
    const cut = run.findIndex((block) => isCopy(block) !== isCopy(run[0]!))
    const [first, second] = [run.slice(0, cut), run.slice(cut)]
    const arePieces = cut > 0 && second.every((one) => isCopy(one) === isCopy(second[0]!))
    if (!arePieces || !goesOn(originals.document, first, second)) continue
    const start = from - run.length
    const before = sorted[start - 1]
    if (run.at(-1)!.markRevision?.type === 'insert') sorted.splice(start, run.length, ...second, ...first)
    else if (before?.type === 'paragraph' && before.markRevision?.type === 'insert') {
      sorted.splice(start - 1, run.length + 1, ...withMarksBefore(marks, before, first, second))
    }
  }
  return sorted
}

/** What was written behind a paragraph has its own new end before it, and the old end behind it. */
function withMarksBefore(
  marks: ChangeMarks,
  before: ParagraphBlock,
  first: readonly ParagraphBlock[],
  second: readonly ParagraphBlock[],
): readonly ParagraphBlock[] {
  const ends = [before, ...first, ...second].map(({ markRevision }) => markRevision)
  const turned = [...ends.slice(first.length, -1), ...ends.slice(0, first.length), ends.at(-1)]
  const withEnd = (paragraph: ParagraphBlock, end: MarkRevision | undefined): ParagraphBlock => {
    const { markRevision: _, ...rest } = paragraph
    return { ...rest, ...(end && { markRevision: end }) }
  }
  const paragraphs = [before, ...second, ...first].map((one, index) => withEnd(one, turned[index]))
  const [old, last] = [second.at(-1)!, paragraphs.at(-1)!]
  if (last.propertyRevision || paragraphFormatKey(old) === paragraphFormatKey(last)) return paragraphs
  const { id: _, author: __, date: ___, ...previous } = old.propertyRevision ?? { id: '' }
  const change = marks.by(ends[0] ?? {}, () => propertyRevision(marks, old, last))
  return paragraphs.with(-1, { ...last, propertyRevision: { ...change, ...previous } })
}
