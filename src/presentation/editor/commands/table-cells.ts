/*
 * Answers questions about a rectangle of table cells: whether it can be merged or split, and
 * whether the borders that a target means are drawn. Nothing here changes the table. Ranges count
 * from zero and include their last row and column. The checks go through one helper that flattens
 * the range but keeps each cell's own row and column in the table.
 */
import type { PptxTable, PptxTableCell } from '../../model'
import type { CellRange } from '../cell-range'

export type BorderTarget =
  | 'bottom'
  | 'top'
  | 'left'
  | 'right'
  | 'none'
  | 'all'
  | 'outside'
  | 'inside'
  | 'inside-horizontal'
  | 'inside-vertical'

export const wholeTable = ({ rows, colWidths }: PptxTable): CellRange => ({
  startRow: 0,
  startColumn: 0,
  endRow: rows.length - 1,
  endColumn: colWidths.length - 1,
})

const isCovered = ({ merged, hMerge, vMerge }: PptxTableCell) => Boolean(merged || hMerge || vMerge)
const isMerged = ({ rowSpan = 1, colSpan = 1 }: PptxTableCell) => rowSpan > 1 || colSpan > 1

/**
 * The ends are included in the range but not in slice, hence the + 1. Indexes after slicing start
 * at 0, so the range's start is added back: with startRow 2, the first sliced row is row 2 of the
 * table.
 */
function cellsOf({ rows }: PptxTable, { startRow, startColumn, endRow, endColumn }: CellRange) {
  return rows
    .slice(startRow, endRow + 1)
    .flatMap(({ cells }, row) =>
      cells
        .slice(startColumn, endColumn + 1)
        .map((cell, column) => ({ cell, row: startRow + row, column: startColumn + column })),
    )
}

/** There are several cells, and no merged one reaches out of the range. */
export function canMergeCells(table: PptxTable, range: CellRange): boolean {
  const cells = cellsOf(table, range)
  const inner = cells.filter(({ cell }) => !isCovered(cell))
  // Spans have to fill the range exactly. In a 2 by 2 range with one cell spanning two columns, 2
  // + 1 + 1 equals the 4 cells. If a cell in a one-column range of two rows spans two columns, 2 +
  // 1 is more than 2, and merging is refused.
  const reach = inner.reduce((sum, { cell: { rowSpan = 1, colSpan = 1 } }) => sum + rowSpan * colSpan, 0)
  return inner.length > 1 && reach === cells.length
}

export const canSplitCells = (table: PptxTable, range: CellRange): boolean =>
  cellsOf(table, range).some(({ cell }) => isMerged(cell))

/** Whether all lines that the target means are drawn. */
export function hasBorders(table: PptxTable, target: BorderTarget, range: CellRange): boolean {
  if (target === 'none') return false
  const { startRow, startColumn, endRow, endColumn } = range
  const isDrawn = (cell: PptxTableCell | undefined, side: 'top' | 'bottom' | 'left' | 'right') => {
    const border = cell?.borders?.[side]
    return border !== undefined && border.color !== 'none' && border.width !== 0
  }
  const at = (row: number, column: number) => table.rows[row]?.cells[column]
  const isOuter = target === 'all' || target === 'outside'
  const isInner = target === 'all' || target === 'inside'
  // A line between two cells counts as drawn when either neighbour draws it. The last row and
  // column are left out of the inner lines, as their far side is the outer edge.
  const lines = cellsOf(table, range).flatMap(({ cell, row, column }) => [
    ...(row === startRow && (isOuter || target === 'top') ? [isDrawn(cell, 'top')] : []),
    ...(row === endRow && (isOuter || target === 'bottom') ? [isDrawn(cell, 'bottom')] : []),
    ...(column === startColumn && (isOuter || target === 'left') ? [isDrawn(cell, 'left')] : []),
    ...(column === endColumn && (isOuter || target === 'right') ? [isDrawn(cell, 'right')] : []),
    ...(row < endRow && (isInner || target === 'inside-horizontal')
      ? [isDrawn(cell, 'bottom') || isDrawn(at(row + 1, column), 'top')]
      : []),
    ...(column < endColumn && (isInner || target === 'inside-vertical')
      ? [isDrawn(cell, 'right') || isDrawn(at(row, column + 1), 'left')]
      : []),
  ])
  // A single cell has no inner lines, and every() alone would be true for an empty list.
  return lines.length > 0 && lines.every(Boolean)
}
