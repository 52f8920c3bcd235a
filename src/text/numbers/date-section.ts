/*
 * Compiles a date section of a number format once into a list of parts, fixed texts or functions,
 * and returns a renderer that joins them for each serial number. The renderer first rounds the
 * serial to the smallest unit on show, then splits it into one moment that all parts read.
 * Rounding in one place keeps them consistent: a carry into the next minute or day reaches every
 * part.
 */
import { type CalendarDate, dateFromSerial } from './dates'
import { twoDigits } from './digits'
import { eraOf } from './eras'
import { type Language, languageOf, languageTagOfCode } from './language'
import type { DateSystem } from './locale'
import { fixedText } from './number-section'
import { numeralDigits, numeralOfDate } from './numerals'
import type { DateLetter, NumberFormatSection, NumberFormatToken } from './sections'

/** Gives the text of a serial number, or nothing when no calendar day has it. */
export type DateRenderer = (serial: number) => string | undefined

/** A serial number split into what codes show, rounded to the smallest unit on show. */
interface Moment extends CalendarDate {
  /** Whole seconds since the day began. */
  readonly seconds: number
  /** The decimals of the seconds. */
  readonly fraction: string
  /** Whole seconds since day 0. */
  readonly elapsed: number
}

/** Decimals of a second beyond which a serial number holds nothing. */
const MAX_DECIMALS = 6

type Part = string | ((moment: Moment) => string)

export function compileDateSection(section: NumberFormatSection, language: Language, system: DateSystem): DateRenderer {
  const { tokens } = section
  const codes = tokens.map((token) => (token.kind === 'date' ? token.code : ''))
  // The section's own locale decides the names, but the decimal sign below still comes from the
  // language passed in.
  const alone = languageOf((section.localeCode && languageTagOfCode(section.localeCode)) || language.tag)
  // Some languages, such as Russian, change a month's name beside a day number. Only "d" and "dd"
  // count, as longer runs show weekdays.
  const names = codes.some((code) => /^dd?$/.test(code)) ? { ...alone, months: alone.monthsOfDays } : alone
  const minutes = minutesAmong(tokens)
  const twelveHours = tokens.some((token) => token.kind === 'ampm')
  // "m" needn't be tested: it means minutes only beside an hour or a second, and those match here.
  const showsTime = twelveHours || codes.some((code) => /^(?:[hs]|\[)/.test(code))
  // The longest run decides the rounding; one is taken off each for the point, so ".00" gives 2.
  const decimals = Math.min(
    Math.max(0, ...codes.map((code) => (code.startsWith('.') ? code.length - 1 : 0))),
    MAX_DECIMALS,
  )
  const partOf = (token: NumberFormatToken): Part => {
    if (token.kind === 'ampm') {
      const isChinese = section.localeCode && names.tag.startsWith('zh') && /^am/i.test(token.code)
      return halfOfDay(isChinese ? '上午/下午' : token.code)
    }
    if (token.kind !== 'date') return fixedText(token)
    if (token.code.startsWith('[')) return elapsedPart(token.code[1]!, token.width ?? 1)
    // A run shorter than the longest cuts digits off without rounding again; one beyond the six
    // kept decimals is filled with zeros.
    if (token.code.startsWith('.'))
      return ({ fraction }) =>
        language.decimal + fraction.slice(0, token.code.length - 1).padEnd(token.code.length - 1, '0')
    // Has to come before the table of letters, where "m" is the month. The set holds the tokens
    // themselves, so two equal codes in one section can differ in meaning.
    if (minutes.has(token)) return padded(token.code.length, ({ seconds }) => Math.floor(seconds / 60) % 60)
    return LETTERS[token.code[0] as DateLetter](token.code.length, names, twelveHours)
  }
  const { numerals } = section
  const parts = tokens.map((token): Part => {
    const part = partOf(token)
    if (!numerals || token.kind !== 'date' || typeof part === 'string') return part
    const spell = /^[ye]/.test(token.code) ? numeralDigits : numeralOfDate
    // Only a text made wholly of digits is replaced, so names of months and weekdays stay as they
    // are.
    return (moment) => part(moment).replace(/^\d+$/, (digits) => spell(digits, numerals))
  })

  const unitsOfSecond = 10 ** decimals
  const unitsOfDay = 86400 * unitsOfSecond
  return (serial) => {
    // Rounding down keeps the time of day positive for negative serials too: -0.25 is day -1 and
    // three quarters.
    let day = Math.floor(serial)
    const exact = (serial - day) * unitsOfDay
    // Where no time shows, a day ends with its last instant; only what binary arithmetic has lost of it is made good.
    let units = showsTime ? Math.round(exact) : Math.floor(exact + 1e-4)
    // Rounding can fill the day: 0.999999 with seconds on show is 86399.9136, thus 86400, and
    // becomes midnight of the next day. This must happen before the date is looked up.
    if (units >= unitsOfDay) {
      day += 1
      units = 0
    }
    const date = dateFromSerial(day, system)
    if (!date) return undefined
    const seconds = Math.floor(units / unitsOfSecond)
    // Serial 1.5 without decimals has 43200 seconds and 129600 elapsed. With two decimals, 4320005
    // units give 43200 seconds and the fraction "05", whose leading zero would be lost without the
    // padding.
    const moment: Moment = {
      year: date.year,
      month: date.month,
      day: date.day,
      weekday: date.weekday,
      seconds,
      fraction: decimals === 0 ? '' : String(units - seconds * unitsOfSecond).padStart(decimals, '0'),
      elapsed: day * 86400 + seconds,
    }
    let text = ''
    for (const part of parts) text += typeof part === 'string' ? part : part(moment)
    return text
  }
}

/** "m" and "mm" mean minutes next to hours before them or seconds after them, whatever plain text stands between. */
function minutesAmong(tokens: readonly NumberFormatToken[]): ReadonlySet<NumberFormatToken> {
  // Neighbours are sought among date codes alone. In "d/m h:mm" the first "m" has "d" before it
  // and "h" behind it, so it stays a month; "mm" follows "h" and means minutes.
  const dates = tokens.filter((token) => token.kind === 'date')
  return new Set(
    dates.filter(
      ({ code }, at) =>
        /^mm?$/.test(code) && (/^\[?h/.test(dates[at - 1]?.code ?? '') || /^\[?s/.test(dates[at + 1]?.code ?? '')),
    ),
  )
}

function padded(length: number, number: (moment: Moment) => number): Part {
  return length === 1 ? (moment) => String(number(moment)) : (moment) => twoDigits(number(moment))
}

function halfOfDay(code: string): Part {
  const [morning = '', afternoon = ''] = code.split('/')
  // 43200 seconds is noon, which already belongs to the afternoon.
  return ({ seconds }) => (seconds < 43200 ? morning : afternoon)
}

function elapsedPart(unit: string, width: number): Part {
  const seconds = unit === 'h' ? 3600 : unit === 'm' ? 60 : 1
  // Counts on past a day or an hour: serial 1.5 shows 36 for hours and 2160 for minutes.
  return ({ elapsed }) => String(Math.floor(elapsed / seconds)).padStart(width, '0')
}

function hourPart(length: number, twelveHours: boolean): Part {
  return padded(length, ({ seconds }) => {
    const hour = Math.floor(seconds / 3600)
    // Gives 12 for hours 0 and 12, and 1 for 13.
    return twelveHours ? ((hour + 11) % 12) + 1 : hour
  })
}

/** What a run of each letter shows. */
const LETTERS: Readonly<Record<DateLetter, (length: number, names: Language, twelveHours: boolean) => Part>> = {
  y: (length) => (length > 2 ? ({ year }) => String(year) : ({ year }) => twoDigits(year % 100)),
  m(length, { months, shortMonths }) {
    // One or two letters give the number, three the short name, five the first letter, and other
    // lengths the full name. Months count from 1, the lists from 0.
    if (length < 3) return padded(length, ({ month }) => month)
    if (length === 3) return ({ month }) => shortMonths[month - 1]!
    if (length === 5) return ({ month }) => months[month - 1]!.charAt(0)
    return ({ month }) => months[month - 1]!
  },
  d(length, { weekdays, shortWeekdays }) {
    if (length < 3) return padded(length, ({ day }) => day)
    return length === 3 ? ({ weekday }) => shortWeekdays[weekday]! : ({ weekday }) => weekdays[weekday]!
  },
  a: (length, { weekdays, bareWeekdays }) =>
    length === 3 ? ({ weekday }) => bareWeekdays[weekday]! : ({ weekday }) => weekdays[weekday]!,
  h: (length, _, twelveHours) => hourPart(length, twelveHours),
  s: (length) => padded(length, ({ seconds }) => seconds % 60),
  // The Buddhist era is 543 years ahead: 2024 shows as 2567, or as 67 in the short form.
  b: (length) => (length > 2 ? ({ year }) => String(year + 543) : ({ year }) => twoDigits((year + 543) % 100)),
  g:
    (length, { tag }) =>
    (moment) =>
      eraOf(moment, tag).names[Math.min(length, 3) - 1]!,
  e: (length, { tag }) => padded(length, (moment) => eraOf(moment, tag).year),
}
