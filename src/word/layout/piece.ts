import type { ParagraphFormat, TextFormat, WordBlock } from '@/word/model'

/** Room of a column that text flows around. Pixels; heights count from where the text in question begins. */
export interface Exclusion {
  /** Text goes on at both sides of what stands in the middle. */
  readonly side: 'left' | 'right' | 'middle'
  readonly top: number
  readonly bottom: number
  /** From the column's edge at that side. */
  readonly width: number
  /** From the column's left edge to what stands in the middle. */
  readonly left?: number
  /** Until there, others that hang down from above keep the same side free. */
  readonly from?: number
}

/** What stands of a line at one side of an object. Offsets count the piece's own text. */
export interface LinePart {
  readonly start: number
  readonly end: number
  /** Pixels from where the part before it ends, or the line begins. */
  readonly gap: number
  readonly width: number
  /** Pixels that the line is kept free above it, and after it where it is the line's last. */
  readonly above?: number
  readonly rest?: number
}

/** The line in which a tab stands beside an object. Pixels from the edge of the column at which lines begin. */
export interface TabRoom {
  /** Where the tab stands in the piece's own text. */
  readonly offset: number
  readonly left: number
  readonly right: number
  /** It stands at the start of its line, though it may have room at the end of the one before. */
  readonly beginsLine: boolean
}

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
  /** The paragraph goes on after this piece, so its last line is justified too, unless only its `mark` follows. */
  readonly __layoutParagraphContinues?: boolean | 'mark'
  /** Of the page breaks where an empty piece stands, how many come before it. */
  readonly __layoutBreaksBefore?: number

  /** Id of the joined paragraph that the piece belongs to: neighbours with the same id are drawn as one. */
  readonly __layoutInlineParagraphRun?: string
  /** Not the beginning of its joined paragraph: no first-line indent. */
  readonly __layoutInlineParagraphContinuation?: boolean

  /** Objects of the paragraph have text at both sides; these are the parts of the lines beside any such object. */
  readonly __layoutLineParts?: readonly LinePart[]

  /** Of the tabs in a paragraph with objects beside its lines. */
  readonly __layoutTabRooms?: readonly TabRoom[]

  /** Where the first line begins beside an object, from where the others do. */
  readonly __layoutFirstIndentPx?: number

  /** How far a band of a paragraph above pushes the text down. The paragraph's own objects count from where it would begin. */
  readonly __layoutPushedPx?: number

  /** What stands beside a paragraph or table at a place of the page. */
  readonly __layoutPageExclusions?: readonly Exclusion[]
  /** Below this height, the paragraph that follows keeps their room free. */
  readonly __layoutRoomUntilPx?: number

  /** What the table's style gives to its cells. */
  readonly __layoutTableCellMargins?: unknown
  readonly __layoutTableFontSizePt?: number
  readonly __layoutTableTextFormat?: TextFormat
  readonly __layoutTableParagraphFormat?: ParagraphFormat

  /** On a table that floats beside text: the room above it, the text beside its top, its side and offset. */
  readonly __layoutPageTableClearancePx?: number
  readonly __layoutPageTableFloatSide?: Exclusion['side']
  readonly __layoutPageTableFloatOffsetPx?: number
  /** The same of a paragraph with a frame, which has its own width. Pixels. */
  readonly __layoutFrame?: {
    readonly side: 'left' | 'right'
    /** From the column's edge at that side. */
    readonly offset: number
    readonly width: number
    /** To the text beside it, and to that below. */
    readonly distance: number
    readonly below: number
  }
  /** Of a paragraph whose frame has a place on the page: from the page's edges. Pixels. */
  readonly __layoutPlace?: { readonly left: number; readonly right: number; readonly top: number }
  /** What it takes from the text of a header or footer. */
  readonly __layoutFloatExclusion?: Exclusion
}

/** The same for an object of such a copy. */
export interface ObjectKeys {
  /** Stands below the objects before it that have text on the same side. */
  readonly __layoutClears?: boolean
}

/** A block, or a part of one, as it stands on a page. */
export type LayoutPiece<Block extends WordBlock = WordBlock> = Block & LayoutKeys
