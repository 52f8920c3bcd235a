import { formatSpreadsheetValue } from '@/text/numbers'
import {
  cellAt,
  type CellRecord,
  type CellStyle,
  type ConditionalVisual,
  formatCellAddress,
  mergeCellStyle,
  parseRangeAddress,
  plainCellValue,
  type TableLook,
  withTableLook,
  type WorkbookState,
  type WorksheetState,
} from '../model'
import { layoutRows } from './grid-geometry'
import { placePivotTables } from './pivot-style'
import { placeTables } from './table-style'

/**
 * Beside cells with fonts of their own the others say theirs too, the workbook's: elsewhere plain text is larger or
 * smaller.
 */
export function withPlainFonts(
  rows: readonly (readonly (CellRecord | undefined)[])[],
  { cellStyles }: WorkbookState,
): readonly (readonly (CellRecord | undefined)[])[] {
  const { family, size } = cellStyles.find(({ builtinId }) => builtinId === 0)?.style.font ?? {}
  if (size === undefined || !rows.some((row) => row.some((cell) => cell?.style?.font?.size !== undefined))) return rows
  const plain = { size, ...(family !== undefined && { family }) }
  // Cells that share a style go on sharing it: whoever writes many of them does so once for each.
  const styles = new Map<CellStyle | undefined, CellStyle>()
  const withFont = (own: CellStyle | undefined): CellStyle => {
    const style = styles.get(own) ?? { ...own, font: { ...plain, ...own?.font } }
    styles.set(own, style)
    return style
  }
  return rows.map((row) => row.map((cell) => ({ ...cell, style: withFont(cell?.style) })))
}

/**
 * Gives cells the looks that one sees, for those who know neither tables nor rules: what both add becomes the cell's own.
 * `hidden` are the rows that a filter hides.
 */
export function seenCells(
  workbook: WorkbookState,
  sheet: WorksheetState,
  hidden: readonly number[],
  conditionalVisual: (address: string) => ConditionalVisual,
): (row: number, column: number) => CellRecord | undefined {
  const rules = sheet.conditionalFormatting.flatMap(({ ranges }) => ranges.map(parseRangeAddress))
  const tables = [
    ...placeTables(sheet.tables, workbook.theme, layoutRows(sheet, hidden, new Map())),
    ...placePivotTables(sheet, workbook.theme),
  ]
  const plainColor = workbook.cellStyles.find(({ builtinId }) => builtinId === 0)?.style.font?.color
  // Cells that look the same share one style, as in the workbook.
  const styles = new Map<CellStyle | undefined, Map<string, CellStyle>>()
  const styleInTable = (own: CellStyle | undefined, look: TableLook): CellStyle => {
    const known = styles.get(own) ?? new Map<string, CellStyle>()
    styles.set(own, known)
    const key = JSON.stringify(look)
    const style = known.get(key) ?? withTableLook(own, look, plainColor)
    known.set(key, style)
    return style
  }
  return (row, column) => {
    const isIn = ({ start, end }: (typeof rules)[number]) =>
      row >= start.row && row <= end.row && column >= start.column && column <= end.column
    const record = cellAt(sheet.cells, row, column)
    const own = record ? record.style : (sheet.rowStyles?.[row] ?? sheet.columnStyles?.[column])
    const rule = rules.some(isIn) ? conditionalVisual(formatCellAddress({ row, column })).style : undefined
    const look = tables.find(({ range }) => isIn(range))?.lookAt(row, column)
    const ruled = mergeCellStyle(own, rule)
    const { numberFormat } = ruled ?? {}
    // Colours stand in brackets; most formats name none.
    const { color } =
      record && numberFormat?.includes('[')
        ? formatSpreadsheetValue(plainCellValue(record), numberFormat, workbook.locale)
        : {}
    if (!rule && !look && !color) return record
    const style = look ? styleInTable(ruled, look) : ruled
    return { ...record, style: color ? { ...style, font: { ...style?.font, color } } : style! }
  }
}
