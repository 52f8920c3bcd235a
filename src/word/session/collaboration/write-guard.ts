import type { WordDocument } from '@/word/model'
import type { WordEditorEventType, WordTransaction } from '../model'
import type { TransactionImpact } from './transaction-impact'

/** Decides in a shared document whether a local change may go ahead, and learns of those that did. */
export interface WriteGuard {
  /** Throws to refuse. `history` tells of a step back or forward. */
  check(transaction: WordTransaction, impact: TransactionImpact, options?: { readonly history?: 'undo' | 'redo' }): void
  committed(transaction: WordTransaction, impact: TransactionImpact): void
  observe?(type: WordEditorEventType): void
  /** The version of what participants send one another. */
  readonly replayProtocol?: number
}

/** A local change that the co-authoring service hasn't confirmed yet. */
export interface UnconfirmedTransaction {
  readonly before: WordDocument
  readonly after: WordDocument
  readonly transaction: WordTransaction
}
