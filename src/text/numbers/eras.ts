import type { CalendarDate } from './dates'

interface Era {
  /** First day, as year × 10000 + month × 100 + day. */
  readonly from: number
  /** The year before the era's first. */
  readonly offset: number
  /** Written with one, two and three "g". */
  readonly names: readonly [string, string, string]
}

const JAPANESE: readonly Era[] = [
  { from: 20190501, offset: 2018, names: ['R', '令', '令和'] },
  { from: 19890108, offset: 1988, names: ['H', '平', '平成'] },
  { from: 19261225, offset: 1925, names: ['S', '昭', '昭和'] },
  { from: 19120730, offset: 1911, names: ['T', '大', '大正'] },
  { from: 18680125, offset: 1867, names: ['M', '明', '明治'] },
]

const REPUBLIC: readonly Era[] = [{ from: 19120101, offset: 1911, names: ['民', '民國', '中華民國'] }]

/** The name and year that "g" and "e" show. Languages that count no eras give the year of the common one. */
export function eraOf({ year, month, day }: CalendarDate, language: string): { names: Era['names']; year: number } {
  const eras = language.startsWith('ja') ? JAPANESE : /^zh-(?:TW|Hant)/.test(language) ? REPUBLIC : []
  const date = year * 10000 + month * 100 + day
  const era = eras.find(({ from }) => date >= from)
  return era ? { names: era.names, year: year - era.offset } : { names: ['', '', ''], year }
}
