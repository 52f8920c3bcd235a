import {
  type CellPosition,
  cellStyleAt,
  isForbidden,
  isLockedAt,
  parseRangeAddress,
  type WorkbookState,
  type WorksheetState,
} from '../../session'
import { isInRange, lastUsedCell } from './sheet-areas'

/** Protection may leave nothing but the cells to be filled in. */
export function canBeSelected(workbook: WorkbookState, sheet: WorksheetState, cell: CellPosition): boolean {
  const { protection } = sheet
  if (!isForbidden(protection, 'selectLockedCells') && !isForbidden(protection, 'selectUnlockedCells')) return true
  const merge = sheet.merges.map(parseRangeAddress).find((area) => isInRange(area, cell))
  const place = merge?.start ?? cell
  const isLocked = isLockedAt(sheet, cellStyleAt(workbook, sheet, place.row, place.column), place)
  return !isForbidden(protection, isLocked ? 'selectLockedCells' : 'selectUnlockedCells')
}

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
