import { formatCellValue, isDateFormat, isMoneyFormat, type LocaleSettings } from '@/text/numbers'
import {
  cellAt,
  type CellRecord,
  type CellValue,
  formatCellAddress,
  formatRangeAddress,
  parseRangeAddress,
  type PivotColumn,
  plainCellValue,
  type SheetCells,
} from './model'

/** A whole layout for a new pivot table over a range: `pivot.create` takes its fields. */
export interface PivotSuggestion {
  /** With the row of headers, without a row of totals. */
  readonly sourceRange: string
  readonly destinationAddress: string
  readonly rowFields: readonly PivotColumn[]
  readonly columnFields: readonly PivotColumn[]
  readonly valueFields: readonly { readonly sourceColumn: PivotColumn; readonly aggregation: 'sum' | 'count' }[]
  /** Headers of the same fields. */
  readonly rowLabels: readonly string[]
  readonly columnLabels: readonly string[]
  readonly valueLabels: readonly string[]
  /** Rows below the headers. */
  readonly recordCount: number
  readonly range: ReturnType<typeof parseRangeAddress>
  /** Whether the headers stood above the given range. */
  readonly expandedHeaderRow: boolean
  readonly excludedTotalRow: boolean
}

interface ColumnProfile {
  readonly field: PivotColumn
  readonly label: string
  readonly nonBlankCount: number
  readonly numericCount: number
  readonly uniqueCount: number
  /** Whether its first number is shown as a date. */
  readonly isDate: boolean
  /** Whether its values name single things or groups, as numbers of orders, postcodes and years do. */
  readonly isCode: boolean
  /** Whether its first number is the result of a formula, as quantity times price, and no quotient such as a share. */
  readonly isCalculated: boolean
}

/** A column with more different texts would make too many columns. */
const MOST_COLUMNS = 12

const isBlank = (value: CellValue) => value === null || (typeof value === 'string' && !value.trim())
const filledOf = (row: readonly CellValue[]) => row.filter((value) => !isBlank(value))
const share = (count: number) => 0.6 * count

/** Whole numbers of one length that are seldom round, or that count the rows. */
function areCodes(numbers: readonly number[]): boolean {
  if (numbers.length < 2 || !numbers.every(Number.isInteger)) return false
  if (numbers.every((number, index) => index === 0 || number === numbers[index - 1]! + 1)) return true
  const digits = String(numbers[0]).length
  const round = numbers.filter((number) => number % 10 === 0).length
  return digits >= 4 && numbers.every((number) => String(number).length === digits) && round <= numbers.length / 3
}

/** What names a column of a pivot table's source: months and years as they are seen. */
export function headingOf(cell: CellRecord | undefined, locale?: Partial<LocaleSettings>): string {
  const value = plainCellValue(cell)
  return (typeof value === 'string' ? value : formatCellValue(value, cell?.style?.numberFormat, locale)).trim()
}

/** Proposes a pivot table from what stands in the cells. Nothing is changed. */
export function suggestPivotTable(
  cells: SheetCells,
  rangeAddress: string,
  locale?: Partial<LocaleSettings>,
): PivotSuggestion {
  const given = parseRangeAddress(rangeAddress)
  const { start, end } = given
  const valueAt = (row: number, column: number) => plainCellValue(cellAt(cells, row, column))
  const rowAt = (row: number) =>
    Array.from({ length: end.column - start.column + 1 }, (_, index) => valueAt(row, start.column + index))

  const first = rowAt(start.row)
  const second = end.row > start.row ? rowAt(start.row + 1) : []
  const above = start.row > 0 ? rowAt(start.row - 1) : []
  // A title above headings names few of the columns.
  const isTitle = filledOf(above).length < share(filledOf(first).length)
  const expandedHeaderRow = !isHeader(first, second) && isHeader(above, first) && !isTitle
  const top = expandedHeaderRow ? start.row - 1 : start.row
  const isTotal = (value: CellValue) => typeof value === 'string' && /^\s*(grand\s+)?total\s*$/i.test(value)
  const excludedTotalRow = end.row > top + 1 && rowAt(end.row).some(isTotal)
  const bottom = excludedTotalRow ? end.row - 1 : end.row

  const headers = Array.from({ length: end.column - start.column + 1 }, (_, index) =>
    headingOf(cellAt(cells, top, start.column + index), locale),
  )
  const labels = headers.map((header, index) => header || `Column ${index + 1}`)
  const columns = labels.map((label, index): ColumnProfile => {
    const values = Array.from({ length: bottom - top }, (_, offset) => valueAt(top + 1 + offset, start.column + index))
    const filled = values.filter((value) => !isBlank(value))
    const numbers = filled.filter((value) => typeof value === 'number')
    const firstNumber = values.findIndex((value) => typeof value === 'number')
    const { style, formula } = cellAt(cells, top + 1 + firstNumber, start.column + index) ?? {}
    const uniqueCount = new Set(filled).size
    // A month or decade beside the date has few values, each often.
    const isGroup = formula !== undefined && uniqueCount <= MOST_COLUMNS && 2 * uniqueCount < filled.length
    const isRepeated = labels.some((other, place) => place !== index && other.toLowerCase() === label.toLowerCase())
    return {
      field: !headers[index] || isRepeated || /[:,]/.test(label) ? index : label,
      label,
      nonBlankCount: filled.length,
      numericCount: numbers.length,
      uniqueCount,
      isDate: isDateFormat(style?.numberFormat),
      isCalculated: formula !== undefined && !formula.includes('/'),
      isCode: numbers.length
        ? !isMoneyFormat(style?.numberFormat) && (isGroup || areCodes(numbers))
        : filled.every((value) => /^\d+$/.test(String(value))) ||
          (uniqueCount > 0.9 * filled.length && filled.every((value) => /\d/.test(String(value)))),
    }
  })

  const used = columns.filter(({ nonBlankCount }) => nonBlankCount > 0)
  const numeric = used.filter(({ numericCount, nonBlankCount }) => numericCount >= share(nonBlankCount))
  // Dates are neither added up nor names.
  const numbers = numeric.filter(({ isDate }) => !isDate)
  const sizes = numbers.filter(({ isCode }) => !isCode)
  const results = sizes.filter(({ isCalculated }) => isCalculated)
  // Prices of single pieces aren't added up where their product stands beside them.
  const amounts = [results, sizes, numbers].find((list) => list.length) ?? []
  const texts = used.filter((one) => !numeric.includes(one))
  const row = texts.find(({ isCode }) => !isCode) ?? texts[0]
  const column = texts.findLast(
    (one) => one !== row && one.uniqueCount < one.nonBlankCount && one.uniqueCount <= MOST_COLUMNS,
  )
  const counted = columns.findLast((one) => one !== row && one !== column)
  const values = amounts.length ? amounts.slice(0, 2) : counted ? [counted] : []
  const range = { start: { ...start, row: top }, end: { ...end, row: bottom } }
  const [rows, across] = [row ? [row] : [], column ? [column] : []]
  const fieldsOf = (list: readonly ColumnProfile[]) => list.map(({ field }) => field)
  const labelsOf = (list: readonly ColumnProfile[]) => list.map((one) => one.label)
  return {
    sourceRange: formatRangeAddress(range),
    destinationAddress: formatCellAddress({ row: top, column: end.column + 2 }),
    rowFields: fieldsOf(rows),
    columnFields: fieldsOf(across),
    valueFields: values.map(({ field }) => ({ sourceColumn: field, aggregation: amounts.length ? 'sum' : 'count' })),
    rowLabels: labelsOf(rows),
    columnLabels: labelsOf(across),
    valueLabels: labelsOf(values),
    recordCount: Math.max(0, bottom - top),
    range,
    expandedHeaderRow,
    excludedTotalRow,
  }
}

/** Whether a row looks like the headers of the one below it. */
function isHeader(row: readonly CellValue[], below: readonly CellValue[]): boolean {
  const filled = filledOf(row)
  const texts = filled.filter((value) => typeof value === 'string').length
  const names = new Set(filled.map((value) => String(value).trim().toLowerCase()))
  if (!filled.length || texts < share(filled.length) || names.size < filled.length) return false
  return below.some((value) => typeof value === 'number') || filled.length >= Math.ceil(share(row.length))
}
