/*
 * Expands a table with spanning cells into a full rectangle in which each place points to the cell
 * covering it. Size limits are checked first, then the cells are laid down one by one, and the
 * finished grid is tested for empty places.
 */
import { rowGridWidth, type TableBlock, type TableCell, tableCellGrid } from '@/word/model'
import { refusal } from '../errors'
import { defaultTableLimits } from './dataset'

export const MOST_HEADER_ROWS = 8

/** A place of a table's grid with the cell that covers it. */
export interface GridPlace {
  readonly cell: TableCell
  /** Its upper left place. */
  readonly anchor: boolean
}

/** The whole grid, row by row. Tables with gaps or overlapping cells are refused. */
export function buildTableGrid(table: TableBlock): GridPlace[][] {
  const { maxRows, maxColumns, maxCells } = defaultTableLimits
  const { length } = table.rows
  if (length > maxRows + MOST_HEADER_ROWS) throw refusal('LimitExceeded', 'Table row budget exceeded.')
  // Takes the widest of row widths and cell ends, so a shorter row shows up as a gap. The 1 keeps
  // the width positive for a table without rows.
  const width = Math.max(
    1,
    ...table.rows.map(rowGridWidth),
    ...tableCellGrid(table).map(({ columnEnd }) => columnEnd + 1),
  )
  if (width > maxColumns || length * width > maxCells + 2048) {
    throw refusal('LimitExceeded', 'Table grid budget exceeded.')
  }
  const grid: (GridPlace | undefined)[][] = table.rows.map(() => Array.from({ length: width }, () => undefined))
  for (const { cell, rowIndex, rowEndIndex, columnStart, columnEnd } of tableCellGrid(table)) {
    for (let row = rowIndex; row <= rowEndIndex; row++) {
      for (let column = columnStart; column <= columnEnd; column++) {
        const places = grid[row]
        // A missing row means that a cell spans past the last row; a filled place means that two
        // cells overlap.
        if (!places || places[column]) {
          throw refusal('UnsafeReplacement', 'Invalid/overlapping table grid.', { row, column })
        }
        // A 2 by 2 cell fills four places with the same `cell`, and only the first is its anchor.
        places[column] = { cell, anchor: row === rowIndex && column === columnStart }
      }
    }
  }
  const isWhole = (row: readonly (GridPlace | undefined)[]): row is GridPlace[] =>
    row.every((place) => place !== undefined)
  if (grid.every(isWhole)) return grid
  throw refusal('UnsafeReplacement', 'Table grid has gaps; repair it before binding.')
}
