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

/** The day that a typed text names, when it is written as the control writes days: "2026-05-04". */
export function typedControlDay(typed: string, date: ControlDate): string | undefined {
  const text = typed.trim()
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
  return undefined
}
