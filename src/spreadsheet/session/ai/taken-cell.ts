import { type CellRange, parseRangeAddress, type SpreadsheetAction, type WorksheetState } from '../model'

export interface CellOfSheet {
  readonly sheet: string
  readonly row: number
  readonly column: number
}

/** The cells that an action writes. */
function writtenBy(action: SpreadsheetAction): CellRange | undefined {
  if (action.type === 'cell.set' || action.type === 'cell.richText.set') return parseRangeAddress(action.address)
  if (action.type !== 'range.setCells') return undefined
  const { start, end } = parseRangeAddress(action.range)
  const width = Math.max(...action.cells.map((row) => row.length))
  return {
    start,
    end: {
      row: Math.max(end.row, start.row + action.cells.length - 1),
      column: Math.max(end.column, start.column + width - 1),
    },
  }
}

/**
 * Whether actions delete a cell, which those before them may have moved, write into it, make it part of a table's totals, or
 * put others where somebody comes to next who goes on behind it or below. They may name its sheet in several ways.
 */
export function takesCell(
  actions: readonly SpreadsheetAction[],
  cell: CellOfSheet,
  sheetNamed: (name: string) => Pick<WorksheetState, 'id' | 'tables'> | undefined,
): boolean {
  const place = { row: cell.row, column: cell.column }
  const isWithin = ({ start, end }: CellRange) =>
    (['row', 'column'] as const).every((axis) => place[axis] >= start[axis] && place[axis] <= end[axis])
  const isBelow = (range: string) => {
    const { start, end } = parseRangeAddress(range)
    return place.row === end.row + 1 && place.column >= start.column && place.column <= end.column
  }
  for (const action of actions) {
    if (action.type === 'table.update' && action.patch.totalsRow && !action.patch.range) {
      const isNamed = ({ id, name }: { id: string; name: string }) => id === action.table || name === action.table
      const table = sheetNamed(cell.sheet)?.tables.find(isNamed)
      if (table && !table.totalsRow && isBelow(table.range)) return true
    }
    if (!('sheet' in action) || !action.sheet || sheetNamed(action.sheet)?.id !== cell.sheet) continue
    if (action.type === 'sheet.delete') return true
    if (action.type === 'table.create' && action.options?.totalsRow && isBelow(action.range)) return true
    const taken = action.type === 'range.deleteCells' ? parseRangeAddress(action.range) : writtenBy(action)
    if (taken && isWithin(taken)) return true
    const axis = action.type.startsWith('row.') ? 'row' : 'column'
    if (action.type === 'row.insert' || action.type === 'column.insert') {
      if (place[axis] === action.index - 1) return true
      if (place[axis] >= action.index) place[axis] += action.count
    } else if (action.type === 'row.delete' || action.type === 'column.delete') {
      if (place[axis] >= action.index + action.count) place[axis] -= action.count
      else if (place[axis] >= action.index) return true
    }
  }
  return false
}
