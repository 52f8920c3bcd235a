import {
  type DateSystem,
  formatCellValue,
  splitNumberFormatSections,
  tokenizeNumberFormatSection,
} from '@/text/numbers'
import {
  type CellInput,
  type CellRecord,
  type CellStyle,
  type CellValue,
  type DateInputOptions,
  isSpreadsheetErrorValue,
  type NumberInputOptions,
  recognizeDateTimeInput,
  recognizeNumberInput,
} from '../../session'

import { typeIntoRuns } from '../panels/rich-text-runs'

export interface ParsedCellInput {
  readonly formula?: string
  readonly value?: CellValue
  /** The format that the text asks for, such as a percentage. */
  readonly numberFormat?: string
  /** It was typed after an apostrophe and stays text. */
  readonly quotePrefix?: true
}

export interface CellInputOptions extends Partial<NumberInputOptions>, DateInputOptions {
  /** The cell's number format; "@" keeps everything text. */
  readonly numberFormat?: string
}

/** What a typed text means. */
export function parseCellInput(text: string, options: CellInputOptions = {}): ParsedCellInput {
  if (text.startsWith("'")) return { value: text.slice(1), quotePrefix: true }
  if (options.numberFormat?.trim() === '@') return { value: text }
  if (text.startsWith('=') && text.length > 1) return { formula: text }
  const trimmed = text.trim()
  if (!trimmed) return { value: text === '' ? null : text }
  if (/^(true|false)$/i.test(trimmed)) return { value: trimmed.toLowerCase() === 'true' }
  if (isSpreadsheetErrorValue(trimmed.toUpperCase())) return { value: trimmed.toUpperCase() }
  const { decimalSeparator = '.', groupSeparator = ',' } = options
  return (
    recognizeNumberInput(trimmed, { decimalSeparator, groupSeparator }) ??
    recognizeDateTimeInput(trimmed, options) ?? { value: text }
  )
}

/** The cell after its text was corrected. Its look stays, also that of parts of the text; a format of the text is taken where the cell has none. */
export function cellFromText(cell: CellRecord, text: string, options: CellInputOptions): CellInput {
  const {
    formula,
    value = null,
    numberFormat,
    quotePrefix,
  } = parseCellInput(text, {
    ...options,
    ...(cell.style?.numberFormat ? { numberFormat: cell.style.numberFormat } : {}),
  })
  const hasFormat = cell.style?.numberFormat && cell.style.numberFormat.toLowerCase() !== 'general'
  const style: CellStyle = {
    ...(numberFormat && !hasFormat ? { numberFormat } : {}),
    ...(quotePrefix ? { quotePrefix } : cell.style?.quotePrefix ? { quotePrefix: false } : {}),
  }
  const runs =
    typeof value === 'string' && value && cell.richText?.length ? typeIntoRuns(cell.richText, value) : undefined
  return {
    ...(formula === undefined ? { value } : { formula }),
    ...(runs && formula === undefined ? { richText: runs } : {}),
    ...(Object.keys(style).length ? { style } : {}),
  }
}

/** The text that gives a cell's content again when it is typed. */
export function editableText(cell: CellRecord, dateSystem: DateSystem = 1900): string {
  if (cell.formula !== undefined) return cell.formula
  const value = cell.richText?.length ? cell.richText.map(({ text }) => text).join('') : (cell.value ?? '')
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  if (typeof value === 'number') return typedNumber(value, cell.style?.numberFormat, dateSystem)
  return (cell.style?.quotePrefix ? "'" : '') + value
}

/** Dates and percentages as people type them, in full precision. */
function typedNumber(value: number, format: string | undefined, dateSystem: DateSystem): string {
  if (!format || /^general$/i.test(format)) return String(value)
  const section = tokenizeNumberFormatSection(splitNumberFormatSections(format)[0] ?? '')
  if (section.isDate && value >= 0) {
    const hasTime = value % 1 !== 0
    const parts = [value >= 1 && 'm/d/yyyy', hasTime && 'h:mm:ss'].filter(Boolean)
    return formatCellValue(value, parts.join(' ') || 'h:mm:ss', { dateSystem })
  }
  const isPercentage = section.tokens.some(({ kind }) => kind === 'percent')
  return isPercentage ? `${Number((value * 100).toPrecision(15))}%` : String(value)
}
