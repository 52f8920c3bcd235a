import { columnIndexToName, parseRangeAddress } from './address'
import type { CellValue } from './cell'
import type { CellStyle } from './cell-style'
import { cellAt, cellsIn } from './sheet-cells'
import { columnPixels, DEFAULT_COLUMN_PIXELS } from './sheet-sizes'
import type { WorksheetState } from './workbook-state'

const DEFAULT_FONT_SIZE = 12

/** Pixels that a line of text takes, estimated from its characters: nothing is measured. `size` in points. */
export function estimateTextWidth(text: string, size: number, family?: string, bold = false): number {
  let units = 0
  for (const character of text) units += characterUnits(character.codePointAt(0)!)
  return ((units * size * 4) / 300) * familyFactor(family) * (bold ? 1.04 : 1)
}

/** Hundredths of the font size. Whole numbers, so that sums are exact. */
function characterUnits(code: number): number {
  if (code === 9) return 200
  if (code < 0x80 ? code === 32 || (code > 9 && code < 14) : /\s/.test(String.fromCodePoint(code))) return 33
  if ((code >= 0x2e80 && code <= 0x9fff) || (code >= 0xac00 && code <= 0xd7af) || code >= 0x1f000) return 100
  if (code >= 65 && code <= 90) return 62
  if ((code >= 97 && code <= 122) || (code >= 48 && code <= 57)) return 55
  return 38
}

function familyFactor(family = ''): number {
  const name = family.toLowerCase()
  if (/courier|consolas|mono/.test(name)) return 1.12
  return /times|georgia|serif/.test(name) ? 0.96 : 1
}

/** Points that a cell needs for its text in a column of so many pixels. */
export function estimateCellTextHeight(text: string, style: CellStyle | undefined, width: number): number {
  const size = style?.font?.size ?? DEFAULT_FONT_SIZE
  const lineHeight = Math.max(16, ((size * 4) / 3) * 1.15)
  const usable = Math.max(1, width - 14)
  let lines = 0
  for (const line of text.split(/\r?\n/)) {
    lines +=
      style?.wrapText && line
        ? Math.max(1, Math.ceil(estimateTextWidth(line, size, style.font?.family, style.font?.bold) / usable))
        : 1
  }
  return Math.min(Math.max(((lines * lineHeight + 9) * 3) / 4, 15), 409)
}

/** Points that each row of a band needs. `displayText` gives a cell's text as it is shown. */
export function estimateAutoRowHeights(
  sheet: WorksheetState,
  first: number,
  count: number,
  displayText: (address: string) => string,
): Map<number, number> {
  const end = first + count
  const heights = new Map<number, number>()
  const raise = (row: number, height: number) => {
    if (row >= first && row < end) heights.set(row, Math.max(heights.get(row) ?? 15, height))
  }
  for (let row = first; row < end; row++) heights.set(row, 15)

  const widths = Array.from({ length: sheet.columnCount }, (_, column) => pixelWidth(sheet, column))
  const merges = sheet.merges
    .map(parseRangeAddress)
    .filter(({ start, end: last }) => start.row < end && last.row >= first)
  // Empty cells need one line, whatever their column.
  if (widths.some((width) => width > 0)) {
    const oneLine = estimateCellTextHeight('', undefined, DEFAULT_COLUMN_PIXELS)
    for (let row = first; row < end; row++) if (!isCovered(merges, row, widths)) raise(row, oneLine)
  }
  const band = { start: { row: first, column: 0 }, end: { row: end - 1, column: sheet.columnCount - 1 } }
  for (const { row, column, cell } of cellsIn(sheet.cells, band)) {
    const isMerged = merges.some(
      ({ start, end: last }) => row >= start.row && row <= last.row && column >= start.column && column <= last.column,
    )
    if (isMerged || !(widths[column]! > 0)) continue
    const text = displayText(columnIndexToName(column) + (row + 1))
    raise(row, estimateCellTextHeight(text, cell.style, widths[column]!))
  }
  for (const { start, end: last } of merges) {
    if (start.row < first) continue
    const width = widths.slice(start.column, last.column + 1).reduce((sum, next) => sum + next, 0)
    if (!(width > 0)) continue
    const text = displayText(columnIndexToName(start.column) + (start.row + 1))
    const height = estimateCellTextHeight(text, cellAt(sheet.cells, start.row, start.column)?.style, width)
    const rows = last.row - start.row + 1
    for (let row = start.row; row <= last.row; row++) raise(row, Math.max(15, height / rows))
  }
  return heights
}

/** Whether merged ranges cover all visible cells of a row. */
function isCovered(
  merges: readonly { readonly start: { row: number; column: number }; readonly end: { row: number; column: number } }[],
  row: number,
  widths: readonly number[],
): boolean {
  const across = merges.filter(({ start, end }) => row >= start.row && row <= end.row)
  if (across.length === 0) return false
  return widths.every(
    (width, column) => !(width > 0) || across.some(({ start, end }) => column >= start.column && column <= end.column),
  )
}

function pixelWidth(sheet: WorksheetState, column: number): number {
  if (sheet.hiddenColumns.includes(column)) return 0
  const characters = sheet.columnWidths[column] ?? sheet.defaultColumnWidth
  return characters === undefined ? DEFAULT_COLUMN_PIXELS : columnPixels(characters)
}

/** Characters that a column needs. `value` gives a cell's stored value. */
export function estimateAutoColumnWidth(
  sheet: WorksheetState,
  column: number,
  value: (address: string) => CellValue | undefined,
  defaultFamily?: string,
): number {
  const name = columnIndexToName(column)
  let width = 1
  const all = { start: { row: 0, column }, end: { row: sheet.rowCount - 1, column } }
  for (const { row, cell } of cellsIn(sheet.cells, all)) {
    const font = cell.style?.font
    for (const line of String(value(name + (row + 1)) ?? '').split(/\r?\n/)) {
      const pixels = estimateTextWidth(line, font?.size ?? DEFAULT_FONT_SIZE, font?.family ?? defaultFamily, font?.bold)
      width = Math.max(width, pixels / 7)
    }
  }
  return Math.min(255, width + 2)
}
