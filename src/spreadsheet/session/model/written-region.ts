import { MONEY_SIGN, type Region, regionOf, withUsualDigits } from '@/text/numbers'
import {
  plainDate,
  recognizeDateTimeInput,
  type RecognizedInput,
  recognizeNumberInput,
  withOwnGroups,
} from './typed-input'

/** How a text file or a pasted list writes its numbers and dates, as far as that can be seen from them. */
export interface WrittenRegion {
  readonly locale: string
  readonly region: Region
  /** Whether the day or the month comes first can't be seen. */
  readonly isDateOpen?: true
}

const decimals = (point: string, group: string) =>
  new RegExp(
    String.raw`^[-+]?(?:(?:0|\d{4,})${point}\d+|\d+${point}(?:\d{1,2}|\d{4,})|\d{1,3}(?:(?:${group}|[\s'’])\d{3})+${point}\d+|\d{1,3}(?:${group}\d{3}){2,})$`,
  )
/** "1.234" and "1,234" may be either. */
const [COMMA_DECIMALS, POINT_DECIMALS] = [decimals(',', String.raw`\.`), decimals(String.raw`\.`, ',')]
/** Blanks part groups of digits wherever commas part decimals, but alone they may part anything. */
const BLANK_GROUPS = /^\D*\d{1,3}(?:\s\d{3})+,\d+\D*$/
/** What stands around the digits of shares, amounts of money and negative numbers. */
const SIGNS = new RegExp(String.raw`^(?:[-+−–(]|${MONEY_SIGN}|\s)+|(?:[-)%]|${MONEY_SIGN}|\s)+$`, 'g')
const HAS_SIGN = new RegExp(String.raw`^[-+−–(\s]*${MONEY_SIGN}.*[\d-]|\d[-)\s]*(?:%|${MONEY_SIGN})\)?$`)
/** As in "−12.50", "(12.50)" and "12.50-". */
const NEGATIVE = /^[-−–]\s*(.+)$|^\((.+)\)$|^(.*\d)\s*-$/
/** As in "(12)" and "12-", which may be notes or parts of something, too. */
const WHOLE_NEGATIVE = /^(?:\([1-9]\d{0,14}\)|[1-9]\d{0,14}\s*-)$/
const DATE = /^(\d{1,2})([-./])(\d{1,2})\2\d{4}(?: \d{1,2}:\d{2}(?::\d{2})?(?: ?[ap]m)?)?$/i
const TIME = /^\d{1,2}:\d{2}(?::\d{2})?(?: ?[ap]m)?$/i

/** As in "24.1.25", which may be a version, too. */
const SHORT_DATE = /^(\d{1,2})([./])(\d{1,2})\2\d{2}$/

/** With the name of the month, as in "07 Mar 2025", "7-MAR-2025", "7. März 2025", "7 févr. 2025" or "7-Mar-25". */
const NAMED_MONTH = /^(\d{1,2})(\.?([- ]))([\p{L}\p{M}]{3,}\.?)\3(\d{4}|\d{2})$/u
/** As in "Mar 7, 2025". */
const MONTH_FIRST = /^(\p{L}{3,}) (\d{1,2}), \d{4}$/u
const YEAR_FIRST = /^\d{4}(?:([/.])\d{1,2}\1\d{1,2}(?: \d{1,2}:\d{2}(?::\d{2})?)?|年\d{1,2}月\d{1,2}日)$/

/** How many show the way numbers are written. */
const RECORDS_LOOKED_AT = 1000
/** Of so many numbers one that is written otherwise is a slip, and stays text. */
const NUMBERS_PER_SLIP = 20

/**
 * The region whose people write like that: the reader's own if it does, else one that stands for all that do. Nothing
 * when the fields contradict each other; then only what means the same everywhere is a number or a date.
 */
export function writtenRegion(
  records: Iterable<readonly string[]>,
  delimiter: string,
  own?: string,
): WrittenRegion | undefined {
  const numbers = { comma: 0, point: 0 }
  const seen = { dotted: false, slashed: false, dayFirst: false, monthFirst: false }
  let count = 0
  for (const record of records) {
    // In a long list that is sorted, the first day above 12 may come late.
    const isOrderOpen = seen.slashed && !seen.dayFirst && !seen.monthFirst
    if (++count > RECORDS_LOOKED_AT && !isOrderOpen) break
    for (const written of record) {
      const text = withUsualDigits(written.trim())
      const field = plainDate(text)
      if (count <= RECORDS_LOOKED_AT) {
        const digits = text.replace(SIGNS, '')
        if (COMMA_DECIMALS.test(digits)) numbers.comma++
        else if (POINT_DECIMALS.test(digits)) numbers.point++
      }
      const short = SHORT_DATE.exec(field)
      const date = short?.[2] === '/' ? short : DATE.exec(field)
      if (!date) continue
      const isDotted = date[2] === '.'
      seen[isDotted ? 'dotted' : 'slashed'] = true
      if (isDotted) continue
      if (Number(date[1]) > 12) seen.dayFirst = true
      else if (Number(date[3]) > 12) seen.monthFirst = true
    }
  }
  const wants = (accepts: (region: Region) => boolean, otherwise: string): WrittenRegion => {
    const locale = own && accepts(regionOf(own)) ? own : otherwise
    return { locale, region: regionOf(locale) }
  }
  const [fewer = 0, more = 0] = Object.values(numbers).toSorted((one, other) => one - other)
  if (fewer * NUMBERS_PER_SLIP > more || (seen.dayFirst && seen.monthFirst)) return undefined
  const [hasCommas, hasPoints] = [numbers.comma > numbers.point, numbers.point > numbers.comma]
  if (hasCommas || (seen.dotted && !hasPoints)) {
    return wants(({ decimalSeparator, dayComesFirst }) => decimalSeparator === ',' && dayComesFirst, 'de-DE')
  }
  if (seen.dayFirst) return wants((region) => region.decimalSeparator === '.' && region.dayComesFirst, 'en-GB')
  if (seen.monthFirst) return wants((region) => region.decimalSeparator === '.' && !region.dayComesFirst, 'en-US')
  // Where commas part the fields, points part numbers.
  const isPoint = hasPoints || delimiter === ','
  const wanted = wants((region) => !isPoint || region.decimalSeparator === '.', 'en-US')
  return wanted.locale === own ? wanted : { ...wanted, isDateOpen: true }
}

/** "1,428.50" leaves no doubt how numbers are written. */
const TELLING_AMOUNT = /\d([.,])\d{3}(?:\1\d{3})*(?!\1)[.,]\d{1,2}(?!\d)/

/**
 * The region in which a pasted list was written, where that surely isn't the reader's own: an American 08/03/2025 isn't in
 * March if another line has 08/15/2025.
 */
export function foreignRegion(rows: readonly (readonly string[])[], own: string): WrittenRegion | undefined {
  const written = writtenRegion(rows, '\t', own)
  if (!written || written.locale === own) return undefined
  const tells = (text: string) => TELLING_AMOUNT.test(text) || (!written.isDateOpen && DATE.test(text.trim()))
  return rows.some((row) => row.some(tells)) ? written : undefined
}

/** The date that a field with a short year shows, if it is one: that depends on what else its column holds. */
export function shortDate(field: string, { region, isDateOpen }: WrittenRegion): RecognizedInput | undefined {
  const mark = SHORT_DATE.exec(plainDate(field))?.[2]
  return mark && (mark === '.' || !isDateOpen) ? recognizeDateTimeInput(field, { region }) : undefined
}

/** The time that a field such as "9:05" shows, if it is one: that depends on what else its column holds. */
export function bareTime(field: string): RecognizedInput | undefined {
  const time = TIME.test(field) ? recognizeDateTimeInput(field) : undefined
  return time && field.startsWith('0') && field[2] === ':' ? { ...time, numberFormat: `h${time.numberFormat}` } : time
}

/** The negative number that a field such as "(12)" shows, if it is one: that depends on what else its column holds. */
export function wholeNegative(field: string): RecognizedInput | undefined {
  return WHOLE_NEGATIVE.test(field) ? { value: -Number(field.replaceAll(/\D/g, '')) } : undefined
}

/**
 * The whole number that a field such as "1 234" shows, if it is one: it may be the number of a firm or an article, too. That
 * depends on what else its column holds.
 */
export function wholeWithBlanks(field: string): RecognizedInput | undefined {
  if (!/^[-−]?[1-9]\d{0,2}(?:\s\d{3})+$/.test(field)) return undefined
  return { value: Number(field.replaceAll(/\s/g, '').replace('−', '-')), numberFormat: '#,##0' }
}

/** Longer whole numbers, such as those of cards, would lose their last digits; decimals may have more than a number keeps. */
export const MOST_DIGITS = 15

/** The number or date that a field shows, if it reads back the same. */
export function regionalValue(
  written: string,
  { region, isDateOpen }: WrittenRegion,
): { readonly value: number; readonly numberFormat?: string } | undefined {
  const date = plainDate(written)
  if (DATE.test(date)) return isDateOpen ? undefined : recognizeDateTimeInput(date, { region })
  return writtenDate(date, region) ?? writtenNumber(written, region)
}

function writtenDate(field: string, region: Region): RecognizedInput | undefined {
  if (YEAR_FIRST.test(field)) return recognizeDateTimeInput(field, { region })
  const named = NAMED_MONTH.exec(field)
  if (named) {
    const date = recognizeDateTimeInput(field, { region })
    const [, day = '', mark = '', gap = '', month = '', year = ''] = named
    const isShort = month.length <= 3 || month.endsWith('.')
    const numberFormat = `${day.length > 1 ? 'dd' : 'd'}${mark}${isShort ? 'mmm' : 'mmmm'}${gap}${'y'.repeat(year.length)}`
    return date && { value: date.value, numberFormat }
  }
  const [, first = '', second = ''] = MONTH_FIRST.exec(field) ?? []
  if (first) {
    const date = recognizeDateTimeInput(field, { region })
    const numberFormat = `${first.length > 3 ? 'mmmm' : 'mmm'} ${second.length > 1 ? 'dd' : 'd'}, yyyy`
    return date && { value: date.value, numberFormat }
  }
  return undefined
}

function writtenNumber(written: string, region: Region): RecognizedInput | undefined {
  const own = withOwnGroups(written, region)
  const hasBlanks = region.decimalSeparator === ',' && BLANK_GROUPS.test(own)
  const field = hasBlanks ? own.replace(/(?<=\d)\s(?=\d)/g, region.groupSeparator) : own
  if (HAS_SIGN.test(field)) return recognizeNumberInput(field, region)
  if (WHOLE_NEGATIVE.test(field)) return undefined
  const { decimalSeparator: point, groupSeparator: group } = region
  const positive = NEGATIVE.exec(field)?.slice(1).find(Boolean)
  // "+49" begins a telephone number, "+49,90" is what somebody got.
  const unsigned = positive ?? (field.includes(point) ? field.replace(/^\+\s?/, '') : field)
  const [whole = '', decimals = '', ...rest] = unsigned.split(point)
  const isWhole = whole ? /^(?:0|[1-9]\d*)$/.test(whole) : decimals !== ''
  const isGrouped =
    (group !== ' ' || hasBlanks) && /^[1-9]\d{0,2}(?:\D\d{3})+$/.test(whole) && !whole.replaceAll(group, '').match(/\D/)
  if (rest.length || !(isWhole || isGrouped) || !/^\d*$/.test(decimals)) return undefined
  if (field.includes(point) !== decimals.length > 0 || whole.length > MOST_DIGITS) return undefined
  const value = Number(`${positive === undefined ? '' : '-'}${whole.replaceAll(group, '')}.${decimals || 0}`)
  return isGrouped ? { value, numberFormat: decimals ? '#,##0.00' : '#,##0' } : { value }
}
