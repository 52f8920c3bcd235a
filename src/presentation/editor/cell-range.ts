/*
 * Relates ranges of table cells to merged cells, whose spans are stored only at their top left
 * cell. Both widening a range and testing for a single cell rest on the lookup of the area around
 * one place.
 */
import type { PptxTable } from '../model'

export interface CellRange {
  readonly startRow: number
  readonly startColumn: number
  readonly endRow: number
  readonly endColumn: number
}

/** The merged cell that covers a place, or the single cell there. */
export function areaAt({ rows }: PptxTable, row: number, column: number): CellRange {
  for (let above = row; above >= 0; above--) {
    for (let before = column; before >= 0; before--) {
      const { rowSpan = 1, colSpan = 1 } = rows[above]?.cells[before] ?? {}
      // Searching up and to the left finds the cell whose spans reach this place: for column 2, a
      // cell at column 1 with colSpan 2 fits, as 1 + 2 > 2. Single cells never match here.
      if (above + rowSpan > row && before + colSpan > column && rowSpan * colSpan > 1) {
        return { startRow: above, startColumn: before, endRow: above + rowSpan - 1, endColumn: before + colSpan - 1 }
      }
    }
  }
  return { startRow: row, startColumn: column, endRow: row, endColumn: column }
}

/** The range with all of the merged cells that it reaches into. */
export function withWholeCells(table: PptxTable, range: CellRange): CellRange {
  let whole = range
  for (let row = range.startRow; row <= range.endRow; row++) {
    for (let column = range.startColumn; column <= range.endColumn; column++) {
      const area = areaAt(table, row, column)
      whole = {
        startRow: Math.min(whole.startRow, area.startRow),
        startColumn: Math.min(whole.startColumn, area.startColumn),
        endRow: Math.max(whole.endRow, area.endRow),
        endColumn: Math.max(whole.endColumn, area.endColumn),
      }
    }
  }
  const isSame = (Object.keys(whole) as (keyof CellRange)[]).every((side) => whole[side] === range[side])
  // Newly included cells may belong to further merges, so this repeats until nothing grows. An
  // unchanged range comes back as the same object.
  return isSame ? range : withWholeCells(table, whole)
}

/** Whether a range is a single cell, merged or not. */
export function isOneCell(table: PptxTable, { startRow, startColumn, endRow, endColumn }: CellRange): boolean {
  const area = areaAt(table, startRow, startColumn)
  return area.endRow === endRow && area.endColumn === endColumn
}
