import type { PptxDeckSelection, PptxDocument, PptxTransactionLog, SemanticIntentLog } from '../model'

/** An editing session as plain data: the deck as it was opened, as it is now, and the steps between. */
export interface EditorSessionSnapshot {
  readonly baseDocument: PptxDocument
  readonly document: PptxDocument
  readonly log: PptxTransactionLog
  readonly semanticLog?: SemanticIntentLog
  readonly persistenceDomain?: 'generated-document' | 'imported-source'
  readonly presence?: readonly EditorSyncPresence[]
}

/** Where an editor is at work. */
export interface EditorSyncPresence {
  readonly actorId: string
  readonly name?: string
  readonly color?: string
  readonly selection: PptxDeckSelection
  /** Milliseconds since 1970. */
  readonly updatedAt: number
}
