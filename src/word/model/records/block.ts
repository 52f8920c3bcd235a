import type { CssDeclarations, LineHeightRule, ParagraphBorder, ParagraphFormat, TextFormat } from './format'
import type { InlineNode, RevisionMove, SourceKeys } from './inline'
import type { WordSection } from './section'

/** A paragraph's list label as it is shown. */
export interface ParagraphNumbering {
  /** The numbering definition. */
  readonly id: string
  readonly level: number
  readonly marker: string
  /** Such as "bullet" or "decimal". */
  readonly format: string
  readonly levelText?: string
  readonly suffix?: 'tab' | 'space' | 'nothing'
  /** What of the marker stands at the first line's indent: its start when absent. */
  readonly alignment?: 'center' | 'right'
  readonly start?: number
  readonly __textFormat?: TextFormat
  readonly __tabStopPt?: number
}

/** Stands on every paragraph of a list that a field generates, such as a table of contents. */
export interface GeneratedListMembership {
  readonly id: string
  readonly kind: 'tableOfContents' | 'listOfFigures' | 'listOfTables' | 'index' | 'tableOfAuthorities' | 'bibliography'
  readonly instruction: string
  readonly titleBlockId?: string
  readonly pageNumberAlignment?: string
}

/** A tracked insertion or deletion of a paragraph mark, row or cell. */
export interface MarkRevision {
  readonly id: string
  readonly type: 'insert' | 'delete'
  readonly author?: string
  readonly date?: string
  readonly move?: RevisionMove
  /** Only of a deletion: the pending insertion of what it strikes. Each can be decided without the other. */
  readonly insertion?: MarkRevision
}

/** A tracked change of format, with what stood before it. */
export interface PropertyRevision {
  readonly id: string
  readonly author?: string
  readonly date?: string
  readonly [previous: string]: unknown
}

export interface ParagraphPropertyRevision extends PropertyRevision {
  readonly previousFormat?: ParagraphFormat
  readonly previousStyleId?: string
  readonly previousListId?: string
  readonly previousListLevel?: number
  readonly previousOutlineLevel?: number
  readonly previousLineHeightRule?: LineHeightRule
  readonly previousBorders?: readonly ParagraphBorder[]
  readonly previousNumbering?: ParagraphNumbering
}

export interface MarkFormatRevision extends PropertyRevision {
  readonly previousFormat?: TextFormat
}

export interface ParagraphBlock extends SourceKeys {
  readonly id: string
  readonly type: 'paragraph'
  readonly children: readonly InlineNode[]
  readonly format: ParagraphFormat
  /** "Normal" when absent. */
  readonly styleId?: string
  /** 0 to 8. */
  readonly outlineLevel?: number
  /** The numbering definition and level that the paragraph is bound to. */
  readonly listId?: string
  readonly listLevel?: number
  readonly numbering?: ParagraphNumbering
  readonly generatedList?: GeneratedListMembership
  /** The generated list that ends just before this block. */
  readonly generatedListEnd?: string
  /** Carries a section break and nothing else. */
  readonly sectionBreakCarrier?: boolean
  /** Holds a field code and shows nothing. */
  readonly fieldCodeOnly?: boolean
  readonly lineHeightRule?: LineHeightRule
  readonly markRevision?: MarkRevision
  readonly propertyRevision?: ParagraphPropertyRevision
  readonly __paragraphMarkFormat?: TextFormat
  /** A tracked change of that. It goes with a change of the paragraph's text where both were made at once. */
  readonly markFormatRevision?: MarkFormatRevision
  readonly __paragraphBorders?: readonly ParagraphBorder[]
  /** A frame of its own, beside which other text stands, such as that of a drop capital: its attributes in the file. */
  readonly __frame?: Readonly<Record<string, string>>
  /** A line break's id to its run's format. */
  readonly __docxSourceSoftBreakFormats?: Readonly<Record<string, TextFormat>>
  /** Indents of a list whose marker isn't printed. */
  readonly __unprintedListLayout?: {
    readonly listId?: string
    readonly listLevel?: number
    readonly styleId?: string
    readonly leftIndentPt?: number
    readonly rightIndentPt?: number
    readonly firstLineIndentPt?: number
    readonly tabFollowsEmptyMarker?: boolean
  }
  readonly __docxNavigationOutlineLevel?: number
}

/** What a line beside the body says of its paragraph apart from text and formats. Paragraphs say it by the same names. */
export type LineProperties = Pick<
  ParagraphBlock,
  'styleId' | 'listId' | 'listLevel' | 'numbering' | '__unprintedListLayout' | 'lineHeightRule' | '__paragraphBorders'
>

/** Tracked changes of a paragraph apart from its text. */
export type ParagraphChanges = Pick<ParagraphBlock, 'markRevision' | 'markFormatRevision' | 'propertyRevision'>

export interface CellBorder {
  readonly style: string
  readonly widthPt?: number
  readonly color?: string
}

export interface CellBorders {
  readonly top?: CellBorder
  readonly right?: CellBorder
  readonly bottom?: CellBorder
  readonly left?: CellBorder
}

export interface TableCell extends SourceKeys {
  readonly id: string
  readonly type?: 'tableCell'
  /** Never empty; the last one is a paragraph. */
  readonly blocks: readonly WordBlock[]
  /** 1 when absent. A vertical merge is one cell; the cells that it covers aren't in the rows below. */
  readonly columnSpan?: number
  readonly rowSpan?: number
  readonly width?: string | number
  readonly style?: CssDeclarations
  readonly borders?: CellBorders
  readonly shading?: string
  readonly verticalAlign?: string
  readonly hideMark?: boolean
  /** Only where a merge is broken. */
  readonly verticalMerge?: string
  /** Becomes one with the cells below, or with the one above, when its `propertyRevision` is accepted. */
  readonly pendingMerge?: 'restart' | 'continue'
  readonly revision?: MarkRevision
  readonly propertyRevision?: PropertyRevision
  readonly clientKey?: string
  readonly semanticField?: unknown
}

export interface TableRow extends SourceKeys {
  readonly id: string
  readonly type?: 'tableRow'
  readonly cells: readonly TableCell[]
  /** Grid columns skipped before the first and after the last cell. */
  readonly gridBefore?: number
  readonly gridAfter?: number
  readonly gridBeforeWidth?: string | number
  readonly gridAfterWidth?: string | number
  readonly height?: string | number
  readonly heightRule?: 'auto' | 'atLeast' | 'exact'
  /** Repeated at the top of each page. */
  readonly isHeader?: boolean
  readonly allowBreakAcrossPages?: boolean
  readonly hidden?: boolean
  readonly revision?: MarkRevision
  readonly propertyRevision?: PropertyRevision
  readonly clientKey?: string
  readonly __docxHiddenRowMark?: boolean
  readonly __docxExplicitAllowRowBreak?: boolean
  readonly mergeContinuationKeepIds?: readonly string[]
  /** Facts of paragraphs in cells that a vertical merge swallowed. */
  readonly __docxMergeContinuationKeeps?: readonly {
    readonly ownerId: string
    readonly keepWithNext?: boolean
    readonly styleId?: string
  }[]
}

export interface TableStyleOptions {
  readonly headerRow?: boolean
  readonly totalRow?: boolean
  readonly firstColumn?: boolean
  readonly lastColumn?: boolean
  readonly bandedRows?: boolean
  readonly bandedColumns?: boolean
}

export interface TablePosition {
  readonly x?: number | string
  readonly y?: number | string
  readonly xSpec?: string
  readonly ySpec?: string
  readonly horizontalAnchor?: string
  readonly verticalAnchor?: string
  readonly leftFromText?: number | string
  readonly rightFromText?: number | string
  readonly topFromText?: number | string
  readonly bottomFromText?: number | string
}

export interface TableBlock extends SourceKeys {
  readonly id: string
  readonly type: 'table'
  readonly rows: readonly TableRow[]
  /** Grid columns; a width is a CSS length, a number means pixels. */
  readonly columns?: readonly { readonly width?: string | number }[]
  /** The default table style when absent. */
  readonly styleId?: string
  /** The header row and banded rows when absent. */
  readonly styleOptions?: TableStyleOptions
  /** Win over the style's band sizes. */
  readonly rowBandSize?: number
  readonly columnBandSize?: number
  readonly width?: string | number
  readonly style?: CssDeclarations
  readonly borders?: CellBorders & { readonly insideH?: CellBorder; readonly insideV?: CellBorder }
  readonly borderPreset?: string
  readonly shading?: string
  readonly autoFit?: 'content' | 'window' | 'fixed'
  readonly alignment?: string
  readonly cellPaddingPt?: number | Readonly<Partial<Record<'top' | 'right' | 'bottom' | 'left', number>>>
  readonly position?: TablePosition
  readonly overlap?: boolean | string
  readonly propertyRevision?: PropertyRevision
  readonly generatedListEnd?: string
  readonly clientKey?: string
  readonly viewState?: unknown
  /** Says why `viewState` couldn't be read. */
  readonly viewMetadataError?: string
}

/** Content that is kept and shown, but not edited. */
export interface OpaqueBlock extends SourceKeys {
  readonly id: string
  readonly type: 'opaque'
  readonly textFallback: string
  readonly label?: string
  /** A chunk in another format, or the description of its preview. */
  readonly altChunk?: {
    readonly html?: string
    /** Its letters are those of the text that it is to come into, where it doesn't say otherwise. */
    readonly isPart?: boolean
    readonly readOnlyLabel?: string
    /** Empty: there is nothing to convert. */
    readonly convertLabel?: string
    readonly convertDescription?: string
    readonly tooltipPresentation?: string
    readonly previewLabel?: string
    readonly [key: string]: unknown
  }
  readonly generatedListEnd?: string
}

export interface SectionBreakBlock extends SourceKeys {
  readonly id: string
  readonly type: 'sectionBreak'
  /** The section that begins after this block: the entry of the document's `sections` with the same id. */
  readonly section: WordSection
  readonly generatedListEnd?: string
}

export type WordBlock = ParagraphBlock | TableBlock | OpaqueBlock | SectionBreakBlock
