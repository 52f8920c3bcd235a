/*
 * Works out what a form field shows for a typed text. formattedText() finds the function by its
 * name in a table and hands it the form's parameters; numbers, dates, times and codes are each
 * read first and then written anew. Text that can't be read in the wanted way is returned as
 * typed.
 */
import { ENGLISH_MONTHS, fixedDecimals } from '@/text/numbers'
import { readNumber } from './calculations'

/** How a field shows what was typed, by one of the functions that forms share. */
export interface FieldFormat {
  /**
   * Has to pass isFieldFormat() first: formattedText() calls the function without checking that
   * there is one.
   */
  readonly name: string
  readonly parameters: readonly (string | number | boolean)[]
}

/** The functions by which forms ask for the usual formats. Any other script is left alone. */
const formats: Readonly<
  Record<string, (text: string, ...parameters: readonly (string | number | boolean)[]) => string>
> = {
  AFNumber_Format: (text, decimals, separators, negative, _unused, currency, isBefore) => {
    const value = readNumber(text)
    if (value === undefined) return text
    const digits = writeNumber(Math.abs(value), Number(decimals), Number(separators))
    const sum = isBefore ? `${String(currency)}${digits}` : `${digits}${String(currency)}`
    if (value >= 0) return sum
    // The sign goes outside the currency. With two decimals and a leading $, -5 becomes -$5.00 for
    // 0, $5.00 for 1 and ($5.00) from 2 on.
    return Number(negative) >= 2 ? `(${sum})` : Number(negative) === 1 ? sum : `-${sum}`
  },
  AFPercent_Format: (text, decimals, separators) => {
    const value = readNumber(text)
    if (value === undefined) return text
    // The typed value is a share of one: 0.125 with one decimal gives 12.5%.
    return `${value < 0 ? '-' : ''}${writeNumber(Math.abs(value * 100), Number(decimals), Number(separators))}%`
  },
  AFDate_FormatEx: (text, format) => formatDate(text, String(format)),
  AFDate_Format: (text, index) => formatDate(text, dateFormats[Number(index)] ?? ''),
  AFTime_Format: (text, index) => formatTime(text, Number(index)),
  AFSpecial_Format: (text, index) => formatCode(text, Number(index)),
}

/** Postcodes, telephone and insurance numbers of the United States, by how many digits they have. */
const codes: readonly Readonly<Record<number, string>>[] = [
  { 5: '#####' },
  { 9: '#####-####' },
  { 7: '###-####', 10: '(###) ###-####' },
  { 9: '###-##-####' },
]

/**
 * The index picks the kind and the count of digits the pattern: ten digits of kind 2, 5550142877,
 * become (555) 014-2877. Other counts, or signs such as a plus, leave the text alone.
 */
function formatCode(text: string, index: number): string {
  const digits = [...text.replaceAll(/\D/g, '')]
  const pattern = /^[\d\s().-]*$/.test(text) ? codes[index]?.[digits.length] : undefined
  return pattern ? pattern.replaceAll('#', () => digits.shift()!) : text
}

/**
 * Forms refer to these by position, so the order must stay.
 */
const dateFormats = [
  'm/d',
  'm/d/yy',
  'mm/dd/yy',
  'mm/yy',
  'd-mmm',
  'd-mmm-yy',
  'dd-mmm-yy',
  'yy-mm-dd',
  'mmm-yy',
  'mmmm-yy',
  'mmm d, yyyy',
  'mmmm d, yyyy',
  'm/d/yy h:MM tt',
  'm/d/yy HH:MM',
]

/**
 * Looks at own keys, so that a name such as toString isn't taken for a format.
 */
export const isFieldFormat = ({ name }: FieldFormat): boolean => Object.hasOwn(formats, name)

/** The text as the field's own format shows it. The value stays as it was typed. */
export const formattedText = (format: FieldFormat | undefined, text: string): string =>
  format && text ? formats[format.name]!(text, ...format.parameters) : text

function writeNumber(value: number, decimals: number, separators: number): string {
  const [whole, fraction] = fixedDecimals(value, Math.min(20, Math.max(0, decimals))).split('.')
  const [group, point] = [
    [',', '.'],
    ['', '.'],
    ['.', ','],
    ['', ','],
    ['\u2019', '.'],
  ][separators] ?? [',', '.']
  // Marks the places with a multiple of three digits behind them; \B leaves out the front, so
  // 123456 becomes 123,456 without a leading comma.
  const grouped = whole!.replaceAll(/\B(?=(\d{3})+$)/g, group!)
  return fraction ? `${grouped}${point}${fraction}` : grouped
}

function formatDate(text: string, format: string): string {
  const date = readDate(text, format)
  if (!date) return text
  const two = (value: number) => String(value).padStart(2, '0')
  // validDate() builds the date in UTC. Reading it in local time could shift the day.
  const hour = date.getUTCHours()
  const parts: Readonly<Record<string, string>> = {
    yyyy: String(date.getUTCFullYear()),
    yy: two(date.getUTCFullYear() % 100),
    mmmm: ENGLISH_MONTHS[date.getUTCMonth()]!,
    mmm: ENGLISH_MONTHS[date.getUTCMonth()]!.slice(0, 3),
    mm: two(date.getUTCMonth() + 1),
    m: String(date.getUTCMonth() + 1),
    dd: two(date.getUTCDate()),
    d: String(date.getUTCDate()),
    HH: two(hour),
    H: String(hour),
    hh: two(hour % 12 || 12),
    h: String(hour % 12 || 12),
    MM: two(date.getUTCMinutes()),
    ss: two(date.getUTCSeconds()),
    tt: hour < 12 ? 'am' : 'pm',
  }
  // Longer parts come first, or yyyy would be taken as yy twice. Case counts: mm is the month, MM
  // the minutes.
  return format.replaceAll(/yyyy|yy|m{1,4}|dd?|HH?|hh?|MM|ss|tt/g, (part) => parts[part] ?? part)
}

/** A date as the format would write it, or as 2026-01-31. */
function readDate(text: string, format: string): Date | undefined {
  // Tried before the format, by which m/d/yy would take 2026 for the month.
  const iso = /^\s*(\d{4})-(\d{1,2})-(\d{1,2})\s*$/.exec(text)
  if (iso) return validDate(Number(iso[1]), Number(iso[2]), Number(iso[3]))
  const order = (format.match(/y+|m+|d+/g) ?? []).map((part) => part[0])
  const found = text.match(/[a-z]+|\d+/gi) ?? []
  const value = { y: new Date(0).getUTCFullYear(), m: 1, d: 1 }
  if (found.length < order.length) return undefined
  for (const [index, part] of order.entries()) {
    const word = found[index]!
    const month = ENGLISH_MONTHS.findIndex(
      (name) => word.length >= 3 && name.toLowerCase().startsWith(word.toLowerCase()),
    )
    if (part === 'm' && month >= 0) value.m = month + 1
    else if (/^\d+$/.test(word)) value[part as 'y' | 'm' | 'd'] = Number(word)
    else return undefined
  }
  // 49 becomes 2049 and 50 becomes 1950.
  if (order.includes('y') && value.y < 100) value.y += value.y < 50 ? 2000 : 1900
  return validDate(value.y, value.m, value.d)
}

function validDate(year: number, month: number, day: number): Date | undefined {
  const date = new Date(Date.UTC(year, month - 1, day))
  // Date.UTC turns 31 April into 1 May; the comparison finds that out.
  return date.getUTCMonth() === month - 1 && date.getUTCDate() === day ? date : undefined
}

function formatTime(text: string, index: number): string {
  const match = /^\s*(\d{1,2}):(\d{2})(?::(\d{2}))?\s*([ap]m)?\s*$/i.exec(text)
  if (!match) return text
  const [, hours, minutes, seconds = '00', half] = match
  // The remainder makes 12 am hour 0 and 12 pm hour 12.
  const hour = half ? (Number(hours) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : Number(hours)
  if (hour > 23 || Number(minutes) > 59) return text
  // Types 1 and 3 use the twelve-hour clock, 2 and 3 show seconds: 14:05 is 2:05:00 pm in type 3.
  const isShort = index === 1 || index === 3
  const shown = isShort ? String(hour % 12 || 12) : String(hour).padStart(2, '0')
  const tail = isShort ? (hour < 12 ? ' am' : ' pm') : ''
  return `${shown}:${minutes}${index >= 2 ? `:${seconds}` : ''}${tail}`
}
