import type { WordDocument, WordSelection } from '@/word/model'
import type { WordTransaction } from './transaction'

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
  /** Present only where a kernel is meant to be attached. */
  readonly kernel?: { readonly active: boolean }
  readonly mode: 'edit' | 'readonly'
  readonly document: WordDocument
  readonly selection: WordSelection | null
  readonly history: HistoryState
  readonly semanticLog: readonly CommittedLogEntry[]
  /** Present only when the package needed repairs. */
  readonly repairsApplied?: readonly ImportRepair[]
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
  | 'media'
  | 'embeddedObject'

export interface WordEditorEvent {
  readonly type: WordEditorEventType
  readonly snapshot: WordEditorSnapshot
  /** What caused the event, where there is one. */
  readonly transaction?: WordTransaction
}
