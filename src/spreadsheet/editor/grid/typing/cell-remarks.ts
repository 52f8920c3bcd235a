/*
 * Collects what the grid can say about one cell besides its value, as text keys with their values,
 * in a fixed order.
 */
import type { TextIn } from '@/ui/base'
import {
  type CellPosition,
  cellAt,
  cellStyleAt,
  filtersOf,
  formatCellAddress,
  isLockedAt,
  parseRangeAddress,
  type WorkbookState,
  type WorksheetState,
} from '../../../session'
import { isInRange } from '../sheet-areas'

type Remark = readonly [text: TextIn<'xlsx.grid'>, values?: Record<string, string>]

/** What one sees of a cell beside its value, as texts of the grid. */
export function cellRemarks(workbook: WorkbookState, sheet: WorksheetState, position: CellPosition): readonly Remark[] {
  const cell = cellAt(sheet.cells, position.row, position.column)
  const address = formatCellAddress(position)
  // Matches from any cell of the merged range; the remark names its last cell, D4 for B2:D4.
  const merge = sheet.merges.find((range) => isInRange(parseRangeAddress(range), position))
  // Takes the style from the position, so a cell without a record can be locked too.
  const isLocked = isLockedAt(sheet, cellStyleAt(workbook, sheet, position.row, position.column), position)
  // Holds only in the first row of a filter's range, and for columns with a criterion: in B3:D9,
  // C3 looks up `columns[1]`.
  const isFilteredHere = filtersOf(sheet).some(({ range, columns }) => {
    const { start } = parseRangeAddress(range)
    return start.row === position.row && columns[position.column - start.column] !== undefined
  })
  const remarks: readonly (Remark | false | undefined)[] = [
    cell?.formula !== undefined && ['cellFormula'],
    sheet.threadedComments.some((comment) => comment.address === address) && ['cellHasComments'],
    cell?.note !== undefined && ['cellHasNote'],
    merge !== undefined && ['cellMerged', { address: merge.split(':')[1]! }],
    sheet.protection?.enabled && isLocked && ['cellLocked'],
    isFilteredHere && ['cellFiltered'],
  ]
  return remarks.filter((remark) => remark !== false && remark !== undefined)
}
