import type { RunSurroundings } from './annotation'
import type { LineProperties, ParagraphBlock, ParagraphChanges, PropertyRevision, TableBlock } from './block'
import type { ParagraphFormat, TabStop, TextFormat } from './format'
import type { DrawingNode, InlineNode, MarkupRevision, PictureNode, ShapeNode } from './inline'

export type SectionType = 'nextPage' | 'continuous' | 'evenPage' | 'oddPage' | 'nextColumn'

/** How people can have notes counted. */
export const NOTE_NUMBER_FORMATS = [
  'decimal',
  'lowerLetter',
  'upperLetter',
  'lowerRoman',
  'upperRoman',
  'chicago',
  'chineseCounting',
  'decimalEnclosedCircle',
] as const

export interface NoteSettings {
  /** Footnotes: "pageBottom" or "beneathText"; endnotes: "docEnd" or "sectEnd". */
  readonly position?: string
  readonly numberingFormat?: string
  readonly numberingStart?: number
  readonly numberingRestart?: 'continuous' | 'eachSect' | 'eachPage'
}

export interface HeaderFooterTextRun extends RunSurroundings {
  readonly type?: 'text'
  readonly text: string
  readonly format?: TextFormat
  readonly field?: { readonly instruction: string; readonly locked?: boolean }
  readonly revision?: MarkupRevision
}

export interface HeaderFooterFieldRun extends RunSurroundings {
  readonly type: 'field'
  readonly fieldType: string
  readonly instruction?: string
  readonly cachedText?: string
  readonly locked?: boolean
  readonly format?: TextFormat
  readonly revision?: MarkupRevision
}

export interface HeaderFooterTabRun extends RunSurroundings {
  readonly type: 'tab'
  readonly positional?: { readonly relativeTo?: string; readonly alignment?: string; readonly leader?: string }
  readonly format?: TextFormat
  readonly revision?: MarkupRevision
}

export interface HeaderFooterObjectRun extends RunSurroundings {
  readonly type: 'object'
  readonly node: PictureNode | ShapeNode | DrawingNode | InlineNode
  readonly partPath?: string
  readonly revision?: MarkupRevision
}

export type HeaderFooterRun = HeaderFooterTextRun | HeaderFooterFieldRun | HeaderFooterTabRun | HeaderFooterObjectRun

/** A paragraph of a header or footer, or a table in its place. */
export interface HeaderFooterMarkup extends LineProperties {
  readonly runs: readonly HeaderFooterRun[]
  readonly format?: ParagraphFormat
  readonly textFormat?: TextFormat
  readonly alignment?: string
  readonly tabStops?: readonly TabStop[]
  readonly table?: TableBlock
  /** Content controls round the whole paragraph or table, the outermost first. */
  readonly controls?: readonly string[]
  /** The package part that it came from. */
  readonly partPath?: string
  readonly __frame?: ParagraphBlock['__frame']
  readonly changes?: ParagraphChanges
  /** The runs with their tracked changes. */
  readonly markup?: readonly HeaderFooterRun[]
}

/** A header or footer with its variants for the first and for even pages. */
export interface HeaderFooter {
  /** A template: fields as "{{PAGE}}", objects as U+FFFC, paragraphs joined by line feeds. */
  readonly text?: string
  readonly content?: readonly HeaderFooterMarkup[]
  readonly format?: TextFormat
  readonly linkedToPrevious?: boolean
  readonly firstPageText?: string
  readonly firstPageContent?: readonly HeaderFooterMarkup[]
  readonly firstPageFormat?: TextFormat
  readonly firstPageLinkedToPrevious?: boolean
  readonly evenPageText?: string
  readonly evenPageContent?: readonly HeaderFooterMarkup[]
  readonly evenPageFormat?: TextFormat
  readonly evenPageLinkedToPrevious?: boolean
  readonly differentFirstPage?: boolean
  readonly differentOddEven?: boolean
  readonly includePageNumber?: boolean
  readonly pageNumberFormat?: string
  readonly pageNumberStart?: number
}

/** Page set-up. Bare lengths are CSS pixels at 96 to the inch. */
export interface WordSection {
  readonly id: string
  /** `type` and `sectionType` hold the same value. */
  readonly type?: SectionType
  readonly sectionType?: SectionType
  readonly pageSize?: {
    readonly width: number
    readonly height: number
    readonly orientation?: 'portrait' | 'landscape'
  }
  readonly pageMargins?: {
    readonly top: number
    readonly right: number
    readonly bottom: number
    readonly left: number
    readonly header?: number
    readonly footer?: number
    readonly gutter?: number
  }
  readonly columnCount?: number
  readonly columnGap?: number
  readonly columnTracks?: readonly { readonly width: number; readonly space?: number }[]
  readonly columnSeparator?: boolean
  /** The first column stands at the right. */
  readonly rightToLeft?: boolean
  /** Lines run down the page and follow each other to the left; to the right and down unless given. */
  readonly textDirection?: 'vertical-rl'
  readonly docGridLinePitch?: number
  readonly pageColor?: string
  readonly pageBorder?: { readonly preset: 'box' | 'none'; readonly color?: string; readonly sizePt?: number }
  readonly watermark?: string
  readonly footnoteSettings?: NoteSettings
  readonly endnoteSettings?: NoteSettings
  readonly suppressEndnotes?: boolean
  /** While only the fields of the document can be filled in, one writes here as one likes. */
  readonly isOpenInForms?: boolean
  readonly lineNumbers?: {
    readonly countBy?: number
    readonly start?: number
    readonly restart?: string
    readonly distance?: number
  }
  readonly clientKey?: string
  readonly header?: HeaderFooter
  readonly footer?: HeaderFooter
  readonly propertyRevision?: SectionPropertyRevision
}

/** What of a section's set-up can be a tracked change; of the header only what is said of it with the page. */
export type SectionSetup = Omit<
  WordSection,
  'id' | 'pageColor' | 'watermark' | 'clientKey' | 'footer' | 'propertyRevision'
>

/** A pending change of a section, with the set-up that it replaced. */
export interface SectionPropertyRevision extends PropertyRevision {
  readonly previous: SectionSetup
}

/** Sections of new documents don't name their paper. */
const LETTER = { width: 816, height: 1056 }

export const hasSamePaper = (
  { pageSize: one = LETTER }: WordSection,
  { pageSize: other = LETTER }: WordSection,
): boolean => one.width === other.width && one.height === other.height

/** Whether a section begins on the page where the one before it ends. */
export const beginsWithinPage = (section: WordSection, before: WordSection): boolean =>
  (section.sectionType ?? section.type) === 'continuous' && hasSamePaper(section, before)
