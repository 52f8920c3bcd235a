import {
  type CellPosition,
  type CellValue,
  parseRangeAddress,
  type PivotTableData,
  type PivotTableRecord,
  type SpreadsheetAction,
  type WorkbookModel,
} from '../../session'

type Direction = 'ascending' | 'descending'

/** The items of a field, whose items stand at a depth of the rows, by their values in one column. */
function itemsByColumn({ rows, values }: PivotTableData, depth: number, column: number, direction: Direction) {
  const sums = new Map<CellValue, number>()
  for (const [row, { key }] of rows.entries()) {
    if (key.length === depth) sums.set(key.at(-1)!, (sums.get(key.at(-1)!) ?? 0) + (values[row]![column] ?? 0))
  }
  const sign = direction === 'ascending' ? 1 : -1
  return [...sums].toSorted(([, one], [, other]) => sign * (one - other)).map(([item]) => item)
}

/**
 * Sorts the items in whose row a cell of a pivot table stands: by their labels, or by the values of its column. Nothing
 * for a table without rows of items.
 */
export function pivotSorting(
  view: Pick<WorkbookModel, 'getPivotTableData'>,
  { id, rowFields, valueFields, fields = [] }: PivotTableRecord,
  cell: CellPosition,
  direction: Direction,
): SpreadsheetAction | undefined {
  const data = view.getPivotTableData(id)
  const { rows, columns, outputRange = 'A1' } = data
  // Items end where the table ends, so cells are counted from there.
  const { start, end } = parseRangeAddress(outputRange)
  const labelColumns = end.column - start.column + 1 - columns.length
  const value = cell.column - start.column - labelColumns
  const depth = rows[rows.length - 1 - (end.row - cell.row)]?.key.length ?? 0
  const index = value < 0 && labelColumns > 1 ? labelColumns + value : Math.max(0, depth - 1)
  const field = rowFields[index]
  if (!field) return undefined
  const { sourceColumn } = field
  const { sortBy: _, items: __, ...own } = fields.find((one) => one.sourceColumn === sourceColumn) ?? { sourceColumn }
  const sorted = columns[value]?.key.length
    ? { ...own, sort: 'manual' as const, items: itemsByColumn(data, index + 1, value, direction) }
    : { ...own, sort: direction, ...(value < 0 ? {} : { sortBy: value % valueFields.length }) }
  const others = fields.filter((one) => one.sourceColumn !== sourceColumn)
  return { type: 'pivot.update', pivotTable: id, patch: { fields: [...others, sorted] } }
}
