import type { CellRange } from '../../session'
import { WHOLE_SHEET } from '../workbook-binding'

/** Rows that stand together, between others that a filter hides. */
export interface PastedStretch {
  readonly first: number
  readonly last: number
  /** Which of the copied rows, counted from 0, comes first here. They begin anew where they are fewer than these rows. */
  readonly from: number
}

export interface PasteTarget {
  /** From the first to the last cell that is written. */
  readonly range: CellRange
  /** Where a filter hides rows in between, which stay as they are. */
  readonly stretches?: readonly PastedStretch[]
}

/**
 * Where so many copied rows and columns go: a selection that holds them a whole number of times is filled, and one row or
 * column of cells stands for as many as were copied. `hidden` are the rows that a filter hides, which ascend and don't count.
 */
export function pasteTarget(
  rows: number,
  columns: number,
  { start, end }: CellRange,
  hidden: readonly number[] = [],
): PasteTarget {
  const skipped = hidden.filter((row) => row >= start.row)
  const height = end.row - start.row + 1 - skipped.filter((row) => row <= end.row).length
  const width = end.column - start.column + 1
  const [down, across] = [height <= 1 ? rows : height, width === 1 ? columns : width]
  const isFilled = down % rows === 0 && across % columns === 0
  const stretches = stretchesFrom(start.row, isFilled ? down : rows, rows, skipped)
  const [first, last] = [stretches[0]?.first ?? start.row, stretches.at(-1)?.last ?? start.row]
  // Cells that go over the sheet's edge are refused by the kernel.
  const lastColumn = Math.min(start.column + (isFilled ? across : columns), WHOLE_SHEET.columnCount) - 1
  const range = { start: { ...start, row: first }, end: { row: last, column: lastColumn } }
  return skipped.some((row) => row > first && row < last) ? { range, stretches } : { range }
}

function stretchesFrom(start: number, count: number, copied: number, hidden: readonly number[]): PastedStretch[] {
  const stretches: PastedStretch[] = []
  let [row, taken] = [start, 0]
  for (const next of [...hidden, WHOLE_SHEET.rowCount]) {
    while (row < next && taken < count) {
      const from = taken % copied
      const room = Math.min(next - row, count - taken)
      const size = from === 0 && room > copied ? room - (room % copied) : Math.min(room, copied - from)
      stretches.push({ first: row, last: row + size - 1, from })
      row += size
      taken += size
    }
    if (taken === count) break
    row = next + 1
  }
  return stretches
}
