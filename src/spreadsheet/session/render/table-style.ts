import { type AxisLayout, sizeOf } from './axis-layout'
import {
  type CellRange,
  parseRangeAddress,
  type TableLook,
  tableLooks,
  type TableRecord,
  type WorkbookTheme,
} from '../model'

/** A table, or a pivot table. */
export interface PlacedTable {
  readonly range: CellRange
  /** What it gives to one of its cells. */
  lookAt(row: number, column: number): TableLook
}

export const placeTables = (
  tables: readonly TableRecord[],
  theme: WorkbookTheme,
  rows: AxisLayout,
): readonly PlacedTable[] =>
  tables.map((table) => {
    const range = parseRangeAddress(table.range)
    const lookAt = tableLooks({ ...table, range }, theme)
    const isStriped = stripes(rows, table.headerRow ? range.start.row + 1 : range.start.row)
    return { range, lookAt: (row, column) => lookAt(row, column, isStriped(row)) }
  })

/** Every other one of the shown rows from `first` on, so that a filter leaves the stripes even. */
function stripes(rows: AxisLayout, first: number): (row: number) => boolean {
  let [at, isOdd] = [first, false]
  return (row) => {
    while (at < row) isOdd = isOdd !== sizeOf(rows, at++) > 0
    while (at > row) isOdd = isOdd !== sizeOf(rows, --at) > 0
    return !isOdd
  }
}
