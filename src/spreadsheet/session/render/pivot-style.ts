/*
 * Decides how the rows of a sheet's pivot tables look. Each pivot table with an output range
 * becomes a placed table whose `lookAt` answers for one row at a time: header, grand total, outer
 * item or plain. The looks come from the style's name and the theme's accent colours, while outer
 * items are found by reading the sheet's cells.
 */
import {
  accentOf,
  cellAt,
  lighter,
  parseRangeAddress,
  type PivotTableRecord,
  plainCellValue,
  type TableLook,
  type WorkbookTheme,
  type WorksheetState,
} from '../model'
import type { PlacedTable } from './table-style'

/** Header, totals and outer items by the kind and colour of a built-in style; the plain rows have no look of their own. */
function paletteOf(name: string | undefined, theme: WorkbookTheme): Record<'header' | 'total' | 'outer', TableLook> {
  const match = /^PivotStyle(Light|Medium|Dark)(\d+)$/i.exec(name ?? '')
  // A missing name goes on as light style 16, which has a filled header; a name of another form
  // gets no looks.
  if (name !== undefined && !match) return { header: {}, total: {}, outer: {} }
  const kind = match?.[1]!.toLowerCase() ?? 'light'
  const number = Number(match?.[2] ?? 16)
  const accent = accentOf(number, theme)
  const line = { style: 'thin', color: accent }
  const outer = { bold: true }
  if (kind !== 'light') {
    const header = { fill: accent, color: theme.colors.light1, bold: true }
    return { header, total: { bold: true, top: { style: 'double', color: accent } }, outer }
  }
  const fill = number > 14 ? { fill: lighter(accent, 0.8) } : {}
  return { header: { ...fill, bold: true, bottom: line }, total: { ...fill, bold: true, top: line }, outer }
}

export const placePivotTables = (sheet: WorksheetState, theme: WorkbookTheme): readonly PlacedTable[] =>
  sheet.pivotTables.flatMap((pivot) => (pivot.outputRange ? [place(pivot, pivot.outputRange, sheet, theme)] : []))

function place(pivot: PivotTableRecord, output: string, sheet: WorksheetState, theme: WorkbookTheme): PlacedTable {
  const range = parseRangeAddress(output)
  const { start, end } = range
  const { header, total, outer } = paletteOf(pivot.style, theme)
  const { rowFields, columnFields, valueFields } = pivot
  // One column field with two value fields takes 1 + 1 + 1 = 3 rows, the last of them for the
  // names of the values.
  const headerRows = 1 + columnFields.length + (columnFields.length && valueFields.length > 1 ? 1 : 0)
  const hasTotal = pivot.showRowGrandTotals && rowFields.length > 0
  /** Items that have others below them; these are indented. */
  const isOuter = (row: number) => {
    if (rowFields.length < 2 || pivot.layout !== 'compact') return false
    const label = cellAt(sheet.cells, row, start.column)
    // In the compact layout inner items share the first column and differ by their indent, so a
    // filled label without one is an outer item.
    return plainCellValue(label) !== null && !label?.style?.indent
  }
  return {
    range,
    lookAt: (row) => {
      if (row < start.row + headerRows) return header
      if (hasTotal && row === end.row) return total
      return isOuter(row) ? outer : {}
    },
  }
}
