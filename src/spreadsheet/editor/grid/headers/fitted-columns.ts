import { cellAt, cellStyleAt, formatCellAddress, parseRangeAddress, type SpreadsheetAction } from '../../../session'
import { charactersFor, neededWidth } from '../../../session/render'
import { filterAreas } from '../../commands/data-commands'
import type { WorkbookBinding } from '../../workbook-binding'
import { lastUsedCell } from '../grid-selection'
import type { DimensionInterval } from './dimension-ranges'

/** Widths in which the columns show all that they hold, as it is measured on the screen. */
export function fitColumnActions(
  { session, snapshot, sheet: { value: sheet } }: WorkbookBinding,
  intervals: readonly DimensionInterval[],
): SpreadsheetAction[] {
  const { view } = session.value!
  const { workbook } = snapshot.value
  const last = lastUsedCell(sheet).column
  const headings = new Set(filterAreas(sheet).map(({ range }) => parseRangeAddress(range).start.row))
  return intervals.flatMap(({ index, count }) => {
    const columns = Math.min(count, last - index + 1)
    if (columns <= 0) return []
    const rows = view.query<number[][]>({ type: 'column.widestRows', sheet: sheet.id, index, count: columns })
    return rows.flatMap((found, offset): SpreadsheetAction[] => {
      const column = index + offset
      const widths = found.map((row) => {
        const text = view.formatCellDisplay(sheet.id, formatCellAddress({ row, column }))
        const { richText } = cellAt(sheet.cells, row, column) ?? {}
        const button = headings.has(row) ? 18 : 0
        return neededWidth(text, cellStyleAt(workbook, sheet, row, column), richText, workbook) + button
      })
      if (!widths.length) return []
      const size = charactersFor(Math.max(...widths))
      return [{ type: 'column.width.set', sheet: sheet.id, index: column, count: 1, size }]
    })
  })
}
