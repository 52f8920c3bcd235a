/*
 * Follows one cell through a list of actions in order. Whole rows or columns inserted or deleted
 * before it shift the tracked place, and an action that covers the place as it then stands ends
 * the walk with true.
 */
import { parseRangeAddress, type SpreadsheetAction } from '../model'

export interface CellOfSheet {
  readonly sheet: string
  readonly row: number
  readonly column: number
}

/** Whether actions delete a cell, which those before them may have moved. They may name its sheet in several ways. */
export function deletesCell(
  actions: readonly SpreadsheetAction[],
  cell: CellOfSheet,
  sheetId: (name: string) => string | undefined,
): boolean {
  const place = { row: cell.row, column: cell.column }
  for (const action of actions) {
    if (!('sheet' in action) || !action.sheet || sheetId(action.sheet) !== cell.sheet) continue
    if (action.type === 'sheet.delete') return true
    if (action.type === 'range.deleteCells') {
      const { start, end } = parseRangeAddress(action.range)
      const isWithin = (axis: 'row' | 'column') => place[axis] >= start[axis] && place[axis] <= end[axis]
      if (isWithin('row') && isWithin('column')) return true
    }
    const axis = action.type.startsWith('row.') ? 'row' : 'column'
    if (action.type === 'row.insert' || action.type === 'column.insert') {
      if (place[axis] >= action.index) place[axis] += action.count
    } else if (action.type === 'row.delete' || action.type === 'column.delete') {
      // With the cell at row 5, deleting 2 rows from index 2 moves it to 3, since 5 >= 4. Deleting
      // 2 from index 4 covers it, and from index 6 leaves it alone.
      if (place[axis] >= action.index + action.count) place[axis] -= action.count
      else if (place[axis] >= action.index) return true
    }
  }
  return false
}
