import type { ControlDate } from '../records/annotation'

/** A day as a date control writes it; the reader's usual way without a format. Words follow the control's language. */
export function formatControlDate(day: Date, { format, language }: ControlDate, locale: string): string {
  const word = (options: Intl.DateTimeFormatOptions, type: Intl.DateTimeFormatPartTypes) =>
    new Intl.DateTimeFormat(language ?? locale, { ...options, timeZone: 'UTC' })
      .formatToParts(day)
      .find((part) => part.type === type)!.value
  if (!format) return new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeZone: 'UTC' }).format(day)
  // Some languages change a month's name beside its day.
  const numbered = /(?<!d)d{1,2}(?!d)/.test(format) && ({ day: 'numeric' } as const)
  return format.replace(/'([^']*)'|y+|M+|d+/g, (token, quoted: string | undefined) => {
    if (quoted !== undefined) return quoted
    const [year, month, date] = [day.getUTCFullYear(), day.getUTCMonth() + 1, day.getUTCDate()].map(String)
    if (token[0] === 'y') return token.length > 2 ? year!.padStart(4, '0') : year!.slice(-2)
    if (token[0] === 'M') {
      if (token.length < 3) return month!.padStart(token.length, '0')
      return word({ ...numbered, month: token.length === 3 ? 'short' : 'long' }, 'month')
    }
    if (token.length < 3) return date!.padStart(token.length, '0')
    return word({ weekday: token.length === 3 ? 'short' : 'long' }, 'weekday')
  })
}

/** Whether people write a month's number before the day's there. */
function isMonthFirst({ format = '', language = 'en-US' }: ControlDate): boolean {
  if (/(?<!M)M{1,2}(?!M)/.test(format)) return /M.*d/.test(format)
  const parts = new Intl.DateTimeFormat(language).formatToParts().map(({ type }) => type)
  return parts.indexOf('month') < parts.indexOf('day')
}

/** The number of a month that is written as a word, from 0. */
function monthNamed(word: string, { language }: ControlDate): number {
  const isNamed = (month: number) =>
    ['d MMMM', 'd MMM', 'MMMM'].some((format) => {
      const day = new Date(Date.UTC(2026, month))
      const name = formatControlDate(day, { format, ...(language && { language }) }, 'en-US')
      return name.toLowerCase().match(/\p{L}+/u)?.[0] === word
    })
  return Array.from({ length: 12 }, (_, month) => month).findIndex(isNamed)
}

/** The day that a text names by three words or numbers, one of them a whole year: "17.11.1958", "Nov 17, 1958". */
function usualDay(text: string, date: ControlDate): Date | undefined {
  const parts = text.toLowerCase().match(/\d+|\p{L}+/gu) ?? []
  const year = parts.findIndex((part) => /^\d{4}$/.test(part))
  if (parts.length !== 3 || year < 0 || year === 1) return undefined
  const others = parts.filter((_, index) => index !== year)
  const word = others.findIndex((part) => !/^\d/.test(part))
  const isTurned = word < 0 ? year === 0 || (!text.includes('.') && isMonthFirst(date)) : word === 0
  let [day, month] = (isTurned ? others.reverse() : others) as [string, string]
  // Where a language has the month first, others still write "17/11".
  if (year === 2 && Number(month) > 12) [day, month] = [month, day]
  const monthIndex = word < 0 ? Number(month) - 1 : monthNamed(month, date)
  const found = new Date(Date.UTC(Number(parts[year]), monthIndex, Number(day)))
  return found.getUTCMonth() === monthIndex ? found : undefined
}

/** Of a day in short numbers, the year is written out where it stands last: "1.6.25" means 2025 and "3/4/61" 1961. */
function withWholeYear(text: string, { format = '', language = 'en-US' }: ControlDate): string {
  const [, day, , year] = /^(\d{1,2}([./-]) ?\d{1,2}\2 ?)(\d\d)$/.exec(text) ?? []
  if (day === undefined || year === undefined || /y.*d/.test(format)) return text
  const parts = new Intl.DateTimeFormat(language).formatToParts().map(({ type }) => type)
  return parts.indexOf('year') < parts.indexOf('day') ? text : `${day}${Number(year) < 30 ? 20 : 19}${year}`
}

/** The day that a typed text names, written as the control writes days or in another usual way: "2026-05-04". */
export function typedControlDay(typed: string, date: ControlDate): string | undefined {
  const text = withWholeYear(typed.trim(), date)
  const numbers = (text.match(/\d+/g) ?? []).map(Number)
  const year = numbers.find((number) => number > 999 && number < 10_000)
  if (!date.format || year === undefined) return undefined
  for (const number of numbers.filter((one) => one > 0 && one <= 31)) {
    for (let month = 0; month < 12; month++) {
      const day = new Date(Date.UTC(year, month, number))
      const isReal = day.getUTCMonth() === month
      if (isReal && formatControlDate(day, date, date.language ?? 'en-US') === text)
        return day.toISOString().slice(0, 10)
    }
  }
  return usualDay(text, date)?.toISOString().slice(0, 10)
}
