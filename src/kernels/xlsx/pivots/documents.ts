/*
 * Reads a workbook and checks its pivot tables by rebuilding each supported one from its source
 * and comparing the result with what the sheet already stores. For each table the filled area is
 * compared first, then its cells, then the filter lines above it. The first difference throws an
 * error that names the table, so later tables stay unchecked.
 */
import type { DocumentKind } from '../../../../tools/documents/kind'
import { formatCellValue } from '@/text/numbers'
import { areaName, cellName, parseArea } from '../package/references'
import { readWorkbook } from '../package/read/workbook-reader'
import { CellError, displayText, type Scalar, type Workbook } from '../store'
import { buildPivot, builtSource } from './built-pivot'
import type { PivotCell } from './pivot-layout'

const shownText = (workbook: Workbook, { value, numberFormat }: PivotCell) =>
  value instanceof CellError ? value.text : formatCellValue(value, numberFormat, workbook.content.locale)

/**
 * Null and empty text count as equal, and numbers may differ by rounding: 0.1 + 0.2 passes for
 * 0.3. The tolerance scales with the first number, so a 0 there matches nothing but 0.
 */
const same = (one: Scalar, other: Scalar) =>
  one === other ||
  (one ?? '') === (other ?? '') ||
  (typeof one === 'number' && typeof other === 'number' && Math.abs(one - other) <= Math.abs(one) * 1e-12)

export const documents: DocumentKind<Workbook> = {
  extensions: ['xlsx', 'xlsm'],
  open: (bytes) => readWorkbook(bytes).workbook,
  checks: {
    'pivot tables give their stored cells'(workbook) {
      for (const sheet of workbook.content.sheets) {
        for (const table of sheet.settings.pivotTables) {
          const area = parseArea(table.outputRange!)!
          if (table.unsupported) continue
          const { cells, pages } = buildPivot(workbook, table, builtSource(workbook, table)).layout
          // A layout without cells still counts as one row and one column, the smallest area that
          // a range can name.
          const size = areaName({
            ...area,
            bottom: area.top + Math.max(cells.length, 1) - 1,
            right: area.left + Math.max(cells[0]?.length ?? 1, 1) - 1,
          })
          if (size !== table.outputRange) throw new Error(`${table.name} fills ${size} instead of ${table.outputRange}`)
          const shown = (value: Scalar) => (value instanceof CellError ? value.text : JSON.stringify(value))
          cells.forEach((line, y) =>
            line.forEach(({ value }, x) => {
              const [row, column] = [area.top + y, area.left + x]
              const stored = sheet.cells.value(row, column)
              if (same(stored, value)) return
              throw new Error(`${table.name} ${cellName(row, column)}: ${shown(value)} instead of ${shown(stored)}`)
            }),
          )
          pages.forEach(([caption, choice], index) => {
            // Filters end one blank row above the table: with area.top 5 and two filters they
            // stand in rows 2 and 3.
            const row = area.top - 1 - pages.length + index
            const stored = [
              displayText(workbook, sheet, row, area.left),
              displayText(workbook, sheet, row, area.left + 1),
            ]
            if (stored[0] !== caption || stored[1] !== shownText(workbook, choice)) {
              throw new Error(
                `${table.name} filters by ${caption}: ${String(choice.value)} instead of ${stored.join(': ')}`,
              )
            }
          })
        }
      }
    },
  },
}
