import {
  cellAt,
  columnIndexToName,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  type WorksheetState,
} from '../../../session'
import { moveFormulaText } from '../../formula/move-references'
import { type SheetExtent, WHOLE_SHEET } from '../../workbook-binding'
import { readRange } from './data-range'

/**
 * Ranges of rules as people write them: whole columns as "J:J", whole rows as "2:5". `shown` is how far the sheet is
 * shown, where ranges that end with it mean whole ones.
 */
export function rangesText(ranges: readonly string[], shown: SheetExtent = WHOLE_SHEET): string {
  const text = (address: string) => {
    const { start, end } = parseRangeAddress(address)
    if (start.column === 0 && end.column >= shown.columnCount - 1) {
      const isAll = start.row === 0 && end.row >= shown.rowCount - 1
      return `${start.row + 1}:${isAll ? WHOLE_SHEET.rowCount : end.row + 1}`
    }
    if (start.row > 0 || end.row < shown.rowCount - 1) return address
    return `${columnIndexToName(start.column)}:${columnIndexToName(end.column)}`
  }
  return ranges.map(text).join(', ')
}

/** The ranges of a list such as "A1:B3, D:D"; nothing while one of them is none. */
export function readRanges(text: string): readonly string[] | undefined {
  const ranges = text
    .split(/[,;\s]+/)
    .filter(Boolean)
    .map(readRange)
  return ranges.length && !ranges.includes(undefined) ? ranges.map((range) => formatRangeAddress(range!)) : undefined
}

/**
 * What a rule's formula, written for the first cell of some ranges, says of the first one of others. Entries and numbers
 * stay as they are.
 */
export function formulaFor(text: string, from: readonly string[], to: readonly string[]): string {
  if (!text.startsWith('=') || !from.length || !to.length) return text
  const [before, after] = [parseRangeAddress(from[0]!).start, parseRangeAddress(to[0]!).start]
  return moveFormulaText(text, after.row - before.row, after.column - before.column)
}

/**
 * The selected ranges for a new rule. Whole columns of a table mean its rows, which take the rule along as they grow:
 * its totals would outweigh all bars and scales, and the empty cells below it count as 0.
 */
export function rowsOfTables(selected: readonly string[], { tables, rowCount }: WorksheetState): readonly string[] {
  return selected.map((address) => {
    const { start, end } = parseRangeAddress(address)
    if (start.row > 0 || end.row < rowCount - 1) return address
    const [table, ...others] = tables
      .map((one) => ({ ...one, ...parseRangeAddress(one.range) }))
      .filter((one) => one.start.column <= end.column && one.end.column >= start.column)
    if (!table || others.length || start.column < table.start.column || end.column > table.end.column) return address
    return formatRangeAddress({
      start: { column: start.column, row: table.start.row + Number(table.headerRow) },
      end: { column: end.column, row: table.end.row - Number(table.totalsRow) },
    })
  })
}

/** The selected ranges, where a whole column also means the rows that it gets later. */
export const wholeRanges = (selected: readonly string[], shown: SheetExtent): readonly string[] =>
  readRanges(rangesText(selected, shown)) ?? selected

/** Headings stand within so many rows. */
const HEADING_ROWS = 20

/**
 * A range without the headings over its numbers: text counts as more than every number, so a rule for large ones would
 * mark them, too.
 */
export function belowHeadings({ cells }: WorksheetState, range: string): string {
  const { start, end } = parseRangeAddress(range)
  let first = start.row
  for (let row = start.row; row <= Math.min(end.row, start.row + HEADING_ROWS); row++) {
    const values = []
    for (let { column } = start; column <= Math.min(end.column, start.column + HEADING_ROWS); column++)
      values.push(plainCellValue(cellAt(cells, row, column)))
    if (values.some((value) => typeof value === 'number'))
      return formatRangeAddress({ start: { ...start, row: first }, end })
    if (values.some((value) => typeof value === 'string' && value !== '')) first = row + 1
  }
  return range
}
