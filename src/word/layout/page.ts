import type { HeaderFooterVariant, ParagraphBlock, WordSection } from '@/word/model'
import type { FontLineMetrics } from './font-line-metrics'
import type { LayoutPiece } from './piece'

/** How tracked changes are shown: as accepted, as before them, marked, or with all of them marked as accepted. */
export type RevisionsView = 'final' | 'original' | 'markup' | 'all'

export interface PaginationOptions {
  /** "print" by default. */
  readonly view?: 'print' | 'web'
  /** "final" by default. */
  readonly revisions?: RevisionsView
  readonly showHiddenText?: boolean
  /** Compared by identity: another one drops all measurements. */
  readonly fontLineMetrics?: FontLineMetrics
  readonly continuation?: PageContinuation
}

/** What tells readers that a text goes on over pages. */
export interface PageContinuation {
  /** Above the text of all pages but the first. */
  readonly head: readonly ParagraphBlock[]
  /** Room is left for these below the text of the first pages, as many as `noticePages`. */
  readonly notice: readonly ParagraphBlock[]
  readonly noticePages: number
}

/** A run of consecutive pieces in one column; `start` and `end` count the page's blocks, the end excluded. */
export interface ColumnFrame {
  readonly column: number
  readonly start: number
  readonly end: number
}

/** A column's place from the left margin. */
export interface ColumnPlace {
  readonly left: number
  readonly width: number
}

/**
 * Where the text of a page stands, between its header and footer. Pixels. Widths count along the lines and heights across
 * them: on vertical pages widths run down the page.
 */
export interface PageGeometry {
  /** Lines run down the page and follow each other to the left. */
  readonly isVertical?: true
  readonly pageWidth: number
  readonly pageHeight: number
  /** From the top edge of the page. */
  readonly bodyTop: number
  readonly contentWidth: number
  readonly contentHeight: number
  /** Of the first column. */
  readonly columnWidth: number
  readonly columns: readonly ColumnPlace[]
  /** 1 to 12. */
  readonly columnCount: number
  /** The distance of the lines that text snaps to. */
  readonly gridPitchPx?: number
}

/** The room of the text as it stands on the paper. */
export const bodySize = ({ isVertical, contentWidth, contentHeight }: PageGeometry) =>
  isVertical ? { width: contentHeight, height: contentWidth } : { width: contentWidth, height: contentHeight }

/** One of several continuous sections that share a page. */
export interface SectionBand {
  readonly section: WordSection
  readonly frames: readonly ColumnFrame[]
  readonly columns: readonly ColumnPlace[]
  /** From the top of the body. */
  readonly top: number
  readonly height: number
}

export interface PlacedFootnote {
  readonly noteId: string
  /** A paragraph of the note, a piece of one, or a table. */
  readonly block: LayoutPiece
  /** The first block of the note, from its beginning. */
  readonly first: boolean
  /** Where notes stand below their column. */
  readonly column?: number
}

/** Where a note goes on, on the next page. */
export interface FootnoteCarry {
  readonly noteId: string
  readonly blockIndex: number
  readonly offset: number
}

/** A laid-out page. Heights are CSS pixels. */
export interface LayoutPage {
  /** Follows from the index alone. */
  readonly id: string
  readonly index: number
  readonly blocks: readonly LayoutPiece[]
  /** That of the first band, where several share the page. */
  readonly section: WordSection
  /** The section began on the page before, or earlier. */
  readonly continuesSection?: boolean
  readonly geometry: PageGeometry
  readonly sectionBands?: readonly SectionBand[]
  readonly columnFrames?: readonly ColumnFrame[]
  readonly headerFooterVariants: { readonly header: HeaderFooterVariant; readonly footer: HeaderFooterVariant }
  readonly footnotes?: readonly PlacedFootnote[]
  readonly footnoteHeightPx?: number
  /** The page begins with notes of the page before it. */
  readonly footnotesContinued?: boolean
  readonly footnoteCarry?: readonly FootnoteCarry[]
  readonly estimatedContentHeightPx: number
  /** Places in the document of the first block that begins here, and of the last one that is placed here. */
  readonly sourceStartIndex: number
  readonly sourceEndIndex: number
}

/** The page of each footnote, where its reference stands. */
export const pagesOfFootnotes = (
  pages: readonly Pick<LayoutPage, 'index' | 'footnotes'>[],
): ReadonlyMap<string, number> =>
  new Map(
    pages.flatMap(({ index, footnotes = [] }) =>
      footnotes.flatMap(({ noteId, first }) => (first ? [[noteId, index] as const] : [])),
    ),
  )
