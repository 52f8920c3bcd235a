import { KernelFailure, type Steps } from '@/kernels/frame'
import { assertTextFits, writeFormulaOrText } from '../actions/cell-input'
import type { ActionContext } from '../actions/context'
import { formatColumns } from '../actions/row-column-formats'
import {
  bareTime,
  MOST_DIGITS,
  type RecognizedInput,
  regionalValue,
  shortDate,
  wholeNegative,
  wholeWithBlanks,
  writtenRegion,
} from '@/spreadsheet/session/model'
import { LAST_COLUMN, LAST_ROW, type Sheet } from '../store'
import {
  isDateFormat,
  normalizeLocaleSettings,
  regionalSettings,
  usesLetterPaper,
  withUsualDigits,
} from '@/text/numbers'
import { dateSerialFromIso } from './iso-date'
import { fileWidthFromCharacters } from './read/sheet-settings'

export interface DelimitedOptions {
  /** A character, or "auto". */
  readonly delimiter?: string
  /** Whether numbers, booleans and ISO dates become values. */
  readonly inferTypes?: boolean
  readonly allowFormulas?: boolean
  readonly sheetName?: string
  /** Language tag of the reader's region. */
  readonly locale?: string
}

const ROWS_AT_ONCE = 500
/** As Arabic and Persian ones, and the wide ones of East Asia. */
const hasOwnDigits = /[０-９٠-٩۰-۹]/
/** What many programs write first tells others which character parts the columns. It is no row. */
const NAMED_DELIMITER = /^"?sep=(.)"?(?:\r\n?|\n|$)/i
/** As files number it. */
const A4 = 9
/** Characters of "2026-01-05 08:30:00" and "28 października 2025", and some room. */
const LONG_DATE_WIDTH = 20
const POWER = /^\d+e\d+$/i
/** Letters and digits in one word, such as "SPRING-10". */
const CODE = /^(?=.*\d)(?=.*[a-z])[\da-z]+(?:[-_./][\da-z]+)*$/i
/** From here on, a number without a format is written as a power of ten. */
const LEAST_POWER = 1e11
const GROUPED = ['#,##0', '#,##0.00'] as const
/** Brackets or a minus behind it make a number negative. */
const CENTS = /[.,]\d(\d)\D?$/

/** Writes the text's records into a new workbook's first sheet, straight into its cells: there may be millions. */
export function* fillFromDelimited(context: ActionContext, text: string, options: DelimitedOptions = {}): Steps<void> {
  const { inferTypes = true, allowFormulas = false, sheetName } = options
  const { workbook } = context
  const sheet = workbook.edit(workbook.content.sheets[0]!.key)
  if (sheetName) sheet.name = sheetName
  if (options.locale && !usesLetterPaper(options.locale)) context.set(sheet, { pageSetup: { paperSize: A4 } })
  const styles = new Map<string, number>()
  const styleOf = (numberFormat: string) => {
    const known = styles.get(numberFormat) ?? context.styleIndex({ numberFormat }, 0)
    styles.set(numberFormat, known)
    return known
  }
  /** For texts of several lines. */
  let wrapped: number | undefined
  const whole = text.startsWith('\ufeff') ? text.slice(1) : text
  const [line = '', named] = NAMED_DELIMITER.exec(whole) ?? []
  const content = whole.slice(line.length)
  const wanted = options.delimiter === 'auto' ? undefined : options.delimiter
  const delimiter = named ?? (wanted || detectDelimiter(content))
  const written = inferTypes ? writtenRegion(readRecords(content, delimiter), delimiter, options.locale) : undefined
  if (written) {
    const ownLocale = regionalSettings(written.locale)
    workbook.change({ ownLocale, locale: normalizeLocaleSettings(ownLocale) })
  }
  /** Columns in which a number begins with zeros, as postcodes do: all whole numbers of theirs stay texts. */
  const codes = new Set<number>()
  /** By column and row, fields such as "12E3": a number, but not where others are codes as well. */
  const powers = new Map<number, Map<number, string>>()
  /** Columns of numbers such as those of articles and accounts, which show all their digits. */
  const withLongNumbers = new Set<number>()
  /** Formats of columns in which groups of digits are parted: all plain numbers of theirs look alike. */
  const groupings = new Map<number, string>()
  /** Columns with numbers such as "2.60", which keep their zeros where no number has more or fewer decimals. */
  const withCents = new Set<number>()
  const withOtherDecimals = new Set<number>()
  const noteDecimals = (column: number, number: string) => {
    const [cents, last] = CENTS.exec(number) ?? []
    if (!cents) withOtherDecimals.add(column)
    else if (last === '0') withCents.add(column)
  }
  const withShortDates = new Set<number>()
  const withTimes = new Set<number>()
  const withWholeNegatives = new Set<number>()
  /** By column, how long its fields such as "1 234" are: numbers of firms and articles are all alike. */
  const withBlanks = new Map<number, Set<number>>()
  /** Columns with seconds or whole names of months, which are wider than usual. */
  const wide = new Set<number>()
  let row = 0
  for (const record of readRecords(content, delimiter)) {
    if (row > LAST_ROW || record.length > LAST_COLUMN + 1) {
      throw new KernelFailure('LimitExceeded', 'The text has more rows or columns than a sheet holds.')
    }
    for (const [column, field] of record.entries()) {
      if (field === '') continue
      assertTextFits(field)
      if (allowFormulas && field.startsWith('=') && field.length > 1) {
        writeFormulaOrText(context, sheet, row, column, field)
        continue
      }
      // Blanks around a number only fill its column.
      const bare = withUsualDigits(field.trim())
      if (inferTypes && /^\d{12,}$/.test(bare)) withLongNumbers.add(column)
      const read = inferTypes ? (isoDate(bare) ?? (written && regionalValue(bare, written))) : undefined
      if (read) {
        sheet.cells.setValue(row, column, read.value)
        if (read.numberFormat) {
          sheet.cells.setStyle(row, column, styleOf(read.numberFormat))
          if (/:ss$|mmmm/.test(read.numberFormat)) wide.add(column)
          const isGrouped = GROUPED.some((format) => format === read.numberFormat)
          if (isGrouped && groupings.get(column) !== GROUPED[1]) groupings.set(column, read.numberFormat)
        } else noteDecimals(column, bare)
        continue
      }
      if (inferTypes && /^0\d+$/.test(bare)) codes.add(column)
      if (written && shortDate(bare, written)) withShortDates.add(column)
      if (inferTypes && bareTime(bare)) withTimes.add(column)
      if (written && wholeNegative(bare)) withWholeNegatives.add(column)
      if (written?.region.groupSeparator === ' ' && wholeWithBlanks(bare)) {
        withBlanks.set(column, (withBlanks.get(column) ?? new Set<number>()).add(bare.length))
      }
      // Where commas part decimals, a point parts thousands or nothing.
      const isForeign = written?.region.decimalSeparator === ',' && field.includes('.')
      if (/[\r\n]/.test(field)) {
        sheet.cells.setValue(row, column, field.replaceAll(/\r\n?/g, '\n'))
        sheet.cells.setStyle(row, column, (wrapped ??= context.styleIndex({ wrapText: true }, 0)))
      } else {
        const inferred = inferTypes && !isForeign ? inferValue(hasOwnDigits.test(field) ? bare : field) : field
        const value = typeof inferred === 'string' ? field : inferred
        sheet.cells.setValue(row, column, value)
        if (typeof value === 'number') noteDecimals(column, field)
      }
      if (inferTypes && POWER.test(field))
        powers.set(column, (powers.get(column) ?? new Map<number, string>()).set(row, field))
    }
    row++
    if (row % ROWS_AT_ONCE === 0) yield
  }
  const width = fileWidthFromCharacters(LONG_DATE_WIDTH)
  for (const column of wide) formatColumns(context, sheet, column, column, () => ({ width, customWidth: true }))
  for (const [column, numberFormat] of groupings) {
    const plain = [0, ...GROUPED.map(styleOf)]
    for (let at = 0; at < row; at++) {
      const value = sheet.cells.value(at, column)
      if (typeof value !== 'number' || !plain.includes(sheet.cells.style(at, column))) continue
      const hasFewDecimals = Number(value.toFixed(2)) === value
      if (hasFewDecimals) sheet.cells.setStyle(at, column, styleOf(Number.isInteger(value) ? numberFormat : GROUPED[1]))
    }
    yield
  }
  for (const column of withCents) {
    if (withOtherDecimals.has(column)) continue
    for (let at = 0; at < row; at++) {
      const isPlain = typeof sheet.cells.value(at, column) === 'number' && !sheet.cells.style(at, column)
      if (isPlain) sheet.cells.setStyle(at, column, styleOf('0.00'))
    }
    yield
  }
  for (const column of withShortDates) {
    yield* readAmongLikes(context, sheet, column, row, (text) => shortDate(text, written!), 'dates')
  }
  for (const column of withTimes) yield* readAmongLikes(context, sheet, column, row, bareTime, 'dates')
  for (const column of withWholeNegatives) {
    yield* readAmongLikes(context, sheet, column, row, wholeNegative, 'numbers')
  }
  for (const [column, { size }] of withBlanks) {
    yield* readAmongLikes(context, sheet, column, row, wholeWithBlanks, 'numbers', size > 1)
  }
  for (const [column, fields] of powers) {
    // The first row names the columns.
    let areCodes = codes.has(column)
    for (let at = 1; at < row && !areCodes; at++) areCodes = CODE.test(String(sheet.cells.value(at, column) ?? ''))
    if (!areCodes) continue
    for (const [at, field] of fields) {
      sheet.cells.setValue(at, column, field)
      sheet.cells.setStyle(at, column, styleOf('@'))
    }
    yield
  }
  for (const column of codes) {
    for (let at = 0; at < row; at++) {
      const value = sheet.cells.value(at, column)
      if (sheet.cells.style(at, column) || !/^\d+$/.test(String(value))) continue
      // The format keeps the zeros when somebody edits the cell.
      sheet.cells.setValue(at, column, String(value))
      sheet.cells.setStyle(at, column, styleOf('@'))
    }
    yield
  }
  for (const column of withLongNumbers) {
    for (let at = 0; at < row; at++) {
      const value = sheet.cells.value(at, column)
      if (typeof value !== 'number' || value < LEAST_POWER || !Number.isInteger(value)) continue
      if (!sheet.cells.style(at, column)) sheet.cells.setStyle(at, column, styleOf('0'))
    }
    yield
  }
}

/**
 * "24.1.25" is a date where its column holds nothing else with digits below the heading, and not among versions; so is
 * "9:05" a time, and not among scores. "(12)" is a negative number among other numbers.
 */
function* readAmongLikes(
  context: ActionContext,
  { cells }: Sheet,
  column: number,
  rows: number,
  read: (text: string) => RecognizedInput | undefined,
  likes: 'dates' | 'numbers',
  areSure = likes === 'dates',
): Steps<void> {
  const { styles } = context.workbook
  const isDate = (style: number) => style > 0 && isDateFormat(styles.get(style - 1).numberFormat)
  const found: { readonly row: number; readonly input: RecognizedInput }[] = []
  let hasLikes = areSure
  /** Above the first one stands its heading, and above that may be remarks, such as the balance of a day. */
  let hasOthers = false
  for (let row = 0; row < rows; row++) {
    const value = cells.value(row, column)
    const input = typeof value === 'string' ? read(value.trim()) : undefined
    if (input) found.push({ row, input })
    else if (row && /\d/.test(String(value))) {
      if (typeof value !== 'number' || isDate(cells.style(row, column)) !== (likes === 'dates')) hasOthers = true
      else hasLikes = true
    } else if (found.length === 0) hasOthers = false
    if (hasOthers && found.length > 0) return
    if (row % ROWS_AT_ONCE === 0) yield
  }
  if (!hasLikes) return
  // "14:05" is written like "08:30" above it, and so is what somebody types below them.
  const hasZeros =
    found.some(({ input }) => input.numberFormat?.startsWith('hh')) &&
    found.every(({ row }) => /^\s*\d\d:/.test(String(cells.value(row, column))))
  for (const { row, input } of found) {
    const numberFormat = hasZeros ? input.numberFormat?.replace(/^h+/, 'hh') : input.numberFormat
    cells.setValue(row, column, input.value)
    if (numberFormat) cells.setStyle(row, column, context.styleIndex({ numberFormat }, 0))
  }
}

const ISO_DATE = /^(\d{4}-\d{2}-\d{2})(?:[ T](\d{1,2}:\d{2}(:\d{2}(?:\.\d+)?)?)Z?)?$/

/** A date that means the same everywhere, with or without a time. */
function isoDate(field: string): { readonly value: number; readonly numberFormat: string } | undefined {
  const match = ISO_DATE.exec(field)
  if (!match || Number.isNaN(Date.parse(match[1]!))) return undefined
  const [, , time, seconds] = match
  const value = dateSerialFromIso(field.replace(/[ T](?=\d:)/, 'T0').replace(' ', 'T'), 1900)
  return { value, numberFormat: `yyyy-mm-dd${time ? (seconds ? ' hh:mm:ss' : ' hh:mm') : ''}` }
}

/** Only what reads back the same becomes a value: no leading zeros, no whole numbers that are too long. */
function inferValue(field: string): number | boolean | string {
  if (/^(?:true|false)$/i.test(field)) return field.toLowerCase() === 'true'
  const match = /^-?(?=\.?\d)(0|[1-9]\d*)?(?:\.\d+)?(?:[eE][+-]?\d+)?$/.exec(field)
  if (!match || (match[1] ?? '').length > MOST_DIGITS) return field
  const number = Number(field)
  return Number.isFinite(number) ? number : field
}

/** The character that splits the first records into columns most evenly. Titles and remarks may stand above them. */
function detectDelimiter(text: string): string {
  let best = ','
  let bestScore = 0
  for (const delimiter of [',', ';', '\t', '|']) {
    const counts: number[] = []
    for (const record of readRecords(text, delimiter)) {
      if (counts.push(record.length) === 20) break
    }
    const numberOf = (count: number) => counts.filter((one) => one === count).length
    const usual = counts.reduce((most, count) => (numberOf(count) > numberOf(most) ? count : most), counts[0] ?? 1)
    // A comma in each amount splits them just as evenly, but into two.
    const score = usual > 1 ? (numberOf(usual) / counts.length) * Math.sqrt(Math.min(usual, 50)) : 0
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
