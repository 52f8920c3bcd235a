import { hidesPenceOf, isMoneyFormat, type LocaleSettings, numberKind, regionOf, withUsualDigits } from '@/text/numbers'
import {
  type CellInput,
  type CellRecord,
  type CellStyle,
  type CellValue,
  foreignRegion,
  hundredth,
  isPercentage,
  isSpreadsheetErrorValue,
  MOST_DIGITS,
  numberWriter,
  recognizeDateTimeInput,
  recognizeNumberInput,
  typeIntoRuns,
} from '../../session'

import { neutralFormula, regionalFormula } from './regional-formula'

export interface ParsedCellInput {
  readonly formula?: string
  readonly value?: CellValue
  /** The format that the text asks for, such as a percentage. */
  readonly numberFormat?: string
  /** It was typed after an apostrophe and stays text. */
  readonly quotePrefix?: true
}

export interface CellInputOptions {
  /** Of the workbook: it says how people write numbers, dates and formulas. */
  readonly locale?: Partial<LocaleSettings>
  /** Gives the year where none was typed; now by default. */
  readonly today?: Date
  /** The cell's number format; "@" keeps everything text. */
  readonly numberFormat?: string
  /** Others of its column are digits that begin with a zero: then all digits stay as they are. */
  readonly isAmongCodes?: boolean
}

const LIKE_CODES = /^\s*(?:[\d０-９٠-٩۰-۹]+|\d+e\d+)\s*$/i

/** Whole numbers, such as those of cards and accounts, that would lose their last digits as values. */
const losesDigits = (text: string) =>
  /^\s*[1-9]\d*\s*$/.test(text) && text.trim().replace(/0+$/, '').length > MOST_DIGITS

/** What a typed text means. */
export function parseCellInput(text: string, options: CellInputOptions = {}): ParsedCellInput {
  if (text.startsWith("'")) return { value: text.slice(1), quotePrefix: true }
  if (options.numberFormat?.trim() === '@') return { value: text }
  if ((options.isAmongCodes && LIKE_CODES.test(text)) || losesDigits(text))
    return { value: text.trim(), numberFormat: '@' }
  if (text.startsWith('=') && text.length > 1) return { formula: neutralFormula(text, options.locale) }
  const trimmed = text.trim()
  if (!trimmed) return { value: text === '' ? null : text }
  if (/^(true|false)$/i.test(trimmed)) return { value: trimmed.toLowerCase() === 'true' }
  if (isSpreadsheetErrorValue(trimmed.toUpperCase())) return { value: trimmed.toUpperCase() }
  const { locale = {}, today = new Date() } = options
  const region = regionOf(locale.locale)
  const plain = withUsualDigits(trimmed, region.decimalSeparator, region.groupSeparator)
  return (
    recognizeNumberInput(plain, region) ??
    recognizeDateTimeInput(plain, { today, region, dateSystem: locale.dateSystem ?? 1900 }) ?? { value: text }
  )
}

/**
 * Reads the texts of pasted cells as if they had been typed, by somebody of the region in which they were written. A column
 * with digits that begin with a zero holds codes, which stay as they are.
 */
export function pastedInputReader(
  rows: readonly (readonly unknown[])[],
  options: CellInputOptions,
): (text: string, column: number) => ParsedCellInput {
  const codes = new Set(
    rows.flatMap((row) =>
      row.flatMap((text, column) => (/^\s*[0０٠۰][\d０-９٠-٩۰-۹]+\s*$/.test(String(text)) ? [column] : [])),
    ),
  )
  const { locale = {} } = options
  const own = locale.locale ?? 'en-US'
  const foreign = foreignRegion(
    rows.map((row) => row.map(String)),
    own,
  )
  /** What means something else, or nothing, to people of the own region. */
  const readForeign = (text: string): ParsedCellInput | undefined => {
    if (!foreign) return undefined
    const { region, isDateOpen } = foreign
    const dates = { region, dateSystem: locale.dateSystem ?? 1900 }
    return (
      recognizeNumberInput(text.trim(), region) ?? (isDateOpen ? undefined : recognizeDateTimeInput(text.trim(), dates))
    )
  }
  return (text, column) =>
    (codes.has(column) || losesDigits(text) ? undefined : readForeign(text)) ??
    parseCellInput(text, { ...options, isAmongCodes: codes.has(column) })
}

/** What a format shows: a percentage is neither a date nor money, while any plain number may be an amount. */
const kindOf = (format: string | undefined) => (isMoneyFormat(format) ? 'money' : numberKind(format))

/**
 * Whether a cell can't show what was typed as it was meant: a percentage as a date or as money, a time as a day, £9.50 as
 * whole pounds.
 */
function isForeign(typed: string | undefined, format: string): boolean {
  const kinds = [kindOf(typed), kindOf(format)]
  if (typed === undefined) return false
  if (kinds[0] === kinds[1]) return hidesPenceOf(format, typed)
  return kinds.some((one) => one === 'date' || one === 'time') || (kinds.includes('share') && kinds.includes('money'))
}

/**
 * The cell after its text was corrected. Its look stays, also that of parts of the text; a format of the text is taken where
 * the cell has none, or one for something else.
 */
export function cellFromText(cell: CellRecord, text: string, options: CellInputOptions): CellInput {
  const {
    formula,
    value: typed = null,
    numberFormat,
    quotePrefix,
  } = parseCellInput(text, {
    ...options,
    ...(cell.style?.numberFormat ? { numberFormat: cell.style.numberFormat } : {}),
  })
  const own = cell.style?.numberFormat ?? 'General'
  const hasFormat = !/^general$/i.test(own) && !isForeign(numberFormat, own)
  // Among percentages, 70 means 70 %.
  const isShare = typeof typed === 'number' && !text.includes('%') && hasFormat && isPercentage(own)
  const value = isShare ? hundredth(typed) : typed
  const style: CellStyle = {
    ...(numberFormat && !hasFormat ? { numberFormat } : {}),
    ...(quotePrefix ? { quotePrefix } : cell.style?.quotePrefix ? { quotePrefix: false } : {}),
  }
  const runs =
    typeof value === 'string' && value && cell.richText?.length ? typeIntoRuns(cell.richText, value, true) : undefined
  return {
    ...(formula === undefined ? { value } : { formula }),
    ...(runs && formula === undefined ? { richText: runs } : {}),
    ...(Object.keys(style).length ? { style } : {}),
  }
}

/** The text that gives a cell's content again when it is typed. */
export function editableText(cell: CellRecord, locale: Partial<LocaleSettings> = {}): string {
  if (cell.formula !== undefined) return regionalFormula(cell.formula, locale)
  const value = cell.richText?.length ? cell.richText.map(({ text }) => text).join('') : (cell.value ?? '')
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  if (typeof value === 'number') return numberWriter(cell.style?.numberFormat, locale)(value)
  return (cell.style?.quotePrefix ? "'" : '') + value
}
