import {
  type CellPosition,
  parseRangeAddress,
  type PivotTableRecord,
  type SpreadsheetAction,
  type WorkbookModel,
} from '../../session'

/**
 * Sorts the items in whose row a cell of a pivot table stands: by their labels, or by the values of its column. Nothing
 * for a table without rows of items.
 */
export function pivotSorting(
  view: Pick<WorkbookModel, 'getPivotTableData'>,
  { id, rowFields, valueFields, fields = [] }: PivotTableRecord,
  cell: CellPosition,
  direction: 'ascending' | 'descending',
): SpreadsheetAction | undefined {
  const { rows, columns, outputRange = 'A1' } = view.getPivotTableData(id)
  // Items end where the table ends, so cells are counted from there.
  const { start, end } = parseRangeAddress(outputRange)
  const labelColumns = end.column - start.column + 1 - columns.length
  const value = cell.column - start.column - labelColumns
  const depth = rows[rows.length - 1 - (end.row - cell.row)]?.key.length ?? 0
  const field = rowFields[value < 0 && labelColumns > 1 ? labelColumns + value : Math.max(0, depth - 1)]
  if (!field) return undefined
  const { sourceColumn } = field
  const { sortBy: _, ...own } = fields.find((one) => one.sourceColumn === sourceColumn) ?? { sourceColumn }
  const sorted = { ...own, sort: direction, ...(value < 0 ? {} : { sortBy: value % valueFields.length }) }
  const others = fields.filter((one) => one.sourceColumn !== sourceColumn)
  return { type: 'pivot.update', pivotTable: id, patch: { fields: [...others, sorted] } }
}
