/*
 * Moves corners by whole rows and columns and prints them as A1 text. Indexes count from 0 and
 * printed rows from 1, so row 4, column 2 prints as C5.
 */
import { columnIndexToName } from '@/spreadsheet/session/model'
import { LAST_COLUMN, LAST_ROW } from '../../store'
import type { Corner } from './token'

/** A corner, moved if it isn't fixed; nothing when it leaves the sheet. */
export function shiftCorner(corner: Corner, rows: number, columns: number): Corner | undefined {
  const row = corner.row === undefined || corner.isRowFixed ? corner.row : corner.row + rows
  const column = corner.column === undefined || corner.isColumnFixed ? corner.column : corner.column + columns
  // A missing row or column counts as 0, so whole columns and rows pass. Fixed parts are tested
  // too, so turnFormula can use shifts of 0 as a bounds check.
  const isOnSheet = (row ?? 0) >= 0 && (row ?? 0) <= LAST_ROW && (column ?? 0) >= 0 && (column ?? 0) <= LAST_COLUMN
  return isOnSheet ? { ...corner, row, column } : undefined
}

function cornerText({ row, column, isRowFixed, isColumnFixed }: Corner): string {
  const columnText = column === undefined ? '' : (isColumnFixed ? '$' : '') + columnIndexToName(column)
  return columnText + (row === undefined ? '' : (isRowFixed ? '$' : '') + (row + 1))
}

export function cornersText(first: Corner, last: Corner | undefined): string {
  return last ? `${cornerText(first)}:${cornerText(last)}` : cornerText(first)
}
