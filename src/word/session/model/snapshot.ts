import type { SelectionSnapshot, WordDocument } from '@/word/model'
import type { CommittedIntent, WordTransaction } from './transaction'

export interface ImportRepair {
  readonly code: string
  readonly partPath: string
  readonly message: string
}

export interface HistoryState {
  readonly canUndo: boolean
  readonly canRedo: boolean
}

/** One committed transaction since the last save or load. */
export type CommittedLogEntry = Pick<WordTransaction, 'revision' | 'intents' | 'affectedNodeIds'> & {
  readonly transactionId: string
}

/** What a session holds at one moment. Its records are the live ones: read only. */
export interface WordEditorSnapshot {
  readonly revision: number
  readonly mode: 'edit' | 'readonly'
  readonly document: WordDocument
  readonly selection: SelectionSnapshot | null
  readonly history: HistoryState
  /** What was changed in the document since the last save or load. */
  readonly semanticLog: readonly CommittedIntent[]
  /** Present only when the package needed repairs. */
  readonly repairsApplied?: readonly ImportRepair[]
  /** Whether there is anything to save. */
  readonly dirty: boolean
}

/** "system": paragraph ids were assigned; "media": a picture became available. */
export type WordEditorEventType =
  | 'transaction'
  | 'selection'
  | 'system'
  | 'history'
  | 'loaded'
  | 'saved'
  | 'mode'
  | 'media'
  | 'embeddedObject'

export interface WordEditorEvent {
  readonly type: WordEditorEventType
  readonly snapshot: WordEditorSnapshot
  /** What caused the event, where there is one. */
  readonly transaction?: WordTransaction
}
