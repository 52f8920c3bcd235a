import type {
  AuthorIdentity,
  AuthorIdentityPatch,
  DocumentRestorePlan,
  DocxCommand,
  ExtendedChart,
  NumberingDefinition,
  ParagraphBlock,
  WordBlock,
  WordDocument,
  WordSelection,
  WordZone,
} from '@/word/model'
import type { ImportRepair } from './snapshot'
import type { RecordedOutcome } from './transaction'

/*
 * What a Word kernel can be asked, as one table: each operation with its members and its answer. Records that pass
 * through are shared with the kernel and never changed by either side.
 */

/** A refusal of the kernel. */
export interface KernelRefusal {
  readonly code: string
  readonly message: string
  readonly details?: Readonly<Record<string, unknown>>
}

/** The whole document, or what changed of it. Of a missing member nothing changed. */
export type ModelChange =
  | { readonly model: WordDocument }
  | {
      readonly model?: undefined
      /** Changed blocks, whole. A paragraph in a table may come alone. */
      readonly blocks?: readonly WordBlock[]
      /** All top-level ids, when their membership or order changed. */
      readonly blockOrder?: readonly string[]
      readonly metadata?: Partial<Omit<WordDocument, 'blocks'>>
    }

export interface ExecutionReceipt {
  /** Then nothing was changed. */
  readonly error?: KernelRefusal
  readonly selection: WordSelection | null
  /** Every node that was changed, made or removed on purpose. */
  readonly affectedIds: readonly string[]
  /** Top-level blocks whose record changed for any reason. */
  readonly blockIds?: readonly string[]
  /** Old to new block ids, after paragraph ids were assigned. */
  readonly rekeyed?: Readonly<Record<string, string>>
}

/** An intent that the kernel ran; one that it added itself names its command. */
export interface ExecutedIntent extends RecordedOutcome {
  readonly derivedFromParagraphInsert?: true
  readonly command?: DocxCommand
}

export interface ExecuteMembers {
  readonly commands: readonly DocxCommand[]
  /** What is already decided about each command, above all about a recorded one. */
  readonly intents?: readonly (RecordedOutcome & { readonly transactionId?: string })[]
  /** Keeps the change pending until `commit` or `abort`. */
  readonly hold?: boolean
  readonly dryRun?: boolean
  readonly sequence?: number
  readonly siteId?: string
  readonly selection?: WordSelection | null
  readonly actor?: string
  readonly actorName?: string
  readonly initials?: string
  /** Milliseconds since the epoch. */
  readonly timestamp?: number
  /** ISO 8601. */
  readonly date?: string
  readonly id?: string
  readonly participantId?: string
  readonly baseRevision?: number
  readonly keepRevision?: boolean
  /** Another participant's work: no locks apply and no native history step is made. */
  readonly remote?: boolean
  /** Leaves no native history step: steps keep tracking and protection as they are. */
  readonly isSwitch?: boolean
  readonly acceptedReplay?: boolean
  /** Restores a model over its source for an export. */
  readonly loadTime?: boolean
  readonly ignoreContentLocks?: boolean
  /** Package ids for new paragraphs, in order; unused ones come back. */
  readonly paragraphIds?: readonly string[]
}

export type ExecuteAnswer = ModelChange & {
  readonly receipt: ExecutionReceipt
  readonly dryRun?: boolean
  readonly intents: readonly ExecutedIntent[]
  readonly paragraphIds?: readonly string[]
}

/** How a message of a thread is known in the package, so that saving again keeps its identity. */
export interface SavedCommentIdentity {
  readonly commentId: string
  readonly threadId: string
  readonly reply: boolean
  readonly externalId?: string
  readonly wordId?: string
  readonly durableId?: string
}

/** A font of the package's font table with the parts that hold its faces. */
export interface EmbeddedFontRecord {
  readonly name: string
  readonly alternateNames?: readonly string[]
  readonly embedFontRefs: readonly {
    readonly type: 'regular' | 'bold' | 'italic' | 'boldItalic'
    readonly id: string
    /** Undoes the obfuscation. */
    readonly key?: string
    readonly partPath: string
  }[]
}

export interface PackageRelationshipRecord {
  readonly id: string
  readonly target: string
  readonly targetMode?: 'External'
  /** Without a leading slash. */
  readonly resolvedPath?: string
}

export interface ExtendedChartText {
  readonly value: string
  readonly style: {
    readonly fontFamily: string
    /** Points. */
    readonly fontSize: number
    readonly bold?: boolean
    readonly italic?: boolean
    readonly kerning?: boolean
    readonly trackingPt?: number
    readonly color?: string
    readonly preciseMetrics?: boolean
  }
}

interface Operation<Members, Answer = unknown> {
  readonly members: Members
  readonly answer: Answer
}

interface ReadingOperations {
  configure: Operation<{ readonly options?: KernelOpenOptions; readonly maxRequestBytes?: number }>
  openModelPackage: Operation<{ readonly model: WordDocument }>
  status: Operation<
    object,
    {
      readonly sequence: number
      readonly selection: WordSelection | null
      readonly trackChanges: boolean
      readonly siteId?: string
      readonly initials?: string
    }
  >
  projection: Operation<
    object,
    {
      readonly total: number
      readonly pageSize: number
      readonly hasPictures: boolean
      readonly model: Omit<WordDocument, 'blocks'>
    }
  >
  view: Operation<{ readonly from: number; readonly limit: number }, { readonly blocks: readonly WordBlock[] }>
  model: Operation<{ readonly omitBodySourceAnchors?: boolean }, WordDocument>
  embeddedFonts: Operation<object, readonly EmbeddedFontRecord[]>
  /** Of the main document unless another part is named. */
  packageRelationships: Operation<{ readonly partPath?: string }, readonly PackageRelationshipRecord[]>
  readCustomXmlPart: Operation<
    { readonly namespace: string; readonly localName: string },
    { readonly content: string | null }
  >
  hasNativeAssembly: Operation<object, { readonly supported: boolean }>
}

export interface KernelOpenOptions {
  readonly documentName?: string
  /** Turns embedded chunks in other formats into blocks. */
  readonly autoConvertAltChunks?: boolean
  readonly paragraphAnchorAttributes?: readonly string[]
  readonly zones?: readonly WordZone[]
}

interface EditingOperations {
  execute: Operation<ExecuteMembers, ExecuteAnswer>
  commit: Operation<object>
  abort: Operation<object>
  amend: Operation<{ readonly commands: readonly DocxCommand[]; readonly projectionDelta: true }, ModelChange>
  prepareSemantic: Operation<
    { readonly command: DocxCommand },
    { readonly command?: DocxCommand; readonly error?: KernelRefusal }
  >
  navigate: Operation<
    { readonly undo: boolean; readonly count: number; readonly projection: true; readonly projectionDelta: true },
    ModelChange & { readonly projection?: boolean }
  >
  trimHistory: Operation<{ readonly count: number }>
  /** Names the present state, which costs nothing. */
  checkpoint: Operation<object, { readonly handle: number }>
  restoreCheckpoint: Operation<{ readonly handle: number }>
  dropCheckpoint: Operation<{ readonly handle: number }>
  rekey: Operation<{ readonly model: WordDocument }>
  rebase: Operation<object>
  beginAcceptedReplay: Operation<object>
  finishAcceptedReplay: Operation<object>
  replayAccepted: Operation<
    ExecuteMembers,
    { readonly receipt: ExecutionReceipt; readonly paragraphIds?: readonly string[] }
  >
  forgetMediaBytes: Operation<{ readonly ids: readonly string[] }>
}

export interface StyleSourceFacts {
  readonly supported?: boolean
  /** Source path of a paragraph in a generated list to its style. */
  readonly paragraphs?: Readonly<Record<string, string>>
  readonly styles?: Readonly<Record<string, { readonly characterHundredths?: number; readonly fallbackTwips?: number }>>
}

export type ReviewNumberingParagraph = Pick<ParagraphBlock, 'id' | 'listId' | 'listLevel' | 'numbering' | 'format'>

interface LayoutOperations {
  layoutStyleSource: Operation<{ readonly includeParagraphs: true }, StyleSourceFacts | null>
  /** Marker texts by paragraph id. */
  projectReviewNumbering: Operation<
    {
      readonly definitions: readonly NumberingDefinition[]
      readonly paragraphs: readonly ReviewNumberingParagraph[]
      readonly excluded: readonly string[]
    },
    Readonly<Record<string, string>> | null
  >
  layoutAutomaticListStarts: Operation<{ readonly ids: readonly string[] }, readonly string[] | null>
}

/** Who made a change and when, as records of a document bear it. */
export interface AuthorStamp {
  readonly actorId: string
  readonly actorName?: string
  readonly timestamp: number
}

export interface StampDifference {
  readonly owner: string
  readonly path: readonly (string | number)[]
  readonly from: unknown
  readonly to: unknown
}

/** A transaction that is replayed on a document which no instance holds. */
export type DetachedTransaction = Pick<
  ExecuteMembers,
  | 'commands'
  | 'intents'
  | 'id'
  | 'sequence'
  | 'siteId'
  | 'actor'
  | 'actorName'
  | 'timestamp'
  | 'date'
  | 'remote'
  | 'participantId'
>

type DetachedReplay =
  | { readonly action: 'captureIdentity'; readonly model: WordDocument }
  | {
      readonly action: 'restoreIdentity'
      readonly model: WordDocument
      readonly identity?: unknown
      readonly previous?: WordDocument
    }
  | {
      readonly action: 'plan'
      readonly restored: Partial<WordDocument>
      readonly opposite: Partial<WordDocument>
      readonly affected: readonly string[]
    }
  | {
      readonly action: 'execute'
      readonly model: WordDocument
      readonly transactions: readonly DetachedTransaction[]
      readonly revision?: number
    }
  | { readonly action: 'diffStamps'; readonly local: WordDocument; readonly canonical: WordDocument }
  | { readonly action: 'patchStamps'; readonly model: WordDocument; readonly patch: readonly StampDifference[] }
  | {
      readonly action: 'rebaseNames'
      readonly before: readonly AuthorIdentity[]
      readonly current: readonly AuthorIdentity[]
      readonly previous: AuthorStamp
      readonly next: AuthorStamp
      readonly later: readonly AuthorStamp[]
    }
  | { readonly action: 'foldNames'; readonly base: readonly AuthorIdentity[]; readonly records: readonly NameRecord[] }

/** A stamp that may name its actor, or a restoring step with its patch. */
export type NameRecord = (AuthorStamp & { readonly held?: boolean }) | { readonly patch: AuthorIdentityPatch }

export interface DetachedReplayAnswers {
  captureIdentity: unknown
  restoreIdentity: WordDocument
  plan: DocumentRestorePlan
  execute: { readonly model?: WordDocument; readonly sequence?: number; readonly error?: KernelRefusal }
  diffStamps: readonly StampDifference[] | null
  patchStamps: WordDocument
  rebaseNames: readonly AuthorIdentity[] | null
  foldNames: { readonly identities: readonly AuthorIdentity[]; readonly conflicts: readonly string[] }
}

type Zoned = Pick<WordDocument, 'blocks' | 'zones'>

interface DetachedOperations {
  detachedReplay: Operation<DetachedReplay, DetachedReplayAnswers[keyof DetachedReplayAnswers]>
  zones: Operation<
    {
      readonly action: 'maintain'
      readonly sparse: true
      readonly before: Zoned
      readonly model: Zoned
      readonly commands: readonly DocxCommand[]
    },
    { readonly blocks: readonly WordBlock[]; readonly ids: readonly string[]; readonly zones?: readonly WordZone[] }
  >
}

interface OutputOperations {
  /** Does a part of what the first save costs; called again until all is ready, it keeps that save from being felt. */
  prepareSave: Operation<{ readonly milliseconds: number }, { readonly isReady: boolean }>
  /**
   * Files for others are refused where they would lack a comment or a tracked change. Work that is kept in case of a crash
   * isn't: all of it but that is better than nothing.
   */
  setSavePurpose: Operation<{ readonly isForOthers: boolean }>
  setSavedCommentIdentities: Operation<{ readonly identities: readonly SavedCommentIdentity[] }>
  prepareDetachedExport: Operation<object>
  /** Bytes of a UTF-8 file. */
  export: Operation<{ readonly format: 'html' | 'text' | 'markdown' }, { readonly bytes: readonly number[] }>
  projectPrintDocument: Operation<
    { readonly model: WordDocument },
    {
      readonly document: WordDocument
      readonly pictureIds: readonly string[]
      readonly diagnostics: readonly string[]
    }
  >
  projectPrintFields: Operation<{ readonly model: WordDocument }, WordDocument>
  insertPreparedAssemblyDocx: Operation<{ readonly anchors: readonly unknown[] }>
}

/** Needs no document. */
interface FreeOperations {
  parseWordSources: Operation<
    { readonly text: string },
    { readonly sources: readonly Readonly<Record<string, unknown>>[] | null }
  >
  markdownProjectionToWord: Operation<
    {
      readonly projection: unknown
      readonly options: {
        readonly allowHtml?: boolean
        readonly documentName?: string
        readonly createdAt?: string
        readonly resolveReferences?: boolean
        readonly renderedDiagrams?: readonly {
          readonly source: string
          readonly language: string
          /** An SVG data URL. */
          readonly src: string
          readonly title: string
          readonly widthPx: number
          readonly heightPx: number
        }[]
      }
    },
    { readonly document: WordDocument }
  >
  measureExtendedChart: Operation<{ readonly chart: ExtendedChart }, readonly ExtendedChartText[]>
  layoutExtendedChart: Operation<
    {
      readonly chart: ExtendedChart
      readonly width: number
      readonly height: number
      readonly metrics: readonly { readonly width: number; readonly ascent: number; readonly height: number }[]
    },
    {
      readonly width: number
      readonly height: number
      readonly graphics: readonly { readonly kind: string; readonly [member: string]: unknown }[]
    }
  >
}

export interface WordKernelOperations
  extends
    ReadingOperations,
    EditingOperations,
    LayoutOperations,
    DetachedOperations,
    OutputOperations,
    FreeOperations {}

export type WordKernelOperation = keyof WordKernelOperations

export type WordKernelRequest<Op extends WordKernelOperation = WordKernelOperation> = {
  [Name in Op]: { readonly op: Name } & WordKernelOperations[Name]['members']
}[Op]

export type WordKernelAnswer<Op extends WordKernelOperation> = WordKernelOperations[Op]['answer']

/** Requests that carry bytes, as header members and answer header. */
export interface WordKernelBinaryOperations {
  repairImport: Operation<{ readonly colors?: boolean }, { readonly repairsApplied: readonly ImportRepair[] }>
  restoreAuthorIdentity: Operation<
    object,
    { readonly changed: boolean; readonly identities: readonly AuthorIdentity[] }
  >
  omitHeaderFooter: Operation<object>
  readPackagePart: Operation<{ readonly path: string; readonly deobfuscate?: boolean; readonly key?: string }>
  prepareAssemblyDocx: Operation<object, { readonly ready: true }>
  exportLiveBase: Operation<object>
  exportLiveBaseReferenced: Operation<object>
  restoreLiveBaseReferenced: Operation<object, { readonly restored: true }>
}
