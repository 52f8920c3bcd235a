import {
  type Axis,
  type CellPosition,
  type CellRange,
  type CellRecord,
  cellAt,
  cellBlocksOf,
  cellsIn,
  parseRangeAddress,
  plainCellValue,
  rangesIntersect,
  type WorksheetState,
} from '../../session'
import { type GridGeometry, sizeOf } from '../../session/render'

export const isSameCell = (one: CellPosition, other: CellPosition) =>
  one.row === other.row && one.column === other.column

export const isInRange = ({ start, end }: CellRange, { row, column }: CellPosition) =>
  row >= start.row && row <= end.row && column >= start.column && column <= end.column

/** The smallest range around this one that cuts no merged area. */
export function expandForMerges({ merges }: Pick<WorksheetState, 'merges'>, range: CellRange): CellRange {
  let { start, end } = range
  const areas = merges.map(parseRangeAddress)
  for (let isGrowing = true; isGrowing;) {
    isGrowing = false
    for (const area of areas) {
      if (!rangesIntersect(area, { start, end })) continue
      const top = Math.min(start.row, area.start.row)
      const left = Math.min(start.column, area.start.column)
      const bottom = Math.max(end.row, area.end.row)
      const right = Math.max(end.column, area.end.column)
      isGrowing ||= top < start.row || left < start.column || bottom > end.row || right > end.column
      start = { row: top, column: left }
      end = { row: bottom, column: right }
    }
  }
  return { start, end }
}

/** The corner of the area that holds all cells; A1 when there is none. */
export function lastUsedCell({ cells }: WorksheetState): CellPosition {
  const blocks = cellBlocksOf(cells)
  let row = 0
  let column = 0
  if (blocks) {
    blocks.forEach((block, index) => {
      for (let offset = 0; block && offset < 256; offset++) {
        const last = block.columns(offset).at(-1)
        if (last === undefined) continue
        row = index * 256 + offset
        column = Math.max(column, last)
      }
    })
  } else {
    for (const cell of cellsIn(cells)) {
      row = Math.max(row, cell.row)
      column = Math.max(column, cell.column)
    }
  }
  return { row, column }
}

/** Cells that only have a look hold nothing. */
export const isFilled = (cell: CellRecord | undefined) => cell?.formula !== undefined || plainCellValue(cell) !== null

/** The last row in which something stands. */
export function lastFilledRow(sheet: WorksheetState): number {
  for (let top = lastUsedCell(sheet).row & ~255; top >= 0; top -= 256) {
    let found: number | undefined
    const rows = { start: { row: top, column: 0 }, end: { row: top + 255, column: Infinity } }
    for (const { row, cell } of cellsIn(sheet.cells, rows)) if (isFilled(cell)) found = row
    if (found !== undefined) return found
  }
  return 0
}

/** The corner of the area in which anything stands: rows that were emptied don't count, whatever look they keep. */
export function lastFilledCell(sheet: WorksheetState): CellPosition {
  const row = lastFilledRow(sheet)
  const isBlank = (column: number) => {
    const cells = cellsIn(sheet.cells, { start: { row: 0, column }, end: { row, column } })
    for (const { cell } of cells) if (isFilled(cell)) return false
    return true
  }
  let { column } = lastUsedCell(sheet)
  while (column > 0 && isBlank(column)) column--
  return { row, column }
}

/**
 * The rows of a filter with all that stands beside it. Columns that a list got after its filter belong to its rows, too;
 * tables keep to themselves.
 */
export function withColumnsBeside(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  const last = lastUsedCell(sheet).column
  const tables = sheet.tables.map(({ range }) => parseRangeAddress(range))
  const isData = (column: number) => {
    if (column < 0 || column > last) return false
    const across = { start: { ...start, column }, end: { ...end, column } }
    if (tables.some((table) => rangesIntersect(table, across))) return false
    for (let { row } = start; row <= end.row; row++) {
      const cell = cellAt(sheet.cells, row, column)
      if (cell && (cell.formula !== undefined || (plainCellValue(cell) ?? '') !== '')) return true
    }
    return false
  }
  let [from, to] = [start.column, end.column]
  while (isData(from - 1)) from--
  while (isData(to + 1)) to++
  return { start: { ...start, column: from }, end: { ...end, column: to } }
}

/** Where Ctrl and an arrow go: the end of the data, or the next data. */
export function findDataEdge(
  sheet: WorksheetState,
  { rows, columns }: Pick<GridGeometry, 'rows' | 'columns'>,
  start: CellPosition,
  rowStep: number,
  columnStep: number,
): CellPosition {
  const axis: Axis = rowStep ? 'row' : 'column'
  const layout = rowStep ? rows : columns
  const step = rowStep || columnStep
  const isOccupied = (index: number) =>
    isFilled(axis === 'row' ? cellAt(sheet.cells, index, start.column) : cellAt(sheet.cells, start.row, index))
  const nextShown = (index: number) => {
    let next = index + step
    while (next >= 0 && next < layout.count && sizeOf(layout, next) === 0) next += step
    return next >= 0 && next < layout.count ? next : undefined
  }
  let index = start[axis]
  let next = nextShown(index)
  const seeksData = !isOccupied(index) || next === undefined || !isOccupied(next)
  for (; next !== undefined; next = nextShown(next)) {
    if (isOccupied(next) === seeksData) return { ...start, [axis]: seeksData ? next : index }
    index = next
  }
  return { ...start, [axis]: index }
}
