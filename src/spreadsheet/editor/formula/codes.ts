import {
  cellAt,
  type CellInput,
  type CellPosition,
  type CellRecord,
  cellsIn,
  plainCellValue,
  type SheetCells,
} from '../../session'

/**
 * Codes are digits that stay as they are, such as "00412" and "10115" in a column of postcodes. What comes below them in
 * their list is a code as well, or it would be found by no lookup.
 */

const MOST_GAPS = 100

const isPlain = ({ style }: CellInput | CellRecord) => /^general$/i.test(style?.numberFormat ?? 'General')

/** Whether digits in the cell are a code. Looks past gaps and words, but not beyond the list. */
export function isAmongCodes(cells: SheetCells, { row, column }: CellPosition, cell: CellRecord = {}): boolean {
  if (!isPlain(cell)) return false
  for (let above = row; above >= Math.max(row - MOST_GAPS, 0); above--) {
    const other = cellAt(cells, above, column)
    const value = plainCellValue(other)
    if (other?.formula !== undefined || typeof value === 'number') return false
    if (typeof value === 'string' && /^\d+$/.test(value)) return other?.style?.numberFormat === '@'
    if (value !== null || above === row) continue
    const across = { start: { row: above, column: 0 }, end: { row: above, column: Infinity } }
    if ([...cellsIn(cells, across)].every((one) => plainCellValue(one.cell) === null)) return false
  }
  return false
}

/** Cells on their way into a sheet. Whole numbers among codes become such. */
export function withCodes(
  cells: SheetCells,
  { row, column: left }: CellPosition,
  given: readonly (readonly CellInput[])[],
): readonly (readonly CellInput[])[] {
  const columns = [...(given[0] ?? []).keys()]
  const codes = new Set(columns.filter((column) => isAmongCodes(cells, { row, column: left + column })))
  if (!codes.size) return given
  return given.map((cellsOfRow) => cellsOfRow.map((cell, column) => (codes.has(column) ? codeOf(cell) : cell)))
}

function codeOf(cell: CellInput): CellInput {
  const { value, formula } = cell
  if (formula || typeof value !== 'number' || !isPlain(cell) || !/^\d+$/.test(String(value))) return cell
  return { ...cell, value: String(value), style: { ...cell.style, numberFormat: '@' } }
}
