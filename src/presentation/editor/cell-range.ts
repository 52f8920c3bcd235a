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
      if (above + rowSpan > row && before + colSpan > column && rowSpan * colSpan > 1) {
        return { startRow: above, startColumn: before, endRow: above + rowSpan - 1, endColumn: before + colSpan - 1 }
      }
    }
  }
  return { startRow: row, startColumn: column, endRow: row, endColumn: column }
}

/** Whether a range is a single cell, merged or not. */
export function isOneCell(table: PptxTable, { startRow, startColumn, endRow, endColumn }: CellRange): boolean {
  const area = areaAt(table, startRow, startColumn)
  return area.endRow === endRow && area.endColumn === endColumn
}
