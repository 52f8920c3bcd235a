import {
  type CellPosition,
  cellStyleAt,
  isLockedAt,
  parseRangeAddress,
  type WorkbookState,
  type WorksheetState,
} from '../../session'
import { isInRange, lastUsedCell } from './sheet-areas'

/**
 * The next cell of a protected sheet that can be written in, row by row and from the end to the beginning again. Nothing
 * where there is no other.
 */
export function nextOpenCell(
  workbook: WorkbookState,
  sheet: WorksheetState,
  from: CellPosition,
  step: 1 | -1,
  isShown: (cell: CellPosition) => boolean,
): CellPosition | undefined {
  if (!sheet.protection?.enabled) return undefined
  const merges = sheet.merges.map(parseRangeAddress)
  const isOpen = (cell: CellPosition) =>
    !isLockedAt(sheet, cellStyleAt(workbook, sheet, cell.row, cell.column), cell) &&
    isShown(cell) &&
    merges.every((area) => !isInRange(area, cell) || (area.start.row === cell.row && area.start.column === cell.column))
  const last = lastUsedCell(sheet)
  // Whole columns and rows may be open beyond what is filled.
  const rows = Math.min(sheet.rowCount, Math.max(last.row, from.row) + 2)
  const columns = Math.min(sheet.columnCount, Math.max(last.column, from.column) + 2)
  const count = rows * columns
  const begin = from.row * columns + from.column
  for (let place = (begin + step + count) % count; place !== begin; place = (place + step + count) % count) {
    const cell = { row: Math.floor(place / columns), column: place % columns }
    if (isOpen(cell)) return cell
  }
  return undefined
}
