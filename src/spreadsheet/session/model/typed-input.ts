import {
  type DateSystem,
  formatCellValue,
  type LocaleSettings,
  MONEY_SIGN,
  numberKind,
  type Region,
  regionOf,
  serialFromDate,
  splitNumberFormatSections,
  tokenizeNumberFormatSection,
} from '@/text/numbers'

/** A text that was typed as a number, date or time: its value, and the format that shows it as it was typed. */
export interface RecognizedInput {
  readonly value: number
  readonly numberFormat?: string
}

export type NumberInputOptions = Partial<Pick<Region, 'decimalSeparator' | 'groupSeparator' | 'groupsInTwos'>>

const [SIGN_BEFORE, SIGN_BEHIND] = [new RegExp(`^(${MONEY_SIGN})\\s*`), new RegExp(`\\s*(${MONEY_SIGN})$`)]
const DOLLARS = '$#,##0_);[Red]\\($#,##0\\)'
const DOLLARS_AND_CENTS = '$#,##0.00_);[Red]\\($#,##0.00\\)'

/** What a percentage means. A plain division makes a little less than 0.028 of 2.8 %, and lookups wouldn't find it. */
export const hundredth = (percentage: number): number => Number((percentage / 100).toPrecision(15))

const GROUPS = /^(\D*\d{1,3})([.,\s'’])(\d{3}(?:\2\d{3})*)([.,])(\d+\D*)$/

/**
 * An amount with the region's own sign between its thousands. Decimals behind them leave no doubt: Austrian bills have
 * "1.234,50", though a blank would stand there by rule.
 */
export function withOwnGroups(
  text: string,
  { decimalSeparator, groupSeparator }: Pick<Region, 'decimalSeparator' | 'groupSeparator'>,
): string {
  const [, first, mark, rest, point, end] = GROUPS.exec(text) ?? []
  if (!mark || mark === point || point !== decimalSeparator) return text
  return first + groupSeparator + rest!.replaceAll(mark, groupSeparator) + point + end
}

export function recognizeNumberInput(
  text: string,
  { decimalSeparator = '.', groupSeparator = ',', groupsInTwos = false }: NumberInputOptions = {},
): RecognizedInput | undefined {
  let sign = 1
  let rest = withOwnGroups(text, { decimalSeparator, groupSeparator })
  /** Negative numbers may stand in brackets; "(030)" is the beginning of a telephone number. */
  const takeSign = () => {
    const [, bracketed] = /^\((?!0\d)(.*)\)$/s.exec(rest) ?? []
    if (bracketed !== undefined) {
      sign = -sign
      rest = bracketed.trim()
    }
    if (!/^[-+−–]/.test(rest)) return
    if (rest[0] !== '+') sign = -sign
    rest = rest.slice(1).trim()
  }
  takeSign()
  const currency = SIGN_BEFORE.exec(rest) ?? SIGN_BEHIND.exec(rest)
  if (currency) {
    rest = currency.index ? rest.slice(0, currency.index) : rest.slice(currency[0].length)
    // Accounts write nothing as "€ -".
    if (rest === '-') return { value: 0, numberFormat: moneyFormat(currency, true) }
    takeSign()
  }
  const isSignBehind = sign > 0 && /\d\s*-$/.test(rest)
  if (isSignBehind) {
    sign = -1
    rest = rest.slice(0, -1).trim()
  }
  // Turks and Basques write it before the number.
  const isPercent = /^%|%$/.test(rest)
  if (isPercent) rest = rest.replace(/^%|%$/, '').trim()

  if (!currency && !isPercent) {
    const fraction = /^(\d+)\s+(\d+)\/(\d+)$/.exec(rest) ?? /^()(0+)\/(\d+)$/.exec(rest)
    if (fraction) {
      const denominator = Number(fraction[3])
      if (denominator === 0) return undefined
      const value = sign * (Number(fraction[1]) + Number(fraction[2]) / denominator)
      return { value, numberFormat: denominator >= 10 ? '# ??/??' : '# ?/?' }
    }
  }

  const [group, point] = [groupSeparator, decimalSeparator].map((mark) =>
    mark.replace(/[^\w\s]/g, '\\$&').replace(/\s/g, '\\s'),
  )
  const isGrouped = (whole: string) => /\D/.test(whole)
  const inTwos = groupsInTwos ? `|\\d{1,2}(?:${group}\\d{2})+${group}\\d{3}` : ''
  const digits = new RegExp(`^(\\d{1,3}(?:${group}\\d{3})+${inTwos}|\\d+)?(?:${point}(\\d*))?(e[+-]?\\d+)?$`, 'i').exec(
    rest,
  )
  if (!digits || !(digits[1] || digits[2])) return undefined
  const [, whole = '', decimals = '', exponent = ''] = digits
  // "12-" may be the beginning of anything.
  if (isSignBehind && !currency && !decimals) return undefined
  const value = sign * Number(`${whole.replace(/\D/g, '') || 0}.${decimals || 0}${exponent}`)
  if (!Number.isFinite(value)) return undefined

  if (isPercent) return { value: hundredth(value), numberFormat: decimals ? '0.00%' : '0%' }
  if (currency) return { value, numberFormat: moneyFormat(currency, decimals !== '') }
  if (exponent) return { value, numberFormat: '0.00E+00' }
  if (groupSeparator !== decimalSeparator && isGrouped(whole)) {
    return { value, numberFormat: decimals ? '#,##0.00' : '#,##0' }
  }
  return { value }
}

/** Shows the sign on the side where it was typed. */
function moneyFormat({ 0: typed, 1: sign, index }: RegExpExecArray, hasDecimals: boolean): string {
  if (sign === '$' && !index) return hasDecimals ? DOLLARS_AND_CENTS : DOLLARS
  const digits = hasDecimals ? '#,##0.00' : '#,##0'
  const shown = `"${sign === '￥' ? '¥' : sign}"`
  const gap = typed === sign ? '' : '\\ '
  return index ? digits + gap + shown : shown + gap + digits
}

export interface DateInputOptions {
  /** Gives the year where none was typed; now by default. */
  readonly today?: Date
  readonly dateSystem?: DateSystem
  /** How the text writes dates; American by default. */
  readonly region?: Region
}

/** A date, a time, or both, as a serial number. */
export function recognizeDateTimeInput(
  text: string,
  { today = new Date(), dateSystem = 1900, region }: DateInputOptions = {},
): RecognizedInput | undefined {
  const time = parseTimeInput(text)
  if (time) return { value: time.fraction, numberFormat: time.numberFormat }
  const parts = /^(.*\S)\s+(\d{1,2}(?::\d{2}(?::\d{2}(?:\.\d*)?)?)?\s*(?:[ap]m?)?)$/is.exec(text)
  const timeAfterDate = parts && parseTimeInput(parts[2]!)
  if (parts && !timeAfterDate && parts[2]!.includes(':')) return undefined
  const date = parseDateInput(timeAfterDate ? parts[1]! : text, today, region)
  if (!date) return undefined
  const serial = serialFromDate(date.year, date.month, date.day, dateSystem)
  if (serial < (dateSystem === 1900 ? 1 : 0)) return undefined
  if (!timeAfterDate) return { value: serial, numberFormat: date.numberFormat }
  return { value: serial + timeAfterDate.fraction, numberFormat: `${date.numberFormat} h:mm` }
}

/**
 * A date that names its day, month and year, as "31.7.2025" or "31/7/25". What is left of a longer text may well be "3-4"
 * or "12a", which are dates only for who types them.
 */
export function recognizeWholeDate(text: string, options: DateInputOptions = {}): RecognizedInput | undefined {
  const date = /\d{4}|^\d+\/\d+\/\d{2}$/.test(text) ? recognizeDateTimeInput(text, options) : undefined
  return date?.numberFormat?.includes('d') ? date : undefined
}

export interface DateInput {
  readonly year: number
  /** 1 to 12. */
  readonly month: number
  readonly day: number
  readonly numberFormat: string
}

/**
 * A date without what is only written around its parts: "2024. 01. 12." and "12. 1. 2024" have blanks, "12.01.2024 г." a
 * word for the year, "12 de enero de 2024" some between them.
 */
export const plainDate = (text: string): string =>
  text
    .replace(/(?<=\d{4})\s?[грr]\.?(?=$|\s\d{1,2}:)/u, '')
    .replace(/^(\d{1,4})\.\s?(\d{1,2})\.\s?(\d{1,4})\.?(?=$|\s\d{1,2}:)/, '$1.$2.$3')
    .replace(/^(\d{1,2}) de (\p{L}{3,})(?: del?( \d{4}))?$/iu, '$1 $2$3')

/** The date that a text names, in one of the forms that people of the region use, or in a usual English one. */
export function parseDateInput(typed: string, today: Date, region = regionOf()): DateInput | undefined {
  // The key for decimals on the number pad writes commas there, also in dates.
  const hasCommas = region.decimalSeparator === ',' && /^\d{1,2},\d{1,2},\d{4}$/.test(typed)
  const text = plainDate(hasCommas ? typed.replaceAll(',', '.') : typed)
  const thisYear = today.getFullYear()
  const { dayComesFirst: isDayFirst } = region
  const monthNumber = (name: string) => monthNamed(name, region)
  let match = /^(\d{4})([-/.])(\d{1,2})\2(\d{1,2})$/.exec(text)
  if (match && (isDayFirst || region.datesHavePoints || match[2] !== '.'))
    return checkedDate(match[1]!, Number(match[3]), match[4]!, 'm/d/yyyy')
  // With points only where they don't part decimals.
  const [mark, two] = isDayFirst ? ['[-/.]', region.decimalSeparator === '.' ? '[-/]' : '[-/.]'] : ['/', '[-/]']
  match = new RegExp(`^(\\d{1,2})(${mark})(\\d{1,2})\\2(\\d{4}|\\d{2})$`).exec(text)
  if (match) {
    const [day, month] = isDayFirst ? [match[1]!, match[3]!] : [match[3]!, match[1]!]
    return checkedDate(match[4]!, Number(month), day, 'm/d/yyyy')
  }
  match = new RegExp(`^(\\d{1,2})${two}(\\d{1,2})${isDayFirst ? '\\.?' : ''}$`).exec(text)
  if (match) {
    const [day, month] = isDayFirst ? [match[1]!, match[2]!] : [match[2]!, match[1]!]
    return checkedDate(thisYear, Number(month), day, 'd-mmm')
  }
  match = /^(?:(\d{4})([年년]) ?)?(\d{1,2})([月월])(?: ?(\d{1,2})([日일]))?$/.exec(text)
  if (match && (match[1] || match[5])) {
    const [, year, ofYear, month, ofMonth, day, ofDay] = match
    const parts = [year && `yyyy"${ofYear}"`, `m"${ofMonth}"`, day && `d"${ofDay}"`].filter(Boolean)
    return checkedDate(year ?? thisYear, Number(month), day ?? 1, parts.join(ofMonth === '월' ? ' ' : ''))
  }
  match = /^(\d{4})\.?\s([\p{L}\p{M}]{3,12})\.?\s(\d{1,2})\.?$/u.exec(text)
  if (match) return checkedDate(match[1]!, monthNumber(match[2]!), match[3]!, 'd-mmm-yy')
  match = /^(\d{1,2})(?:\.\s*|[-\s]\s*)([\p{L}\p{M}]{3,12})\.?(?:[-\s,]+(\d{4}|\d{2}))?[-\s,]*$/iu.exec(text)
  if (match) {
    const month = monthNumber(match[2]!)
    return match[3]
      ? checkedDate(match[3], month, match[1]!, 'd-mmm-yy')
      : checkedDate(thisYear, month, match[1]!, 'd-mmm')
  }
  match = /^([\p{L}\p{M}]{3,12})\.?\s+(\d{1,2})(?:\s*,\s*|\s+)(\d{4}|\d{2})$/iu.exec(text)
  if (match) return checkedDate(match[3]!, monthNumber(match[1]!), match[2]!, 'd-mmm-yy')
  match = /^([\p{L}\p{M}]{3,12})\.?[-\s]\s*(\d{4}|\d{1,2})$/iu.exec(text)
  if (!match) return undefined
  const month = monthNumber(match[1]!)
  return match[2]!.length <= 2 && Number(match[2]) <= 31
    ? checkedDate(thisYear, month, match[2]!, 'd-mmm')
    : checkedDate(match[2]!, month, 1, 'mmm-yy')
}

/** From 1; 0 for a name of no month. */
function monthNamed(name: string, region: Region): number {
  const lower = name.toLowerCase()
  const isIn = ({ monthNames }: Region) =>
    monthNames.findIndex((names) => names.includes(lower) || (lower === 'sept' && names[0] === 'september')) + 1
  return isIn(region) || isIn(regionOf())
}

function checkedDate(
  writtenYear: string | number,
  month: number,
  writtenDay: string | number,
  numberFormat: string,
): DateInput | undefined {
  const day = Number(writtenDay)
  let year = Number(writtenYear)
  if (typeof writtenYear === 'string' && writtenYear.length <= 2) year += year < 30 ? 2000 : 1900
  const exists =
    month >= 1 && month <= 12 && day >= 1 && day <= new Date(Date.UTC(2000 + (year % 400), month, 0)).getUTCDate()
  return exists ? { year, month, day, numberFormat } : undefined
}

export interface TimeInput {
  /** Of a day. */
  readonly fraction: number
  readonly numberFormat: string
}

export function parseTimeInput(text: string): TimeInput | undefined {
  const chinese = /^(上午|下午)\s*(\d{1,2}:\d{2}(?::\d{2})?)$/.exec(text)
  if (chinese) {
    const time = parseTimeInput(`${chinese[2]} ${chinese[1] === '上午' ? 'am' : 'pm'}`)
    return time && { ...time, numberFormat: `[$-804]AM/PM${time.numberFormat.replace(' AM/PM', '')}` }
  }
  const match = /^(\d{1,2})(?::(\d{2})(?::(\d{2}(?:\.\d*)?))?)?\s*([ap]m?)?$/i.exec(text)
  if (!match || !(match[2] || match[4])) return undefined
  // House numbers, such as "12a", and pence.
  if (/^\d+[ap]$/i.test(text)) return undefined
  const [, typedHour, minutes = '0', seconds, marker] = match
  let hour = Number(typedHour)
  if (Number(minutes) > 59 || Number(seconds ?? 0) >= 60) return undefined
  if (marker) {
    if (hour < 1 || hour > 12) return undefined
    hour = (hour % 12) + (/^p/i.test(marker) ? 12 : 0)
  } else if (hour > 23) return undefined
  return {
    fraction: (hour * 3600 + Number(minutes) * 60 + Number(seconds ?? 0)) / 86400,
    numberFormat: `h:mm${seconds === undefined ? '' : ':ss'}${marker ? ' AM/PM' : ''}`,
  }
}

const firstSection = (format = '') => tokenizeNumberFormatSection(splitNumberFormatSections(format)[0] ?? '')

export const isPercentage = (format?: string) => numberKind(format) === 'share'

/**
 * Writes the numbers of a format as people type them: dates and percentages as such, all others with the 15 digits that
 * spreadsheets count as exact.
 */
export function numberWriter(
  format: string | undefined,
  locale: Partial<LocaleSettings> = {},
): (value: number) => string {
  const { decimalSeparator } = regionOf(locale.locale)
  const digits = (number: number) => String(Number(number.toPrecision(15))).replace('.', decimalSeparator)
  if (!format || /^general$/i.test(format)) return digits
  if (firstSection(format).isDate) {
    const time = (value: number) => formatCellValue(value, 'h:mm:ss', locale)
    return (value) => {
      if (value < 0) return digits(value)
      if (value < 1) return time(value)
      return formatCellValue(value, 'm/d/yyyy', locale) + (value % 1 ? ` ${time(value % 1)}` : '')
    }
  }
  return isPercentage(format) ? (value) => `${digits(value * 100)}%` : digits
}
