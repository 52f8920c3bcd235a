import type { AutoFilter, CellValue, FilterCriteria } from '@/spreadsheet/session/model'
import { dateFromSerial } from '@/text/numbers'
import { type Area, CellError, formatScalar, PAGE_ROWS, type Sheet, type Workbook } from '../../store'
import type { FileCriteria, FileFilter } from './auto-filter'
import { parseArea } from '../references'

/**
 * A file's filter as the application holds it: shown texts and groups of dates become the stored values that look like
 * them. The rows that it hides are marked as the filter's.
 */
export function adoptFilter(
  workbook: Workbook,
  sheet: Sheet,
  filter: FileFilter,
  hasHeader = true,
  /** Rows that stay hidden without it: first and last of each run. */
  hidden: readonly (readonly [first: number, last: number])[] = [],
): AutoFilter {
  const area = parseArea(filter.range)
  const body = area && { ...area, top: area.top + (hasHeader ? 1 : 0) }
  const columns: Record<string, FilterCriteria> = {}
  const hiddenRows = body && filter.columns.size ? markFilteredRows(workbook, sheet, body, hidden) : []
  for (const [offset, column] of filter.columns) {
    const { foreign } = column.criteria
    if (foreign) columns[offset] = { foreign: { ...foreign, hiddenRows } }
    else columns[offset] = body ? adoptCriteria(workbook, sheet, body, offset, column) : column.criteria
  }
  return { range: filter.range, columns, ...(hasHeader ? {} : { hasHeader }) }
}

function adoptCriteria(
  workbook: Workbook,
  sheet: Sheet,
  body: Area,
  offset: number,
  file: FileCriteria,
): FilterCriteria {
  const { criteria, shown, dateGroups } = file
  if (!shown) return criteria
  const texts = new Set(Array.from(shown, (text) => text.toLowerCase()))
  const found = new Set<CellValue>()
  const met = new Set<string>()
  const column = body.left + offset
  const last = Math.min(body.bottom, sheet.cells.blocks.length * PAGE_ROWS - 1)
  for (let row = body.top; row <= last; row++) {
    const value = sheet.cells.value(row, column)
    if (value === null || value === '') continue
    const plain = value instanceof CellError ? value.text : value
    if (found.has(plain)) continue
    const text = formatScalar(workbook, value, sheet.cells.style(row, column)).trim().toLowerCase()
    const isShown =
      texts.has(text) ||
      (dateGroups?.some((group) => typeof value === 'number' && isInGroup(workbook, value, group)) ?? false)
    if (!isShown) continue
    found.add(plain)
    met.add(text)
  }
  // What no cell shows any more may come back.
  for (const text of shown) if (!met.has(text.toLowerCase())) found.add(text)
  return { ...criteria, values: [...found] }
}

const GROUP_PARTS = ['year', 'month', 'day', 'hour', 'minute', 'second'] as const

/** Whether a date lies in a year, month, day and so on, down to the part that the group names last. */
function isInGroup(workbook: Workbook, serial: number, group: Readonly<Record<string, string>>): boolean {
  const date = dateFromSerial(serial, workbook.content.locale.dateSystem)
  if (!date) return false
  const seconds = Math.round((serial - Math.floor(serial)) * 86400)
  const parts = [
    date.year,
    date.month,
    date.day,
    Math.floor(seconds / 3600),
    Math.floor(seconds / 60) % 60,
    seconds % 60,
  ]
  const depth = GROUP_PARTS.indexOf((group.dateTimeGrouping ?? 'day') as 'day')
  return GROUP_PARTS.every((part, index) => index > depth || Number(group[part]) === parts[index])
}

/** Files write the rows that a filter hides as hidden ones. Gives these rows. */
function markFilteredRows(
  workbook: Workbook,
  sheet: Sheet,
  body: Area,
  hidden: readonly (readonly [first: number, last: number])[],
): number[] {
  const { rowFormats } = workbook
  const rows: number[] = []
  const last = Math.min(body.bottom, sheet.cells.blocks.length * PAGE_ROWS - 1)
  for (let row = body.top; row <= last; row++) {
    const format = rowFormats.get(sheet.cells.rowFormat(row))
    // The filter of a table beside this one may hide it too.
    if (!format.hidden && !format.filtered) continue
    rows.push(row)
    if (!format.hidden) continue
    const { hidden: _, ...rest } = format
    const staysHidden = hidden.some(([first, end]) => row >= first && row <= end)
    sheet.cells.setRowFormat(row, rowFormats.add({ ...(staysHidden ? format : rest), filtered: true }))
  }
  return rows
}
