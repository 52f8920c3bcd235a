import type { LineProperties, ParagraphChanges, TableBlock } from './block'
import type { ParagraphFormat, TextFormat } from './format'
import type {
  DrawingNode,
  EquationNode,
  GroupNode,
  MarkupRevision,
  PictureNode,
  RevisionMove,
  RevisionProvenance,
  ShapeNode,
} from './inline'
import type { TextRange } from './position'

/** Comments, tracked changes, content controls and notes: what stands beside the text and points into it. */

/** What plain runs of text lie in. */
export interface RunSurroundings {
  readonly hyperlink?: { readonly url?: string; readonly anchor?: string; readonly tooltip?: string }
  /** Content controls within the paragraph, the outermost first. */
  readonly controls?: readonly string[]
  /** Comments that speak about it. */
  readonly comments?: readonly string[]
  /** Names of the bookmarks round it, the outermost first. */
  readonly bookmarks?: readonly string[]
}

interface RunText extends RunSurroundings {
  readonly text: string
  readonly format?: TextFormat
  readonly field?: { readonly instruction: string; readonly locked?: boolean }
  readonly revision?: MarkupRevision
}

/** A picture, drawing or equation in a line, or words with a phonetic guide. The last two have text: what they say in a line. */
export interface RichTextObject extends RunText {
  readonly type: 'object'
  readonly node: PictureNode | ShapeNode | DrawingNode | EquationNode | GroupNode
}

export type RichTextRun = (RunText & { readonly type?: undefined }) | RichTextObject

/** A cell round a paragraph of a note or comment. */
export interface CellOfLine {
  readonly id: string
  /** Its table, with nothing in the cells. */
  readonly table: TableBlock
}

export interface RichTextParagraph extends LineProperties {
  readonly runs: readonly RichTextRun[]
  readonly format?: ParagraphFormat
  readonly changes?: ParagraphChanges
  /** Content controls round the whole paragraph, the outermost first. */
  readonly controls?: readonly string[]
  /** The outermost first. */
  readonly cells?: readonly CellOfLine[]
}

/** Where a comment or change in a header or footer lies. */
export interface HeaderFooterPlace {
  readonly sectionId: string
  readonly part: string
  readonly slot: string
}

/** Changes that a comment proposes for the text that it stands at. */
export interface CommentSuggestion {
  readonly version: 1
  readonly summary?: string
  readonly operations: readonly Readonly<Record<string, unknown>>[]
  readonly status: 'pending' | 'applied' | 'rejected'
}

export interface CommentReply {
  readonly id: string
  /** An actor's id where the author-identity journal knows it, else a name. */
  readonly author: string
  readonly initials?: string
  /** Milliseconds since the epoch. */
  readonly createdAt?: number
  readonly undated?: boolean
  readonly dateUtc?: boolean | string
  readonly modifiedBy?: string
  readonly modifiedAt?: number
  readonly text: string
  readonly body?: readonly RichTextParagraph[]
  readonly resolved?: boolean
  readonly range?: TextRange
  readonly externalId?: string
  readonly durableId?: string
  /** The comment's id in the package. */
  readonly sourceId?: string
  readonly headerFooter?: HeaderFooterPlace
  readonly marker?: unknown
  readonly suggestion?: CommentSuggestion
}

/** A thread. Its place in the text is that of the `commentAnchor` nodes with its id; `range` follows them. */
export interface WordComment extends CommentReply {
  readonly replies?: readonly CommentReply[]
}

export interface CommentPerson {
  readonly author: string
  readonly providerId?: string
  readonly userId?: string
}

/** A tracked change. Accepted and rejected ones leave the document's list. */
export interface WordRevision {
  readonly id: string
  readonly type: 'insert' | 'delete' | 'format'
  readonly author?: string
  readonly date?: string
  readonly blockId?: string
  readonly status: 'pending' | 'accepted' | 'rejected'
  readonly paragraphMark?: boolean
  readonly paragraphFormat?: boolean
  readonly move?: RevisionMove
  readonly table?: {
    readonly tableId: string
    readonly rowId?: string
    readonly cellId?: string
    readonly property?: string | boolean
  }
  readonly section?: unknown
  readonly note?: { readonly kind: string; readonly noteId: string }
  readonly headerFooter?: HeaderFooterPlace
  /** Two paragraphs that are shown joined. */
  readonly structure?: {
    readonly kind: 'paragraphMerge'
    readonly firstBlockId: string
    readonly secondBlockId: string
    readonly contentControlRootIds?: readonly string[]
  }
  readonly provenance?: RevisionProvenance
}

export interface CheckBoxSymbol {
  readonly char: string
  readonly font?: string
}

export interface ContentControlBinding {
  readonly key?: string
  readonly valueType?: string
  readonly format?: string
  readonly region?: 'single' | 'repeating'
  readonly condition?: { readonly operator: string; readonly value?: unknown }
  readonly sensitive?: boolean
  readonly xpath?: string
  readonly storeItemId?: string
  readonly prefixMappings?: string
}

/** How a control shows the day that was chosen, and which one that was. */
export interface ControlDate {
  /** Such as "2026-12-24T00:00:00Z". */
  readonly value?: string
  /** Such as "d MMMM yyyy". */
  readonly format?: string
  readonly language?: string
  readonly storedAs?: string
  readonly calendar?: string
}

export interface ContentControl {
  readonly id: string
  readonly parentId?: string
  readonly tag?: string
  readonly title?: string
  readonly lock?: 'unlocked' | 'sdtLocked' | 'contentLocked' | 'sdtContentLocked'
  /** All blocks that it covers, and those at its top level. */
  readonly blockIds?: readonly string[]
  readonly rootBlockIds?: readonly string[]
  readonly rowIds?: readonly string[]
  /** The `inlineGroup` of an inline control. */
  readonly inlineNodeId?: string
  /** Such as "checkBox", "date" or "dropDownList". */
  readonly type?: string
  readonly checkBox?: {
    readonly checked?: boolean
    readonly checkedSymbol?: CheckBoxSymbol
    readonly uncheckedSymbol?: CheckBoxSymbol
  }
  /** Whether plain text may have several lines. */
  readonly isMultiLine?: boolean
  /** What a list offers. */
  readonly choices?: readonly { readonly text: string; readonly value: string }[]
  readonly date?: ControlDate
  readonly placeholder?: string
  readonly placeholderDocPart?: string
  readonly importedShowingPlaceholder?: boolean
  /** How what is filled in looks, where the file asks for that. */
  readonly __docxAnswerFormat?: TextFormat
  readonly binding?: ContentControlBinding
}

export interface WordNote {
  readonly id: string
  readonly text: string
  readonly body?: readonly RichTextParagraph[]
  readonly customMark?: string
  readonly labelSeparator?: 'tab' | 'space'
}

/** A named range of whole blocks, or of text between two places. */
export interface WordZone {
  /** A UUID. */
  readonly id: string
  readonly blockIds: readonly string[]
  readonly start?: TextRange['anchor']
  readonly end?: TextRange['anchor']
}

/** The names that an actor has borne, the oldest first, no two equal neighbours. */
export interface AuthorIdentity {
  readonly actorId: string
  readonly names: readonly { readonly name: string; readonly since: number }[]
}
