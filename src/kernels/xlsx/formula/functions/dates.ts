/*
 * Calculates with dates as serial numbers, whose whole part is the day and whose fraction is the
 * time. Functions that need the calendar go from a serial to year, month and day by `dayOf` and
 * back by `serialOf`, both in the workbook's date system. These two throw an error value outside
 * of the calendar, which `callFunction` turns into the result, so callers don't check for it.
 * Working days are counted apart from this, by stepping weekdays from one known day.
 */
import { dateFromSerial, regionOf, serialFromDate } from '@/text/numbers'
import { recognizeDateTimeInput } from '@/spreadsheet/session/model'
import { type CellError, type Scalar } from '../../store'
import { type Evaluation, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell, plain } from './definition'

interface Day {
  readonly year: number
  readonly month: number
  readonly day: number
  readonly weekday: number
}

/** The day of a serial number in the workbook's date system; throws outside of the calendar. */
export function dayOf(e: Evaluation, serial: number): Day {
  const day = dateFromSerial(serial, e.workbook.content.locale.dateSystem)
  if (!day) throw NUMBER_ERROR
  return day
}

/**
 * Callers also pass a month of 0 or beyond 12 and a day of 0, and rely on `serialFromDate` to
 * carry these over into the neighbouring month or year.
 */
export function serialOf(e: Evaluation, year: number, month: number, day: number): number {
  return checkedSerial(serialFromDate(year, month, day, calendarOf(e)))
}

const calendarOf = (e: Evaluation) => e.workbook.content.locale.dateSystem

function checkedSerial(serial: number): number {
  if (serial < 0 || serial > 2_958_465) throw NUMBER_ERROR
  return serial
}

/**
 * Months count from 1 here but from 0 in `Date.UTC`, so day 0 of `month` is the last day of the
 * month meant. The calendar repeats every 400 years, so the year is moved to between 2000 and
 * 2399, which also avoids the special reading of years 0 to 99: 1900 becomes 2300 and February
 * gets 28 days.
 */
export const daysInMonth = (year: number, month: number) =>
  new Date(Date.UTC(2000 + (((year % 400) + 400) % 400), month, 0)).getUTCDate()
const isLeap = (year: number) => daysInMonth(year, 2) === 29

function date(e: Evaluation, year: number, month: number, day: number): Value {
  const whole = Math.trunc(year)
  // Years below 1900 count on from 1900, so 24 means 1924.
  if (whole < 0 || whole > 9999) return NUMBER_ERROR
  // Days count from the month's first, so that the calendar's false leap day is one of them.
  const serial = serialFromDate(whole < 1900 ? whole + 1900 : whole, Math.trunc(month), 1, calendarOf(e))
  // The range is checked only after the days are added. A day may lie outside of its month: day 35
  // of January gives 4 February.
  return checkedSerial(serial + Math.trunc(day) - 1)
}

/** The same day so many months on, or the month's last one. */
export function addMonths(e: Evaluation, serial: number, months: number): number {
  const { year, month, day } = dayOf(e, serial)
  // Months are counted from year 0 so that whole years can be split off again, also for negative
  // steps. 31 January 2024 plus 1 gives 24289, which is February 2024, and the day is cut to 29.
  const place = year * 12 + month - 1 + Math.trunc(months)
  const [nextYear, nextMonth] = [Math.floor(place / 12), (((place % 12) + 12) % 12) + 1]
  return serialOf(e, nextYear, nextMonth, Math.min(day, daysInMonth(nextYear, nextMonth)))
}

/**
 * Rounding can reach a full day, as 0.999999 does with 86,400 seconds; the remainder turns that
 * into 0, so that no hour 24 comes out.
 */
const seconds = (serial: number) => Math.round((serial - Math.floor(serial)) * 86_400) % 86_400

function weekday(e: Evaluation, serial: number, kind = 1): Value {
  // Counts from Sunday as 0. Kind 2 turns Sunday into 7 and Monday into 1; kinds 11 to 17 begin
  // the week with Monday to Sunday in turn.
  const sunday = dayOf(e, serial).weekday
  const type = Math.trunc(kind)
  if (type === 1) return sunday + 1
  if (type === 2) return ((sunday + 6) % 7) + 1
  if (type === 3) return (sunday + 6) % 7
  return type >= 11 && type <= 17 ? ((sunday - (type - 10) + 7) % 7) + 1 : NUMBER_ERROR
}

function isoWeek(e: Evaluation, serial: number): number {
  const day = Math.floor(serial)
  // The calendar's first day belongs to the year before it.
  if (day >= 0 && day < 2) return 52
  // A week belongs to the year that its Thursday lies in. Friday, 1 January 2021 leads to
  // Thursday, 31 December 2020, which is 365 days after that year's start and so in week 53.
  const thursday = day - ((dayOf(e, day).weekday + 6) % 7) + 3
  return Math.floor((thursday - serialOf(e, dayOf(e, thursday).year, 1, 1)) / 7) + 1
}

function weekNumber(e: Evaluation, serial: number, kind = 1): Value {
  const type = Math.trunc(kind)
  if (type === 21) return isoWeek(e, serial)
  // The weekday that a week begins with, from Sunday as 0; -1 marks an unknown kind.
  const first = type === 1 ? 0 : type === 2 ? 1 : type >= 11 && type <= 17 ? (type - 10) % 7 : -1
  if (first < 0) return NUMBER_ERROR
  const newYear = serialOf(e, dayOf(e, serial).year, 1, 1)
  // Days of the first week that lie before 1 January. When the year begins on a Wednesday and
  // weeks on Sunday, this is 3, so 5 January gives (4 + 3) / 7 + 1, which is week 2.
  const before = (dayOf(e, newYear).weekday - first + 7) % 7
  return Math.floor((Math.floor(serial) - newYear + before) / 7) + 1
}

/** Days between two dates where each month has 30, as bonds count them. */
export function days360(one: Day, other: Day, isEuropean: boolean): number {
  let [from, to] = [one.day, other.day]
  if (isEuropean) {
    ;[from, to] = [Math.min(30, from), Math.min(30, to)]
  } else {
    // The order matters: the end is cut to 30 only once the start has become 30. 31 January to 31
    // March gives 60 days, but 29 January to 31 March gives 62.
    if (one.month === 2 && from === daysInMonth(one.year, 2)) from = 30
    if (from === 31) from = 30
    if (to === 31 && from >= 30) to = 30
  }
  return (other.year - one.year) * 360 + (other.month - one.month) * 30 + to - from
}

/** The share of a year between two dates, by one of the five usual counts of days. */
export function yearFraction(e: Evaluation, start: number, end: number, basis = 0): number {
  // The order of the two dates makes no difference, and times of day are dropped.
  const [from, to] = [Math.min(start, end), Math.max(start, end)].map(Math.floor) as [number, number]
  const [one, other] = [dayOf(e, from), dayOf(e, to)]
  switch (Math.trunc(basis)) {
    case 0:
      return days360(one, other, false) / 360
    case 1: {
      // True for spans of at most one year, up to the same day of the next year. These divide by
      // 365 or 366, longer ones by an average.
      const isWithinYear =
        other.year === one.year ||
        (other.year === one.year + 1 &&
          (other.month < one.month || (other.month === one.month && other.day <= one.day)))
      if (isWithinYear) {
        // Gives -1 for a year without a leap day. When the span crosses a new year, the leap day
        // itself must lie within it, not just a leap year.
        const leapDay = (year: number) => (isLeap(year) ? serialOf(e, year, 2, 29) : -1)
        const hasLeapDay =
          one.year === other.year
            ? isLeap(one.year)
            : [one.year, other.year].some((year) => leapDay(year) >= from && leapDay(year) <= to)
        return (to - from) / (hasLeapDay ? 366 : 365)
      }
      // The average length of all calendar years touched: for 2020 to 2022 that is 1096 / 3 days.
      const years = other.year - one.year + 1
      return (to - from) / ((serialOf(e, other.year + 1, 1, 1) - serialOf(e, one.year, 1, 1)) / years)
    }
    case 2:
      return (to - from) / 360
    case 3:
      return (to - from) / 365
    case 4:
      return days360(one, other, true) / 360
    default:
      throw NUMBER_ERROR
  }
}

/** Which weekdays are free, from Sunday on, by a number or a text such as "0000011" that begins with Monday. */
function freeDays(value: Scalar): boolean[] | CellError {
  if (typeof value === 'string') {
    if (!/^[01]{7}$/.test(value)) return VALUE_ERROR
    const fromMonday = [...value].map((digit) => digit === '1')
    // The text begins with Monday but the result with Sunday, so the last digit moves to the
    // front. "0000011" frees the first and last places, Sunday and Saturday.
    return [fromMonday[6]!, ...fromMonday.slice(0, 6)]
  }
  const kind = Math.trunc(Number(value ?? 1))
  const days = Array<boolean>(7).fill(false)
  if (kind >= 1 && kind <= 7) {
    // Kind 1 frees places 6 and 0, Saturday and Sunday, and each further kind moves the pair on by
    // a day. Kinds 11 to 17 free a single day, from Sunday on.
    days[(kind + 5) % 7] = true
    days[(kind + 6) % 7] = true
  } else if (kind >= 11 && kind <= 17) days[kind - 11] = true
  else return NUMBER_ERROR
  return days
}

/**
 * A set of whole days, so that a holiday listed twice is taken off only once.
 */
function holidaysOf(e: Evaluation, value: Value | undefined): Set<number> {
  const days = new Set<number>()
  if (value !== undefined && value !== null) e.numbers([value], (day) => days.add(Math.floor(day)))
  return days
}

function workingDays(e: Evaluation, start: number, end: number, weekend: Scalar, holidays?: Value): Value {
  const free = freeDays(weekend)
  if (!Array.isArray(free)) return free
  const off = holidaysOf(e, holidays)
  const [from, to] = [Math.min(start, end), Math.max(start, end)].map(Math.floor) as [number, number]
  const first = dayOf(e, from).weekday
  // Whole weeks are counted at once, and only the up to six days left over are looked at one by
  // one. From a Monday to the Wednesday of the next week, with Saturday and Sunday free, this
  // gives 5 + 3 = 8.
  const weeks = Math.floor((to - from + 1) / 7)
  let count = weeks * free.filter((one) => !one).length
  for (let day = from + weeks * 7; day <= to; day++) if (!free[(first + day - from) % 7]) count++
  // A holiday on a free weekday was never counted, so it must not be taken off.
  for (const day of off) if (day >= from && day <= to && !free[(first + day - from) % 7]) count--
  // Subtracting from 0 instead of negating keeps an empty count from becoming -0.
  return start <= end ? count : 0 - count
}

function workingDay(e: Evaluation, start: number, days: number, weekend: Scalar, holidays?: Value): Value {
  const free = freeDays(weekend)
  if (!Array.isArray(free)) return free
  // With all weekdays free the loop below would never find a day to count.
  if (!free.includes(false)) return VALUE_ERROR
  const off = holidaysOf(e, holidays)
  const step = days < 0 ? -1 : 1
  let day = Math.floor(start)
  let weekdayNow = dayOf(e, day).weekday
  // The start itself isn't counted, and with 0 days it is returned as it is, even when free. Each
  // step is charged, since long holidays or distances make the loop long.
  for (let left = Math.abs(Math.trunc(days)); left > 0;) {
    day += step
    weekdayNow = (weekdayNow + step + 7) % 7
    e.spend(1)
    if (day < 0) return NUMBER_ERROR
    if (!free[weekdayNow] && !off.has(day)) left--
  }
  return day
}

function dateDifference(e: Evaluation, start: number, end: number, unit: string): Value {
  if (start > end) return NUMBER_ERROR
  const [one, other] = [dayOf(e, start), dayOf(e, end)]
  // A month that isn't complete yet doesn't count: 31 January to 28 February gives 0.
  const months = (other.year - one.year) * 12 + other.month - one.month - (other.day < one.day ? 1 : 0)
  switch (unit.toUpperCase()) {
    case 'Y':
      return Math.floor(months / 12)
    case 'M':
      return months
    case 'D':
      return Math.floor(end) - Math.floor(start)
    case 'YM':
      return months % 12
    case 'MD':
      return other.day >= one.day
        ? other.day - one.day
        : Math.floor(end) - serialOf(e, other.year, other.month - 1, one.day)
    case 'YD': {
      // Counts from the last anniversary of the start. For 10 November 2023 to 10 February 2024
      // that is still the one in 2023, 92 days before.
      const isBefore = other.month < one.month || (other.month === one.month && other.day < one.day)
      return Math.floor(end) - serialOf(e, isBefore ? other.year - 1 : other.year, one.month, one.day)
    }
    default:
      return NUMBER_ERROR
  }
}

function dateValue(e: Evaluation, text: string): number {
  const { locale } = e.workbook.content
  // The text is read by the workbook's region and clock, not by those of the machine.
  const found = recognizeDateTimeInput(text.trim(), {
    today: new Date(e.workbook.clock.localNow),
    dateSystem: locale.dateSystem,
    region: regionOf(locale.locale),
  })
  if (!found) throw VALUE_ERROR
  return found.value
}

/**
 * The clock counts milliseconds, and the offset turns its days into serials. The two offsets
 * differ by 1,462, so the same moment has a smaller number in a workbook that counts from 1904.
 */
const today = (e: Evaluation) => {
  const days = e.workbook.clock.localNow / 86_400_000
  return days + (e.workbook.content.locale.dateSystem === 1904 ? 24_107 : 25_569)
}

const part = (read: (day: Day) => number) => inCell('n', (e, serial: number) => read(dayOf(e, serial)))
/**
 * Needs only the fraction and so no date system. Negative serials are refused here because
 * `seconds` would give them a time as well: -0.25 would read as 0.75.
 */
const time = (read: (seconds: number) => number) =>
  plain('n', (serial: number) => (serial < 0 ? NUMBER_ERROR : read(seconds(serial))))

export const DATES: FunctionTable = {
  DATE: inCell('nnn', date),
  DATEVALUE: inCell('s', (e, text: string) => Math.floor(dateValue(e, text))),
  TIMEVALUE: inCell('s', (e, text: string) => dateValue(e, text) % 1),
  TIME: plain('nnn', (hour: number, minute: number, second: number) => {
    // Parts may exceed their usual range or be negative as long as the sum isn't: 25 hours give
    // 1/24, and 1 hour with -30 minutes gives half an hour.
    const total = Math.trunc(hour) * 3600 + Math.trunc(minute) * 60 + Math.trunc(second)
    return total < 0 ? NUMBER_ERROR : (total % 86_400) / 86_400
  }),
  YEAR: part(({ year }) => year),
  MONTH: part(({ month }) => month),
  DAY: part(({ day }) => day),
  HOUR: time((all) => Math.floor(all / 3600)),
  MINUTE: time((all) => Math.floor(all / 60) % 60),
  SECOND: time((all) => all % 60),
  EDATE: inCell('nn', addMonths),
  EOMONTH: inCell('nn', (e, serial: number, months: number) => {
    // Day 0 of the month after the one asked for is the last day of that one, so no month length
    // is needed.
    const { year, month } = dayOf(e, serial)
    return serialOf(e, year, month + Math.trunc(months) + 1, 0)
  }),
  WEEKDAY: inCell('n|n', weekday),
  WEEKNUM: inCell('n|n', weekNumber),
  ISOWEEKNUM: inCell('n', isoWeek),
  DAYS: plain('nn', (end: number, start: number) => Math.floor(end) - Math.floor(start)),
  DAYS360: inCell('nn|b', (e, start: number, end: number, isEuropean = false) =>
    days360(dayOf(e, start), dayOf(e, end), isEuropean),
  ),
  YEARFRAC: inCell('nn|n', yearFraction),
  DATEDIF: inCell('nns', dateDifference),
  NETWORKDAYS: inCell('nn|r', (e, start: number, end: number, holidays?: Value) =>
    workingDays(e, start, end, 1, holidays),
  ),
  'NETWORKDAYS.INTL': inCell('nn|vr', (e, start: number, end: number, weekend: Scalar = 1, holidays?: Value) =>
    workingDays(e, start, end, weekend, holidays),
  ),
  WORKDAY: inCell('nn|r', (e, start: number, days: number, holidays?: Value) =>
    workingDay(e, start, days, 1, holidays),
  ),
  'WORKDAY.INTL': inCell('nn|vr', (e, start: number, days: number, weekend: Scalar = 1, holidays?: Value) =>
    workingDay(e, start, days, weekend, holidays),
  ),
  NOW: inCell('', today, { isVolatile: true }),
  TODAY: inCell('', (e) => Math.floor(today(e)), { isVolatile: true }),
}
