import type {
  CommentLifecycleEvent,
  DocxCommand,
  RevisionProvenance,
  SemanticWriteIntent,
  WordDocument,
  WordSelection,
} from '@/word/model'

/** Who asked for a change: "system" for history steps and repairs, "remote" for another participant's work. */
export type TransactionSource = 'user' | 'ai' | 'system' | 'remote'

/** Where the counter of new ids stood before a command, so that a replay gives the same ids. */
export interface IdSequence {
  readonly start: number
  readonly siteId?: string
}

/** What the kernel decided while it ran a command. A replay takes it over instead of deciding again. */
export interface RecordedOutcome {
  readonly idSequence?: IdSequence
  /** Whether it was recorded as a tracked change. */
  readonly tracked?: boolean
  readonly revisionProvenance?: RevisionProvenance
  readonly createdBlockIds?: readonly string[]
  readonly createdContentControlIds?: readonly string[]
  /** Paragraph ids of the package that new paragraphs took. */
  readonly nativeParaIds?: readonly string[]
}

/** Who made an intent and when, as far as it is known before the transaction runs. */
export interface IntentOrigin {
  readonly transactionId?: string
  readonly participantId?: string
  readonly actorId?: string
  readonly actorName?: string
  readonly timestamp?: number
  readonly untracked?: true
}

/** An intent on its way into a transaction. One that was recorded before brings its outcome and origin. */
export type TransactionIntent<Command extends DocxCommand = DocxCommand> = SemanticWriteIntent<Command> &
  RecordedOutcome &
  IntentOrigin

/** A write intent as a transaction keeps it: with its outcome, and with who made it and when. */
export interface CommittedIntent<Command extends DocxCommand = DocxCommand>
  extends SemanticWriteIntent<Command>, RecordedOutcome {
  readonly transactionId: string
  readonly participantId?: string
  /** The caller gave no id for the transaction. */
  readonly transactionIdGenerated: boolean
  readonly transactionSource: TransactionSource
  readonly actorId: string
  readonly actorName?: string
  /** Milliseconds since the epoch. */
  readonly timestamp: number
  /** Present only when tracking was switched off for the transaction. */
  readonly untracked?: true
}

/** Every change of a document, local or remote, ends as one of these. */
export interface WordTransaction {
  readonly id: string
  /** The participant of a co-authoring session under whom it is recorded. */
  readonly participantId?: string
  readonly source: TransactionSource
  /** As the caller gave it; the intents name the actor that was resolved. */
  readonly actorId?: string
  readonly actorName?: string
  readonly timestamp: number
  readonly baseRevision: number
  /** The base revision when nothing changed, else the next one. A dry run tells what it would have been. */
  readonly revision: number
  readonly commands: readonly DocxCommand[]
  /** One for each command, in the same order. */
  readonly intents: readonly CommittedIntent[]
  readonly beforeSelection: WordSelection | null
  readonly afterSelection: WordSelection | null
  readonly affectedNodeIds: readonly string[]
  /** Nothing was kept. */
  readonly dryRun: boolean
  readonly commentLifecycle?: readonly CommentLifecycleEvent[]
  /** What the check of a controlled review answered. */
  readonly review?: Readonly<Record<string, unknown>>
  /** Top-level blocks whose record changed for any reason. */
  readonly blockIds?: readonly string[]
  /** What peers replay in place of an undo or redo step. */
  readonly replicatedIntents?: readonly TransactionIntent<DocxCommand<'document.restore'>>[]
}

export interface TransactionOptions {
  readonly id?: string
  readonly source?: TransactionSource
  readonly actorId?: string
  readonly actorName?: string
  readonly actorInitials?: string
  /** Milliseconds since the epoch. */
  readonly timestamp?: number
  /** Refuses the change when the document has moved on. */
  readonly baseRevision?: number
  /** Records no tracked changes, even while the document tracks them. */
  readonly untracked?: boolean
  /** Refuses a change that should be tracked and has no mark in the format; `untrackedConfirmation` tells why. */
  readonly refusesUnmarked?: boolean
  /** Marks where the host's zones are, which takes no right to write there. */
  readonly placesZones?: boolean
  /** Plans the change and keeps nothing. */
  readonly dryRun?: boolean
  /** Gets the document as a dry run would leave it. */
  readonly onPlanned?: (document: WordDocument) => void
  /** False leaves no step on the undo stack. */
  readonly undoable?: boolean
  /** One undo takes it back with the step before it, unless the document was saved in between. */
  readonly continuesStep?: boolean
  /** A person is typing meanwhile, elsewhere: undoing takes that back first. */
  readonly isBesideTyping?: boolean
  /** Groups of commands, by their places, whose tracked changes are to be one for each group. */
  readonly revisionGrouping?: { readonly commandGroups: readonly (readonly number[])[] }
}

/** A step on the undo or redo stack. */
export interface HistoryEntry {
  readonly before: WordDocument
  readonly after: WordDocument
  readonly beforeSelection: WordSelection | null
  readonly afterSelection: WordSelection | null
  readonly transaction: WordTransaction
  /** How many steps of the kernel's own history it stands for. */
  readonly kernelSteps: number
  /** The transaction of the step below, where one undo takes back both: others' changes came between them. */
  readonly continuedId?: string
  /** On the redo stack: an application took it back, and not a person. */
  readonly isWithdrawn?: boolean
  /** Its words stand in another paragraph than they were written in. */
  readonly isRemade?: boolean
  /** It stands for some of the words of its transactions only. */
  readonly isDivided?: boolean
}
