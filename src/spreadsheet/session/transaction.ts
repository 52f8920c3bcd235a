import type { SpreadsheetAction } from './model'

export interface SpreadsheetTransaction {
  /** Carried out together or not at all; one undo step. */
  readonly actions: readonly SpreadsheetAction[]
  readonly summary?: string
  readonly actor?: { readonly id: string; readonly name?: string }
}

export interface ApplyOptions {
  /** The revision that the actions were planned against; another one refuses them. */
  readonly baseRevision?: number
  /** Whether the protection of sheets and workbook holds; true by default. */
  readonly protection?: boolean
  /** An application's change. Undoing takes back first what a person has just entered in other cells. */
  readonly isOthers?: boolean
  /** More of what the same person, or an application, has just done: both are undone together. */
  readonly continuesStep?: boolean
}
