import { formatCellAddress, parseRangeAddress, type SpreadsheetAction } from '../../../session'
import { charactersFor, neededWidth, seenCells } from '../../../session/render'
import { filterAreas } from '../../commands/data-commands'
import type { MakeActions, WorkbookBinding } from '../../workbook-binding'
import { lastUsedCell } from '../sheet-areas'
import type { DimensionInterval } from './dimension-ranges'

/** Pixels that a filter's button and a rule's icon take. */
const BESIDE_TEXT = 18

/** Widths in which the columns show all that they hold, as it is measured on the screen. */
export function fitColumnActions(
  { session, snapshot, sheet: active }: WorkbookBinding,
  intervals: readonly DimensionInterval[],
): MakeActions {
  const { id } = active.value
  return async (options) => {
    const { view } = session.value!
    const { workbook } = snapshot.value
    const sheet = workbook.worksheets.find((one) => one.id === id)
    if (!sheet) return []
    const last = lastUsedCell(sheet).column
    const headings = new Set(filterAreas(sheet).map(({ range }) => parseRangeAddress(range).start.row))
    const visualAt = (address: string) => view.getConditionalCellVisual(id, address)
    const seenAt = seenCells(workbook, sheet, [], visualAt)
    const actions: SpreadsheetAction[] = []
    for (const { index, count } of intervals) {
      const columns = Math.min(count, last - index + 1)
      if (columns <= 0) continue
      const query = { type: 'column.widestRows', sheet: id, index, count: columns }
      const rows = await session.value!.queryInSteps<number[][]>(query, options)
      for (const [offset, found] of rows.entries()) {
        if (!found.length) continue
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
        actions.push({ type: 'column.width.set', sheet: id, index: column, count: 1, size })
      }
    }
    return actions
  }
}
