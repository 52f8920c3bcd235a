import { dateFromSerial, tokenizeNumberFormatSection } from '@/text/numbers'
import type { EditorI18n } from '@/ui/base'
import type { CellValue } from '../../session'

/** A value of a column, as the kernel lists it. */
export interface ColumnValue {
  readonly value: CellValue
  readonly count: number
  readonly numberFormats: readonly string[]
}

export interface FilterDate {
  readonly year: number
  readonly month: number
  readonly day: number
}

export interface FilterOption {
  /** Null stands for all blank cells. */
  readonly value: CellValue
  /** Cells that hold it. */
  readonly count: number
  /** When all these cells show it as the same date. */
  readonly date?: FilterDate
  /** When all these cells have the same. */
  readonly numberFormat?: string
}

export type DateSystem = 1900 | 1904

const pad = (number: number, length: number) => String(number).padStart(length, '0')
/** ISO 8601, so that texts sort as dates. */
export const dateText = ({ year, month, day }: FilterDate) => `${pad(year, 4)}-${pad(month, 2)}-${pad(day, 2)}`

/** A month from 1 to 12 as the reader calls it. */
export const monthName = (i18n: Pick<EditorI18n, 'date'>, month: number) =>
  i18n.date(new Date(2000, month - 1), { month: 'long' })

const dateFormats = new Map<string, boolean>()
function isDateFormat(format: string): boolean {
  let isDate = dateFormats.get(format)
  if (isDate === undefined) {
    const { isDate: hasDateParts } = tokenizeNumberFormatSection(format.split(';')[0]!)
    const plain = format.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '')
    dateFormats.set(format, (isDate = hasDateParts && /[yd]/i.test(plain)))
  }
  return isDate
}

/** The date that a value reads as: a serial with a date's format, or an ISO text that names a real day. */
export function recogniseFilterDate(
  value: CellValue,
  numberFormat: string | undefined,
  system: DateSystem = 1900,
): FilterDate | undefined {
  if (typeof value === 'number') {
    if (!isDateFormat(numberFormat ?? 'General')) return undefined
    const found = dateFromSerial(value, system)
    return found && { year: found.year, month: found.month, day: found.day }
  }
  const [, ...parts] = (typeof value === 'string' && /^(\d{4})-(\d\d)-(\d\d)$/.exec(value)) || []
  if (!parts.length) return undefined
  const [year, month, day] = parts.map(Number) as [number, number, number]
  const time = new Date(Date.UTC(2000, month - 1, day))
  time.setUTCFullYear(year, month - 1, day)
  return time.toISOString().slice(0, 10) === value ? { year, month, day } : undefined
}

/** Texts that differ in case alone are one value, as they are for the filter. */
export const optionKey = (value: CellValue) => (typeof value === 'string' ? `"${value.toLowerCase()}` : value)

function optionOf({ value, count, numberFormats }: ColumnValue, system: DateSystem): FilterOption {
  const [numberFormat] = numberFormats
  // Most values of long columns are plain numbers.
  if (typeof value === 'number' && !numberFormats.some(isDateFormat)) {
    return numberFormat === 'General' || numberFormats.length > 1 ? { value, count } : { value, count, numberFormat }
  }
  const dates = numberFormats.map((format) => recogniseFilterDate(value, format, system))
  const date = dates.every(Boolean) ? dates[0] : undefined
  return {
    value,
    count,
    ...(date && { date }),
    ...(numberFormats.length === 1 && numberFormat !== 'General' && { numberFormat }),
  }
}

/** Beyond so many texts the order of letters has to do: finer rules would take seconds. */
const MOST_COLLATED = 20_000

/** What can be chosen in a column of so many data rows: numbers, then texts, then blank cells. */
export function collectFilterOptions(
  values: readonly ColumnValue[],
  rowCount: number,
  system: DateSystem = 1900,
): readonly FilterOption[] {
  const numbers: FilterOption[] = []
  const texts = new Map<string, FilterOption>()
  let blanks = Math.max(0, rowCount)
  for (const one of values) {
    blanks -= one.count
    const option = optionOf(one, system)
    if (typeof one.value === 'number') {
      numbers.push(option)
      continue
    }
    const key = String(one.value).toLowerCase()
    const same = texts.get(key)
    texts.set(key, same ? { ...same, count: same.count + one.count } : option)
  }
  numbers.sort((one, other) => (one.value as number) - (other.value as number))
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  const order = texts.size > MOST_COLLATED ? (one: string, other: string) => (one < other ? -1 : 1) : compare
  const sorted = [...texts].sort(([one], [other]) => order(one, other)).map(([, option]) => option)
  return [...numbers, ...sorted, ...(blanks > 0 ? [{ value: null, count: blanks }] : [])]
}

export const DATE_PERIODS = [
  'today',
  'yesterday',
  'thisWeek',
  'lastWeek',
  'thisMonth',
  'lastMonth',
  'thisQuarter',
  'thisYear',
  'yearToDate',
] as const
export type DatePeriod = (typeof DATE_PERIODS)[number]

/** First day of a period, and the first day after it, as ISO texts. Weeks begin on Monday. */
export function datePeriodRange(period: DatePeriod, today: FilterDate): readonly [start: string, end: string] {
  const { year, month, day } = today
  const at = (atYear: number, atMonth: number, atDay: number) =>
    new Date(Date.UTC(atYear, atMonth - 1, atDay)).toISOString().slice(0, 10)
  const monday = day - ((new Date(Date.UTC(year, month - 1, day)).getUTCDay() + 6) % 7)
  const quarter = month - ((month - 1) % 3)
  return {
    today: [at(year, month, day), at(year, month, day + 1)],
    yesterday: [at(year, month, day - 1), at(year, month, day)],
    thisWeek: [at(year, month, monday), at(year, month, monday + 7)],
    lastWeek: [at(year, month, monday - 7), at(year, month, monday)],
    thisMonth: [at(year, month, 1), at(year, month + 1, 1)],
    lastMonth: [at(year, month - 1, 1), at(year, month, 1)],
    thisQuarter: [at(year, quarter, 1), at(year, quarter + 3, 1)],
    thisYear: [at(year, 1, 1), at(year + 1, 1, 1)],
    yearToDate: [at(year, 1, 1), at(year, month, day + 1)],
  }[period] as [string, string]
}
