import {
  type CellRecord,
  type CellValue,
  createDefaultWorkbookState,
  createWorksheetState,
  plainCellValue,
  type SpreadsheetAction,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import { OpenWorkbook } from './open-workbook'

export const CLOCK = { now: 1767225600000, localNow: 1767225600000, randomSeed: 1 }

/** Cells by address: a text with "=" is a formula, a record a whole cell, anything else a value. */
export type Cells = Readonly<Record<string, CellValue | CellRecord>>

/** A workbook with these cells on its first sheet, "sheet-1", and further sheets by name. */
export function workbookOf(
  cells: Cells,
  others: Readonly<Record<string, Cells>> = {},
  settings: Partial<WorksheetState> = {},
): OpenWorkbook {
  const state = createDefaultWorkbookState('Test')
  const first = { ...state.worksheets[0]!, ...settings, cells: recordsOf(cells) }
  const sheets = Object.entries(others).map(([name, content], index) => ({
    ...createWorksheetState(name),
    id: `sheet-${index + 2}`,
    cells: recordsOf(content),
  }))
  return OpenWorkbook.create({ ...state, worksheets: [first, ...sheets] }, CLOCK)
}

function recordsOf(cells: Cells): Record<string, CellRecord> {
  return Object.fromEntries(
    Object.entries(cells).map(([address, cell]) => {
      if (typeof cell === 'object' && cell !== null) return [address, cell]
      return [address, typeof cell === 'string' && cell.startsWith('=') ? { formula: cell } : { value: cell }]
    }),
  )
}

/** Applies actions; those that name no sheet mean the first one. */
export function change(workbook: OpenWorkbook, ...actions: readonly Partial<SpreadsheetAction>[]) {
  return workbook.apply({ actions })
}

/** The sheet's formulas and values by address; looks alone are left out. */
export function cellsOf(workbook: OpenWorkbook, sheet = 0): Record<string, CellValue> {
  const state = workbook.introduce().model.worksheets[sheet]!
  return Object.fromEntries(
    Object.entries(state.cells).flatMap(([address, cell]) => {
      const value = cell.formula ?? plainCellValue(cell)
      return value === null ? [] : [[address, value]]
    }),
  )
}

/** The sheet's values, those of formulas too. */
export function valuesOf(workbook: OpenWorkbook, sheet = 0): Record<string, CellValue> {
  const state = workbook.introduce().model.worksheets[sheet]!
  return Object.fromEntries(
    Object.entries(state.cells).flatMap(([address, cell]) => {
      const value = plainCellValue(cell)
      return value === null ? [] : [[address, value]]
    }),
  )
}
