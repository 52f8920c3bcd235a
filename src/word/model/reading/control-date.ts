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
