import type {
  AuthorIdentity,
  CommentPerson,
  ContentControl,
  RichTextRun,
  WordComment,
  WordNote,
  WordRevision,
  WordZone,
} from './annotation'
import type { WordBlock } from './block'
import type { ParagraphFormat } from './format'
import type { NoteSettings, WordSection } from './section'
import type { NumberingDefinition, WordStyle, WordTableStyle } from './style'

export interface NoteSeparator {
  /** The drawn rule; on when absent. */
  readonly line?: boolean
  readonly paragraphs?: readonly {
    readonly styleId?: string
    readonly format?: ParagraphFormat
    readonly runs: readonly RichTextRun[]
  }[]
}

export interface NoteSeparators {
  readonly separator?: NoteSeparator
  readonly continuationSeparator?: NoteSeparator
  readonly continuationNotice?: NoteSeparator
}

export interface WordSettings {
  /** 36 when absent. */
  readonly defaultTabStopPt?: number
  /** 12 when absent. */
  readonly compatibilityMode?: number
  readonly characterSpacingControl?: string
  readonly doNotUseHTMLParagraphAutoSpacing?: boolean
  readonly allowSpaceOfSameStyleInTable?: boolean
  readonly balanceSingleByteDoubleByteWidth?: boolean
  readonly doNotUseIndentAsNumberingTabStop?: boolean
  readonly useWord97LineBreakRules?: boolean
  readonly doNotTrackMoves?: boolean
  readonly doNotTrackFormatting?: boolean
  /** What whoever saved the document wants to be seen of its changes and comments; each is shown unless false. */
  readonly revisionView?: {
    readonly markup?: boolean
    readonly comments?: boolean
    readonly insDel?: boolean
    readonly formatting?: boolean
  }
  readonly eastAsianLanguage?: string
  readonly footnoteSettings?: NoteSettings
  readonly endnoteSettings?: NoteSettings
  readonly footnoteSeparators?: NoteSeparators
  readonly endnoteSeparators?: NoteSeparators
  readonly __autoHyphenation?: boolean
}

export interface DocumentPropertyMetadata {
  readonly category: 'core' | 'extended' | 'custom'
  readonly valueType: 'string' | 'number' | 'boolean' | 'date'
  readonly formatId?: string
}

export interface DocumentProtection {
  readonly mode: 'none' | 'readOnly' | 'comments' | 'trackedChanges' | 'forms'
  readonly enforcement?: boolean
  readonly formatting?: boolean
  readonly hash?: string
  readonly salt?: string
  readonly algorithm?: string
  readonly spinCount?: number
}

export interface CitationLibrary {
  readonly styleId?: string
  readonly locale?: string
  readonly sources: readonly Readonly<Record<string, unknown>>[]
}

export interface DocumentMetadata {
  readonly documentName?: string
  /** Milliseconds since the epoch. */
  readonly createdAt?: number
  readonly importWarnings?: readonly string[]
  readonly language?: string
  /** Stored page results may be stale. */
  readonly layoutDirty?: boolean
}

/**
 * One open Word document as plain data. A record is never changed in place: whoever changes one makes the next and
 * shares the rest, so two records that are the same object have the same content.
 */
export interface WordDocument {
  readonly id: string
  readonly type: 'document'
  /** Raised by one for every committed change. */
  readonly revision: number
  /** The body in reading order. */
  readonly blocks: readonly WordBlock[]
  /** The first section, then one for each section break, in order. */
  readonly sections: readonly WordSection[]
  readonly styles: readonly WordStyle[]
  readonly numberingDefinitions: readonly NumberingDefinition[]
  readonly tableStyles: readonly WordTableStyle[]
  readonly contentControls: readonly ContentControl[]
  readonly zones?: readonly WordZone[]
  readonly comments: readonly WordComment[]
  readonly commentPeople?: readonly CommentPerson[]
  readonly revisions: readonly WordRevision[]
  readonly trackChanges: boolean
  readonly footnotes: readonly WordNote[]
  readonly endnotes: readonly WordNote[]
  readonly settings: WordSettings
  /** Slots such as "accent1" to colours. */
  readonly themeColors?: Readonly<Record<string, string>>
  readonly themeFonts?: { readonly major?: string; readonly minor?: string; readonly [key: string]: unknown }
  /** Families to their kind, as the file tells it. */
  readonly __fontKinds?: Readonly<Record<string, 'serif' | 'sans' | 'mono'>>
  readonly documentProperties?: Readonly<Record<string, unknown>>
  readonly documentPropertyMetadata?: Readonly<Record<string, DocumentPropertyMetadata>>
  readonly documentProtection?: DocumentProtection
  readonly citationLibrary?: CitationLibrary
  readonly metadata: DocumentMetadata
  readonly authorIdentities?: readonly AuthorIdentity[]
  /** Facts of drawings in the older vector format, by source path and element id. */
  readonly __vmlFacts?: Readonly<
    Record<
      'elbows' | 'lineFlips' | 'straightConnectors' | 'textboxOutlines',
      Readonly<Record<string, Readonly<Record<string, unknown>>>> | undefined
    >
  >
}

type Tracking = Pick<WordDocument, 'trackChanges' | 'documentProtection'>

/** Protection insists that every edit is tracked. */
export const isTrackingLocked = ({ documentProtection: protection }: Tracking): boolean =>
  protection?.enforcement === true && protection.mode === 'trackedChanges'

/** Whether what anybody changes now becomes a tracked change. */
export const tracksChanges = (document: Tracking): boolean => document.trackChanges || isTrackingLocked(document)

/** The top-level fields, beside the blocks, that history and replay compare, replace and restore, in this order. */
export const documentUnits = [
  'sections',
  'styles',
  'numberingDefinitions',
  'tableStyles',
  'contentControls',
  'zones',
  'comments',
  'commentPeople',
  'revisions',
  'trackChanges',
  'footnotes',
  'endnotes',
  'settings',
  'themeColors',
  'themeFonts',
  'documentProperties',
  'documentPropertyMetadata',
  'documentProtection',
  'citationLibrary',
  'metadata',
] as const satisfies readonly (keyof WordDocument)[]

export type DocumentUnit = (typeof documentUnits)[number]
