import { createWorksheetState, type CellRecord, type CellValue, type WorkbookState } from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'
import { dateSerialFromIso } from './iso-date'
import { LAST_COLUMN, LAST_ROW } from '../store'
import { cellName } from './references'

export interface DelimitedOptions {
  /** A character, or "auto". */
  readonly delimiter?: string
  /** Whether numbers, booleans and ISO dates become values. */
  readonly inferTypes?: boolean
  readonly allowFormulas?: boolean
  readonly sheetName?: string
}

/** The record of a workbook whose first sheet holds the text's records. */
export function readDelimited(state: WorkbookState, text: string, options: DelimitedOptions = {}): WorkbookState {
  const { inferTypes = true, allowFormulas = false, sheetName } = options
  const content = text.startsWith('\ufeff') ? text.slice(1) : text
  const delimiter = !options.delimiter || options.delimiter === 'auto' ? detectDelimiter(content) : options.delimiter
  const cells: Record<string, CellRecord> = {}
  let row = 0
  for (const record of readRecords(content, delimiter)) {
    if (row > LAST_ROW || record.length > LAST_COLUMN + 1) {
      throw new KernelFailure('LimitExceeded', 'The text has more rows or columns than a sheet holds.')
    }
    record.forEach((field, column) => {
      const cell = readField(field, inferTypes, allowFormulas)
      if (cell) cells[cellName(row, column)] = cell
    })
    row++
  }
  const [first = createWorksheetState(), ...others] = state.worksheets
  return { ...state, worksheets: [{ ...first, ...(sheetName ? { name: sheetName } : {}), cells }, ...others] }
}

function readField(field: string, inferTypes: boolean, allowFormulas: boolean): CellRecord | undefined {
  if (field === '') return undefined
  if (allowFormulas && field.startsWith('=') && field.length > 1) return { formula: field }
  if (!inferTypes) return { value: field }
  if (/^\d{4}-\d{2}-\d{2}$/.test(field) && !Number.isNaN(Date.parse(field))) {
    return { value: dateSerialFromIso(field, 1900), style: { numberFormat: 'yyyy-mm-dd' } }
  }
  return { value: inferValue(field) }
}

/** Only what reads back the same becomes a value: no leading zeros, no more than 15 digits. */
function inferValue(field: string): CellValue {
  if (/^(?:true|false)$/i.test(field)) return field.toLowerCase() === 'true'
  if (!/^-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?$/.test(field)) return field
  const number = Number(field)
  return field.replace(/[eE].*$/, '').replace(/\D/g, '').length <= 15 && Number.isFinite(number) ? number : field
}

/** The character that splits the first records most evenly. */
function detectDelimiter(text: string): string {
  let best = ','
  let bestScore = 0
  for (const delimiter of [',', ';', '\t', '|']) {
    const counts: number[] = []
    for (const record of readRecords(text, delimiter)) {
      if (counts.push(record.length) === 20) break
    }
    const usual = counts[0] ?? 1
    const even = counts.filter((count) => count === usual).length / counts.length
    const score = usual > 1 ? even * 100 + Math.min(usual, 50) / 50 : 0
    if (score > bestScore) [best, bestScore] = [delimiter, score]
  }
  return best
}

/** Records of fields; quoted ones may hold delimiters, line ends and doubled quotes. */
export function* readRecords(text: string, delimiter: string): Generator<string[], void> {
  const { length } = text
  let record: string[] = []
  let at = 0
  while (at < length) {
    let field: string
    if (text[at] === '"') {
      field = ''
      let end = at + 1
      for (;;) {
        const quote = text.indexOf('"', end)
        if (quote < 0) {
          field += text.slice(end)
          at = length
          break
        }
        field += text.slice(end, quote)
        if (text[quote + 1] !== '"') {
          at = quote + 1
          break
        }
        field += '"'
        end = quote + 2
      }
      // Whatever stands between the closing quote and the next delimiter belongs to the field.
      const rest = endOfField(text, at, delimiter)
      field += text.slice(at, rest)
      at = rest
    } else {
      const end = endOfField(text, at, delimiter)
      field = text.slice(at, end)
      at = end
    }
    record.push(field)
    if (at >= length) break
    if (text[at] === delimiter) {
      at++
      if (at === length) record.push('')
      continue
    }
    at += text[at] === '\r' && text[at + 1] === '\n' ? 2 : 1
    yield record
    record = []
  }
  if (record.length) yield record
}

function endOfField(text: string, from: number, delimiter: string): number {
  let at = from
  while (at < text.length && text[at] !== delimiter && text[at] !== '\n' && text[at] !== '\r') at++
  return at
}
