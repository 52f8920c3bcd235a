import { formatCellValue } from '@/text/numbers'
import type { Sheet } from './sheet'
import { CellError, type Scalar } from './value'
import type { Workbook } from './workbook'

/** A cell's text as it is shown, under its number format and the workbook's locale. */
export function displayText(workbook: Workbook, sheet: Sheet, row: number, column: number): string {
  return formatScalar(workbook, sheet.cells.value(row, column), sheet.cells.style(row, column))
}

/** `style` as grids give it: the format's index plus one, or 0. */
export function formatScalar(workbook: Workbook, value: Scalar, style: number): string {
  if (value instanceof CellError) return value.text
  const code = workbook.styles.get(style ? style - 1 : 0).numberFormat
  return formatCellValue(value, code, workbook.content.locale)
}
