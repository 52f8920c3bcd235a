/**
 * Read-only records of what a transaction did: the result has the revision and the ids concerned,
 * and its effects give counts by command index.
 */
export interface TransactionEffect {
  readonly commandIndex: number
  readonly type: string
  /** Cells, rows or objects touched. */
  readonly count: number
  readonly result?: Readonly<Record<string, unknown>>
}

export interface TransactionResult {
  readonly revision: number
  readonly transactionId: string
  /** Nothing changed. */
  readonly noop: boolean
  readonly createdIds: readonly string[]
  readonly affectedIds: readonly string[]
  readonly deletedIds: readonly string[]
  readonly effects: readonly TransactionEffect[]
}
