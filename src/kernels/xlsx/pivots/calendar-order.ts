import type { CellValue } from '@/spreadsheet/session/model'

/** Names of the months and of the days of the week in a language, each list in its order. */
const readLists = (language: string) =>
  (['short', 'long'] as const).flatMap((length) => {
    const names = (count: number, options: Intl.DateTimeFormatOptions, date: (index: number) => number) => {
      const format = new Intl.DateTimeFormat(language, { ...options, timeZone: 'UTC' })
      return Array.from({ length: count }, (_, index) => format.format(date(index)).toLowerCase())
    }
    return [
      names(12, { month: length }, (index) => Date.UTC(2023, index, 1)),
      // The first of January 2023 was a Sunday.
      names(7, { weekday: length }, (index) => Date.UTC(2023, 0, 1 + index)),
    ]
  })

const known = new Map<string, readonly (readonly string[])[]>()

/** Everywhere known, beside those of the workbook's own language. */
const LANGUAGES = ['en', 'zh-CN']

function listsFor(locale: string): readonly (readonly string[])[] {
  const lists = known.get(locale) ?? [...new Set([...LANGUAGES, locale])].flatMap(readLists)
  known.set(locale, lists)
  return lists
}

/** The order of items that are all months or all days of the week; undefined for others, which follow the alphabet. */
export function calendarOrder(items: Iterable<CellValue>, locale: string): readonly CellValue[] | undefined {
  const texts = new Map<string, CellValue>()
  for (const item of items) {
    if (item === null) continue
    if (typeof item !== 'string' || texts.size > 12) return undefined
    texts.set(item.toLowerCase(), item)
  }
  const list =
    texts.size > 1
      ? listsFor(locale).find((names) => [...texts.keys()].every((text) => names.includes(text)))
      : undefined
  return list?.flatMap((name) => texts.get(name) ?? [])
}
