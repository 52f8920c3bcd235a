import {
  formatCellAddress,
  parseRangeAddress,
  type SpreadsheetAction,
  type WorkbookState,
  type WorksheetState,
  type XlsxKernelSession,
} from '../../../session'
import { charactersFor, neededWidth, seenCells } from '../../../session/render'
import { filterAreas } from '../../commands/data-commands'
import type { MakeActions, WorkbookBinding } from '../../workbook-binding'
import { lastUsedCell } from '../sheet-areas'
import type { DimensionInterval } from './dimension-ranges'

/** Pixels that a filter's button and a rule's icon take. */
const BESIDE_TEXT = 18

/** The columns of an interval that may hold something, as a question for the rows that need most room in each. */
function widestRowsOf(sheet: WorksheetState, { index, count }: DimensionInterval) {
  const columns = Math.min(count, lastUsedCell(sheet).column - index + 1)
  return columns > 0 ? { type: 'column.widestRows', sheet: sheet.id, index, count: columns } : undefined
}

/** Widths for columns from an index on, by the rows that need most room in each. */
function widthActions(
  { view }: XlsxKernelSession,
  workbook: WorkbookState,
  sheet: WorksheetState,
  index: number,
  rows: readonly (readonly number[])[],
): SpreadsheetAction[] {
  const { id } = sheet
  const headings = new Set(filterAreas(sheet).map(({ range }) => parseRangeAddress(range).start.row))
  const visualAt = (address: string) => view.getConditionalCellVisual(id, address)
  const seenAt = seenCells(workbook, sheet, [], visualAt)
  return rows.flatMap((found, offset): SpreadsheetAction[] => {
    if (!found.length) return []
    const column = index + offset
    const widths = found.map((row) => {
      const address = formatCellAddress({ row, column })
      const text = view.formatCellDisplay(id, address)
      const { richText, style } = seenAt(row, column) ?? {}
      const button = headings.has(row) ? BESIDE_TEXT : 0
      const icon = visualAt(address).icon ? BESIDE_TEXT : 0
      return neededWidth(text, style, richText, workbook) + button + icon
    })
    const size = charactersFor(Math.max(...widths))
    return [{ type: 'column.width.set', sheet: id, index: column, count: 1, size }]
  })
}

/** Widths in which the columns show all that they hold, as it is measured on the screen. */
export function fitColumnActions(
  { session, snapshot, sheet: active }: WorkbookBinding,
  intervals: readonly DimensionInterval[],
): MakeActions {
  const { id } = active.value
  return async (options) => {
    const { workbook } = snapshot.value
    const sheet = workbook.worksheets.find((one) => one.id === id)
    const actions: SpreadsheetAction[] = []
    for (const interval of sheet ? intervals : []) {
      const query = widestRowsOf(sheet!, interval)
      if (!query) continue
      const rows = await session.value!.queryInSteps<number[][]>(query, options)
      actions.push(...widthActions(session.value!, workbook, sheet!, interval.index, rows))
    }
    return actions
  }
}

/** The same for a sheet that may stand behind another one, at once. */
export function fittedColumns(session: XlsxKernelSession, name: string, interval: DimensionInterval) {
  const { workbook } = session.getSnapshot()
  const sheet = workbook.worksheets.find(({ id }) => id === session.view.getWorksheet(name)?.id)
  const query = sheet && widestRowsOf(sheet, interval)
  if (!sheet || !query) return []
  return widthActions(session, workbook, sheet, interval.index, session.view.query<number[][]>(query))
}
