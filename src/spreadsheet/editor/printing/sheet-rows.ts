import { parseRangeAddress } from '../../session'
import { CellPresentation, type RowView, sparklinesOf } from '../../session/render'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'
import type { Span } from './print-pages'

/** Columns behind the last printed one into which its texts may run. */
const MOST_TRAILING = 12

export type SheetRows = (span: Span) => readonly RowView[]

/** The rows of the active sheet with all cells up to a column, and those above whose merged cells reach into them. */
export function createSheetRows(workbook: WorkbookBinding, view: GridView, lastColumn: number): SheetRows {
  const { sheet, snapshot, session } = workbook
  const { rows, columns } = view.geometry.value
  const current = sheet.value
  const presentation = new CellPresentation({
    workbook: snapshot.value.workbook,
    sheet: current,
    rows,
    columns,
    visibleColumns: Array.from(
      { length: Math.min(columns.count, lastColumn + 1 + MOST_TRAILING) },
      (_, index) => index,
    ),
    showFormulas: view.showFormulas.value,
    sparklines: sparklinesOf(snapshot.value.workbook, current),
    conditionalVisual: (address) => session.value!.view.getConditionalCellVisual(current.id, address),
  })
  const merges = current.merges.map(parseRangeAddress)
  return ({ start, end }) => {
    const reaching = merges.filter((merge) => merge.start.row < start && merge.end.row >= start)
    const above = [...new Set(reaching.map((merge) => merge.start.row))]
    const own = Array.from({ length: end - start + 1 }, (_, index) => start + index)
    return [...above, ...own].map((row) => presentation.row(row, current)).filter(({ height }) => height > 0)
  }
}
