import type { CellFont, CellStyle } from './cell-style'

/** Errors are the texts of `SPREADSHEET_ERROR_VALUES`. */
export type CellValue = string | number | boolean | null

export interface TextRun {
  readonly text: string
  readonly font?: CellFont
}

export interface CellHyperlink {
  /** An address outside the workbook. */
  readonly target?: string
  /** A place in the workbook: a sheet name, "!" and a cell. */
  readonly location?: string
  readonly tooltip?: string
  readonly display?: string
}

/** A populated cell. An absent cell reads as the empty record. */
export interface CellRecord {
  readonly value?: CellValue
  /** With its "=". */
  readonly formula?: string
  /** The formula's last result. */
  readonly cachedValue?: CellValue
  /** "spill" marks a cell that is filled by the formula in the first cell of `formulaRange`. */
  readonly formulaType?: 'array' | 'shared' | 'dataTable' | 'spill'
  readonly formulaRange?: string
  readonly sharedFormulaIndex?: number
  /**
   * Whether the formula fills as many cells as its result has. False for a formula that takes the one value of its own
   * row or column wherever it meets several, though its text doesn't say so.
   */
  readonly dynamicArray?: boolean
  readonly style?: CellStyle
  /** When there are runs, the cell's text is theirs joined. */
  readonly richText?: readonly TextRun[]
  readonly hyperlink?: CellHyperlink
  readonly note?: string
  /** Attributes of a source file that other documents refer to. */
  readonly anchors?: Readonly<Record<string, string>>
}

/** The value that a cell shows, before formatting: text runs joined, a formula's last result. */
export function plainCellValue(cell: CellRecord | undefined): CellValue {
  if (!cell) return null
  if (cell.richText?.length) return cell.richText.map((run) => run.text).join('')
  return (cell.formula === undefined ? cell.value : cell.cachedValue) ?? null
}
