import { type CellRange, columnIndexToName, parseRangeAddress } from './address'
import type { CellFont, CellStyle } from './cell-style'
import { cellAt, cellsIn } from './sheet-cells'
import { columnPixelsOf, DEFAULT_COLUMN_PIXELS } from './sheet-sizes'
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

/** Points that the rows of a band need, gathered cell by cell. */
export class RowHeightEstimate {
  private readonly heights: Float64Array
  private readonly end: number
  /** Pixels of each column. */
  readonly widths: readonly number[]
  private readonly merges: readonly CellRange[]
  private readonly mergedRows = new Map<number, CellRange[]>()

  constructor(
    sheet: WorksheetState,
    readonly first: number,
    count: number,
  ) {
    const end = first + count
    this.end = end
    this.heights = new Float64Array(count).fill(15)
    this.widths = Array.from({ length: sheet.columnCount }, (_, column) => pixelWidth(sheet, column))
    this.merges = sheet.merges
      .map(parseRangeAddress)
      .filter(({ start, end: last }) => start.row < end && last.row >= first)
    for (const merge of this.merges) {
      for (let row = Math.max(merge.start.row, first); row <= Math.min(merge.end.row, end - 1); row++) {
        const across = this.mergedRows.get(row)
        if (across) across.push(merge)
        else this.mergedRows.set(row, [merge])
      }
    }
    // Empty cells need one line, whatever their column.
    if (!this.widths.some((width) => width > 0)) return
    const oneLine = estimateCellTextHeight('', undefined, DEFAULT_COLUMN_PIXELS)
    for (let row = first; row < end; row++) {
      if (!isCovered(this.mergedRows.get(row) ?? [], this.widths)) this.raise(row, oneLine)
    }
  }

  private raise(row: number, height: number): void {
    if (row >= this.first && row < this.end && height > this.heights[row - this.first]!) {
      this.heights[row - this.first] = height
    }
  }

  /** Tells what a cell's text needs in a column of its width; merged cells come by `addMerges`. */
  add(row: number, column: number, heightAt: (width: number) => number): void {
    const width = this.widths[column]!
    if (!(width > 0)) return
    const isMerged = this.mergedRows.get(row)?.some(({ start, end }) => column >= start.column && column <= end.column)
    if (!isMerged) this.raise(row, heightAt(width))
  }

  /** The text of a merged range stands in its first cell and takes an equal part of each row. */
  addMerges(heightAt: (row: number, column: number, width: number) => number): void {
    for (const { start, end } of this.merges) {
      if (start.row < this.first) continue
      const width = this.widths.slice(start.column, end.column + 1).reduce((sum, next) => sum + next, 0)
      if (!(width > 0)) continue
      const height = heightAt(start.row, start.column, width) / (end.row - start.row + 1)
      for (let row = start.row; row <= end.row; row++) this.raise(row, Math.max(15, height))
    }
  }

  heightOf(row: number): number {
    return this.heights[row - this.first]!
  }
}

/** Points that each row of a band needs. `displayText` gives a cell's text as it is shown. */
export function estimateAutoRowHeights(
  sheet: WorksheetState,
  first: number,
  count: number,
  displayText: (address: string) => string,
): Map<number, number> {
  const estimate = new RowHeightEstimate(sheet, first, count)
  const textAt = (row: number, column: number) => displayText(columnIndexToName(column) + (row + 1))
  const band = { start: { row: first, column: 0 }, end: { row: first + count - 1, column: sheet.columnCount - 1 } }
  for (const { row, column, cell } of cellsIn(sheet.cells, band)) {
    estimate.add(row, column, (width) => estimateCellTextHeight(textAt(row, column), cell.style, width))
  }
  estimate.addMerges((row, column, width) =>
    estimateCellTextHeight(textAt(row, column), cellAt(sheet.cells, row, column)?.style, width),
  )
  return new Map(Array.from({ length: count }, (_, index) => [first + index, estimate.heightOf(first + index)]))
}

/** Whether the merged ranges across a row cover all its visible cells. */
function isCovered(across: readonly CellRange[], widths: readonly number[]): boolean {
  if (across.length === 0) return false
  return widths.every(
    (width, column) => !(width > 0) || across.some(({ start, end }) => column >= start.column && column <= end.column),
  )
}

function pixelWidth(sheet: WorksheetState, column: number): number {
  return sheet.hiddenColumns.includes(column) ? 0 : columnPixelsOf(sheet, column)
}

/** Characters that a column needs for so many pixels of text. */
export const columnWidthFor = (pixels: number): number => Math.min(255, Math.max(1, pixels / 7) + 2)

/** Pixels that the longest line of a text takes in a cell of this look. */
export function estimateCellTextWidth(text: string, font: CellFont | undefined, defaultFamily?: string): number {
  const measure = (line: string) =>
    estimateTextWidth(line, font?.size ?? DEFAULT_FONT_SIZE, font?.family ?? defaultFamily, font?.bold)
  return text.includes('\n') ? Math.max(...text.split(/\r?\n/).map(measure)) : measure(text)
}

/** Characters that a column needs; undefined for one without any text. `displayText` gives a cell's text as it is shown. */
export function estimateAutoColumnWidth(
  sheet: WorksheetState,
  column: number,
  displayText: (address: string) => string,
  defaultFamily?: string,
): number | undefined {
  const name = columnIndexToName(column)
  let pixels = 0
  const all = { start: { row: 0, column }, end: { row: sheet.rowCount - 1, column } }
  for (const { row, cell } of cellsIn(sheet.cells, all)) {
    const text = displayText(name + (row + 1))
    pixels = Math.max(pixels, estimateCellTextWidth(text, cell.style?.font, defaultFamily))
  }
  return pixels > 0 ? columnWidthFor(pixels) : undefined
}
