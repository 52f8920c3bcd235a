import type { CellHyperlink } from '@/spreadsheet/session/model'

/** What few cells have, beside value, formula and format. A record never changes. */
export interface CellExtras {
  readonly hyperlink?: CellHyperlink
  readonly note?: CellNote
  /** Number of the entry in the workbook's metadata that describes the cell, and the one that describes its value. */
  readonly cellMetadata?: number
  readonly valueMetadata?: number
  /** Attributes of the file's cell that are only kept, as XML text. */
  readonly attributes?: string
  readonly anchors?: Readonly<Record<string, string>>
}

export interface CellNote {
  readonly text: string
  readonly author?: string
  /** The note's element in the file, kept while its text stays. */
  readonly source?: string
}
