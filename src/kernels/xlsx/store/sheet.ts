import type { Area } from './area'
import type { TableStyle, WorksheetState } from '@/spreadsheet/session/model'
import type { CellGrid } from './grid'
import type { ColumnFormat } from './rows-columns'

/** The cells that one array formula fills, its own cell at the upper left. */
export interface ArrayArea extends Area {
  /** Whether its size follows the result; else it is fixed. */
  readonly dynamic: boolean
  /** Whether the cells are the results of a what-if table. */
  readonly isDataTable?: boolean
}

export interface TableColumnRecord {
  readonly name: string
  readonly totalsFunction?: string
  readonly totalsLabel?: string
  /** As files write formulas. */
  readonly calculatedFormula?: string
}

/** What formulas know of a table. `area` holds its header and totals rows too. */
export interface SheetTable {
  readonly id: string
  readonly name: string
  readonly area: Area
  readonly headerRows: number
  readonly totalsRows: number
  readonly columns: readonly TableColumnRecord[]
  readonly style: TableStyle
  /** Whether its headings show no buttons for filters. */
  readonly hidesFilter?: boolean
}

/**
 * What a sheet has beside its cells, rows and columns, as the application sees it. Formulas in it stand as files write
 * them, without "=".
 */
export type SheetSettings = Omit<
  WorksheetState,
  | 'id'
  | 'sourceSheetId'
  | 'name'
  | 'cells'
  | 'rowCount'
  | 'columnCount'
  | 'rowHeights'
  | 'columnWidths'
  | 'hiddenRows'
  | 'hiddenColumns'
  | 'rowOutlineLevels'
  | 'columnOutlineLevels'
  | 'collapsedRows'
  | 'collapsedColumns'
  | 'rowStyles'
  | 'columnStyles'
  | 'merges'
  | 'tables'
> & {
  /** Where the elements of a list of the file stand that are kept as they are: none for those whose cells are gone. */
  readonly keptAreas?: Readonly<Record<KeptList, readonly (readonly string[])[]>>
}

export type KeptList = 'protectedRanges' | 'ignoredErrors'

export const DEFAULT_SETTINGS: SheetSettings = {
  frozenRows: 0,
  frozenColumns: 0,
  showGridLines: true,
  visibility: 'visible',
  dataValidations: [],
  conditionalFormatting: [],
  threadedComments: [],
  charts: [],
  drawings: [],
  pivotTables: [],
  slicers: [],
}

/**
 * One sheet of the live workbook, of its history or of a checkpoint. Whoever writes must have got it from
 * `Workbook.edit`. Lists and records in it are replaced, never changed.
 */
export interface Sheet {
  readonly owner: number
  /** Names the sheet for the life of the workbook: a small whole number that is never used again. */
  readonly key: number
  name: string
  readonly cells: CellGrid
  /** How far the grid shows the sheet at least. */
  rowCount: number
  columnCount: number
  /** By number, from 1: the pages hold these numbers, negative, in the cells that an array fills. */
  arrays: ReadonlyMap<number, ArrayArea>
  merges: readonly Area[]
  tables: readonly SheetTable[]
  /** Ascending, without overlaps. */
  columns: readonly ColumnFormat[]
  settings: SheetSettings
}

/** Whether a column holds nothing in the rows of an area. */
export const isFreeColumn = ({ cells }: Sheet, { top, bottom }: Area, column: number): boolean => {
  for (let row = top; row <= bottom; row++) if (cells.value(row, column) !== null) return false
  return true
}
