import {
  type InlineNode,
  mapNodes,
  mergeParagraphSpacing,
  type ObjectPlacement,
  type ParagraphBlock,
  type WordBlock,
} from '@/word/model'
import type { ParagraphPlan } from '../lines/line-planner'
import type { Exclusion, LayoutKeys, LayoutPiece } from '../piece'
import { inlineOffsetText, splitInlinesAt } from '../rules/offset-text'

/**
 * Pieces by the block that they are made of. The same piece of the same block is the same object in every run, which is
 * how pages and their components tell that nothing changed.
 */
const pieces = new WeakMap<WordBlock, Map<string, LayoutPiece>>()

/** The block that a piece was made of, as it stands in the document. */
const sources = new WeakMap<WordBlock, WordBlock>()
export const sourceOf = (piece: WordBlock): WordBlock => sources.get(piece) ?? piece

export function markSource<Piece extends WordBlock>(piece: Piece, source: WordBlock): Piece {
  sources.set(piece, source)
  return piece
}

export function rememberPiece<Block extends WordBlock>(
  block: Block,
  key: string,
  make: () => LayoutPiece<Block>,
): LayoutPiece<Block> {
  let known = pieces.get(block)
  if (!known) pieces.set(block, (known = new Map()))
  let piece = known.get(key) as LayoutPiece<Block> | undefined
  if (!piece) {
    piece = make()
    known.set(key, piece)
    sources.set(piece, sourceOf(block))
  }
  return piece
}

/** A paragraph with other space before or after it. */
export function withSpacing(
  paragraph: LayoutPiece<ParagraphBlock>,
  change: { readonly spaceBeforePt?: number; readonly spaceAfterPt?: number },
): LayoutPiece<ParagraphBlock> {
  return rememberPiece(paragraph, `spacing ${change.spaceBeforePt} ${change.spaceAfterPt}`, () => ({
    ...paragraph,
    format: mergeParagraphSpacing(paragraph.format, change),
  }))
}

/** A paragraph whose objects stand elsewhere, or are of another size, by their ids. */
export function withObjectChanges(
  paragraph: LayoutPiece<ParagraphBlock>,
  changes: ReadonlyMap<string, ObjectPlacement>,
): LayoutPiece<ParagraphBlock> {
  if (changes.size === 0) return paragraph
  return rememberPiece(paragraph, `objects ${JSON.stringify([...changes])}`, () => ({
    ...paragraph,
    children: mapNodes(paragraph.children, (node) => {
      const change = changes.get(node.id)
      return change ? ({ ...node, ...change } as InlineNode) : node
    }),
  }))
}

/** A block with objects beside it that stand at a place of the page. */
export function withExclusions<Piece extends LayoutPiece>(piece: Piece, beside: readonly Exclusion[]): Piece {
  const exclusions = beside.filter(({ side }) => side !== 'middle')
  if (exclusions.length === 0) return piece
  return rememberPiece(piece, `beside ${JSON.stringify(exclusions)}`, () => ({
    ...piece,
    __layoutPageExclusions: exclusions,
  }))
}

/** A block that stands lower by some pixels than the text above it has it. */
export const withClearance = (piece: LayoutPiece, clearance: number): LayoutPiece =>
  rememberPiece(piece, `clear ${clearance}`, () => ({ ...piece, __layoutPageTableClearancePx: clearance }))

/** A paragraph with what its plan says of lines beside objects: so many of them may have parts at both sides. */
export function withLineParts(
  whole: LayoutPiece<ParagraphBlock>,
  {
    lines,
    exclusions,
    firstIndentPx: indent,
    pushedPx: pushed,
  }: Pick<ParagraphPlan, 'lines' | 'exclusions' | 'firstIndentPx' | 'pushedPx'>,
  count = lines.length,
): LayoutPiece<ParagraphBlock> {
  const piece =
    indent === undefined && pushed === undefined
      ? whole
      : rememberPiece(whole, `first line ${indent} ${pushed}`, () => ({
          ...whole,
          ...(indent !== undefined && { __layoutFirstIndentPx: indent }),
          ...(pushed !== undefined && { __layoutPushedPx: pushed }),
        }))
  const drawn = lines.slice(0, count)
  const tabs = drawn.flatMap((line) => line.tabs ?? [])
  const tabbed =
    tabs.length === 0
      ? piece
      : rememberPiece(piece, `tabs ${JSON.stringify(tabs)}`, () => ({ ...piece, __layoutTabRooms: tabs }))
  const parts = drawn.flatMap((line) => line.parts ?? [])
  if (parts.length === 0 && !exclusions.some(({ side }) => side === 'middle')) return tabbed
  return rememberPiece(tabbed, `parts ${JSON.stringify(parts)}`, () => ({ ...tabbed, __layoutLineParts: parts }))
}

export const textLength = (paragraph: ParagraphBlock, view: string): number =>
  inlineOffsetText(paragraph.children, view).length

/** The part of a paragraph between two offsets, which count from where the paragraph itself begins. */
export function paragraphPiece(
  paragraph: LayoutPiece<ParagraphBlock>,
  start: number,
  end: number,
  view: string,
): LayoutPiece<ParagraphBlock> {
  const length = textLength(paragraph, view)
  if (start <= 0 && end >= length) return paragraph
  return rememberPiece(paragraph, `${view} ${start}:${end}`, () => {
    const [upTo] = end < length ? splitInlinesAt(paragraph.children, end, view) : [paragraph.children]
    const between = start > 0 ? splitInlinesAt(upTo, start, view)[1] : upTo
    return pieceWith(paragraph, between, start, Math.min(end, length), end < length)
  })
}

/** A piece of which the content is known already. */
export function pieceWith(
  paragraph: LayoutPiece<ParagraphBlock>,
  children: readonly InlineNode[],
  start: number,
  end: number,
  continues: LayoutKeys['__layoutParagraphContinues'],
): LayoutPiece<ParagraphBlock> {
  const offset = paragraph.__layoutStartOffset ?? 0
  const isContinuation = start > 0 || paragraph.__layoutContinuation === true
  const goesOn = continues || paragraph.__layoutParagraphContinues
  const keys: LayoutKeys = {
    __layoutStartOffset: offset + start,
    __layoutEndOffset: offset + end,
    ...(goesOn && { __layoutParagraphContinues: goesOn }),
    ...(isContinuation && { __layoutContinuation: true }),
  }
  const spacing = { ...(start > 0 && { spaceBeforePt: 0 }), ...(continues && { spaceAfterPt: 0 }) }
  return { ...paragraph, children, format: mergeParagraphSpacing(paragraph.format, spacing), ...keys }
}
