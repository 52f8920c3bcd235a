import { type Area, LAST_COLUMN, LAST_ROW, type SheetArea } from '../../store'
import type { RelativeArea, TablePart } from '../syntax/expression'
import type { PlacedTable } from './names'

/** A place that left the sheet comes back at its other end, as names with relative references do. */
const wrap = (at: number, last: number) => (at < 0 ? at + last + 1 : at > last ? at - last - 1 : at)

/** The cells that an area means for the cell at `row` and `column`. */
export function resolveArea(area: RelativeArea, row: number, column: number): Area {
  const top = area.isTopFixed ? area.top : wrap(area.top + row, LAST_ROW)
  const bottom = area.isBottomFixed ? area.bottom : wrap(area.bottom + row, LAST_ROW)
  const left = area.isLeftFixed ? area.left : wrap(area.left + column, LAST_COLUMN)
  const right = area.isRightFixed ? area.right : wrap(area.right + column, LAST_COLUMN)
  return {
    top: Math.min(top, bottom),
    left: Math.min(left, right),
    bottom: Math.max(top, bottom),
    right: Math.max(left, right),
  }
}

/** Whether an area lies beyond an end of the sheet for the cell at `row` and `column`. */
export function leavesSheet(area: RelativeArea, row: number, column: number): boolean {
  const isOut = (at: number, last: number) => at < 0 || at > last
  return (
    (!area.isTopFixed && isOut(area.top + row, LAST_ROW)) ||
    (!area.isBottomFixed && isOut(area.bottom + row, LAST_ROW)) ||
    (!area.isLeftFixed && isOut(area.left + column, LAST_COLUMN)) ||
    (!area.isRightFixed && isOut(area.right + column, LAST_COLUMN))
  )
}

/** Which column is meant, or -1. Blanks around a heading are nothing that people see and write. */
export function columnIndex(columns: readonly { readonly name: string }[], name: string): number {
  const find = (textOf: (text: string) => string) =>
    columns.findIndex((column) => textOf(column.name).toLowerCase() === textOf(name).toLowerCase())
  const exact = find((text) => text)
  return exact < 0 ? find((text) => text.trim()) : exact
}

/** The cells of a part of a table; `row` is that of the formula. Nothing when the table has no such part. */
export function resolveTablePart({ table, sheet }: PlacedTable, part: TablePart, row: number): SheetArea | undefined {
  const { area, headerRows, totalsRows, columns } = table
  const indexOf = (name: string | undefined, otherwise: number) =>
    name === undefined ? otherwise : columnIndex(columns, name)
  const first = indexOf(part.firstColumn, 0)
  const last =
    part.lastColumn === undefined && part.firstColumn !== undefined
      ? first
      : indexOf(part.lastColumn, columns.length - 1)
  if (first < 0 || last < 0) return undefined
  const dataTop = area.top + headerRows
  const dataBottom = area.bottom - totalsRows
  const spans = (part.rows.length > 0 ? part.rows : (['data'] as const)).map((rows): [number, number] => {
    switch (rows) {
      case 'all':
        return [area.top, area.bottom]
      case 'headers':
        return [area.top, dataTop - 1]
      case 'totals':
        return [dataBottom + 1, area.bottom]
      case 'thisRow':
        return row >= dataTop && row <= dataBottom ? [row, row] : [1, 0]
      case 'data':
        return [dataTop, dataBottom]
    }
  })
  const top = Math.min(...spans.map(([from]) => from))
  const bottom = Math.max(...spans.map(([, to]) => to))
  if (spans.some(([from, to]) => from > to)) return undefined
  return { sheet, top, left: area.left + Math.min(first, last), bottom, right: area.left + Math.max(first, last) }
}
