import { type CellPosition, cellAt, formatCellAddress, parseRangeAddress, type WorksheetState } from '../../../session'
import { isInRange } from '../grid-selection'

type Remark = readonly [text: string, values?: Record<string, string>]

/** What one sees of a cell beside its value, as texts of the grid. */
export function cellRemarks(sheet: WorksheetState, position: CellPosition): readonly Remark[] {
  const cell = cellAt(sheet.cells, position.row, position.column)
  const address = formatCellAddress(position)
  const merge = sheet.merges.find((range) => isInRange(parseRangeAddress(range), position))
  const { autoFilter, protection } = sheet
  const filtered = autoFilter && parseRangeAddress(autoFilter.range).start
  const remarks: readonly (Remark | false | undefined)[] = [
    cell?.formula !== undefined && ['cellFormula'],
    sheet.threadedComments.some((comment) => comment.address === address) && ['cellHasComments'],
    cell?.note !== undefined && ['cellHasNote'],
    merge !== undefined && ['cellMerged', { address: merge.split(':')[1]! }],
    protection?.enabled && cell?.style?.protection?.locked !== false && ['cellLocked'],
    filtered?.row === position.row && autoFilter?.columns[position.column - filtered.column] && ['cellFiltered'],
  ]
  return remarks.filter((remark) => remark !== false && remark !== undefined)
}
