import type { SpreadsheetAction } from './actions/table'
import { type CellRange, parseRangeAddress } from './address'

/** How many rows and columns an action fills, which may be more than the place that it names. */
function filledSize(action: SpreadsheetAction): readonly [rows: number, columns: number] {
  if (action.type === 'range.copy' || action.type === 'range.move') {
    const { start, end } = parseRangeAddress(action.sourceRange)
    const [rows, columns] = [end.row - start.row + 1, end.column - start.column + 1]
    return 'transpose' in action && action.transpose ? [columns, rows] : [rows, columns]
  }
  if (action.type !== 'range.setCells') return [1, 1]
  return [action.cells.length, Math.max(...action.cells.map((row) => row.length))]
}

/** The cells that an action fills which names this area or its first cell. */
export function filledRange(action: SpreadsheetAction, area: string): CellRange {
  const { start, end } = parseRangeAddress(area)
  const [rows, columns] = filledSize(action)
  const row = Math.max(end.row, start.row + rows - 1)
  const column = Math.max(end.column, start.column + columns - 1)
  return { start, end: { row, column } }
}
