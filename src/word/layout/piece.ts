import type { ParagraphFormat, TextFormat, WordBlock } from '@/word/model'

/**
 * What layout tells the page about a block as it is placed: which part of it to draw, and how. Absent means the
 * default. Lengths are CSS pixels, offsets those of the source paragraph. These keys stand on copies; a block of the
 * model never has one.
 */
export interface LayoutKeys {
  readonly __layoutStartOffset?: number
  readonly __layoutEndOffset?: number
  /** Goes on with a paragraph or table that began in an earlier piece. */
  readonly __layoutContinuation?: boolean
  /** So many rows at the top of a table's piece repeat its header rows. */
  readonly __layoutRepeatedRows?: number
  /** The paragraph goes on after this piece, so its last line is justified too. */
  readonly __layoutParagraphContinues?: boolean
  readonly __layoutOmitsParagraphMark?: boolean
  readonly __layoutStartsAfterSoftLineBreak?: boolean
  /** Aligned tab fields that moved to the next line stay there. */
  readonly __layoutPreservesAlignedTabFields?: boolean

  /** Id of the joined paragraph that the piece belongs to: neighbours with the same id are drawn as one. */
  readonly __layoutInlineParagraphRun?: string
  readonly __layoutInlineParagraphFirstLineInsetPx?: number
  /** Not the beginning of its joined paragraph: no first-line indent. */
  readonly __layoutInlineParagraphContinuation?: boolean
  readonly __layoutAttachedClosingPeriod?: boolean | string
  readonly __layoutSuppressNumbering?: boolean
  /** Ends a join whose last paragraph is empty. */
  readonly __layoutJoinedEmptyEnd?: boolean
  readonly __layoutUsesTerminalLineSpacing?: boolean

  /** Which form of the block was measured: part of the key under which its height is kept. */
  readonly __layoutVariant?: string
  readonly __layoutGlyphFallback?: boolean
  /** Where lines may prefer to break, and where those of a cell were planned to end. */
  readonly __layoutPreferredWordBreaks?: readonly number[]
  readonly __layoutPreferredCellLineEnds?: readonly number[]
  readonly __layoutCellLatinLinePitchPx?: number
  readonly __layoutCompleteRowHyphenation?: unknown

  /** Widths that a nested table must use. */
  readonly __layoutColumnWidths?: readonly number[]
  readonly __layoutTablePercentageBasePx?: number
  readonly __layoutLegacyTableOuterMarginsPx?: number
  readonly __layoutTableHorizontalGapPx?: number
  readonly __layoutLeadingCellPaddingPx?: number
  /** What the table's style gives to its cells. */
  readonly __layoutTableCellMargins?: unknown
  readonly __layoutTableFontSizePt?: number
  readonly __layoutTableTextFormat?: TextFormat
  readonly __layoutTableParagraphFormat?: ParagraphFormat

  /** Room above a table that passes below a frame of the header. */
  readonly __layoutHeaderFrameClearancePx?: number
  /** On a table that floats beside text: the room above it, the text beside its top, its side and offset. */
  readonly __layoutPageTableClearancePx?: number
  readonly __layoutPageTableTextAbovePx?: number
  readonly __layoutPageTableFloatSide?: 'left' | 'right'
  readonly __layoutPageTableFloatOffsetPx?: number
  /** The paragraph begins below a floating table before it. */
  readonly __layoutClearsPageTable?: boolean
  /** Space after, taken off the last paragraph of a page. */
  readonly __layoutTrailingSpaceAfterPt?: number
}

/** A block, or a part of one, as it stands on a page. */
export type LayoutPiece<Block extends WordBlock = WordBlock> = Block & LayoutKeys
