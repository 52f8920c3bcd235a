import type { DateSystem } from './locale'

/** A calendar day of a serial number. `month` and `day` count from 1, `weekday` from 0, Sunday. */
export interface CalendarDate {
  readonly year: number
  readonly month: number
  readonly day: number
  readonly weekday: number
}

export const ENGLISH_MONTHS: readonly string[] =
  'January February March April May June July August September October November December'.split(' ')

/** The last day that spreadsheets show, 9999-12-31, in each date system. */
const LAST_DAY = { 1900: 2958465, 1904: 2957003 } as const

/** Days from 1970-01-01 back to day 0 of each system; the 1900 system counts a 29 February 1900 that never was. */
const EPOCH = { 1900: 25569, 1904: 24107 } as const

/**
 * The day of a serial number's whole part, or nothing outside the calendar. In the 1900 system day 0 is "January 0"
 * and day 60 the false 29 February; the days before it keep the weekdays that spreadsheets give them.
 */
export function dateFromSerial(serial: number, system: DateSystem = 1900): CalendarDate | undefined {
  const day = Math.floor(serial)
  if (!(day >= 0 && day <= LAST_DAY[system])) return undefined
  if (system === 1904) return civilDate(day - EPOCH[1904], (day + 5) % 7)
  const weekday = (day + 6) % 7
  if (day === 0) return { year: 1900, month: 1, day: 0, weekday }
  if (day === 60) return { year: 1900, month: 2, day: 29, weekday }
  return civilDate(day < 60 ? day - EPOCH[1900] + 1 : day - EPOCH[1900], weekday)
}

/**
 * The serial number of a day. `month` and `day` may lie outside their ranges and carry over, as formulas use them.
 * In the 1900 system dates before 1900-03-01 take the numbers below the false leap day.
 */
export function serialFromDate(year: number, month: number, day: number, system: DateSystem = 1900): number {
  if (system === 1900 && year === 1900 && month === 2 && day === 29) return 60
  const years = Math.floor((month - 1) / 12)
  const serial = civilDays(year + years, month - 12 * years) + day - 1 + EPOCH[system]
  return system === 1900 && serial < 61 ? serial - 1 : serial
}

/** Days from 1970-01-01 to the first of a month. */
function civilDays(year: number, month: number): number {
  const shiftedYear = month <= 2 ? year - 1 : year
  const era = Math.floor(shiftedYear / 400)
  const yearOfEra = shiftedYear - era * 400
  const dayOfYear = Math.floor((153 * (month > 2 ? month - 3 : month + 9) + 2) / 5)
  return era * 146097 + yearOfEra * 365 + Math.floor(yearOfEra / 4) - Math.floor(yearOfEra / 100) + dayOfYear - 719468
}

function civilDate(days: number, weekday: number): CalendarDate {
  // Years begin in March here, so that the leap day ends them; an era has 146097 days.
  const shifted = days + 719468
  const era = Math.floor(shifted / 146097)
  const dayOfEra = shifted - era * 146097
  const yearOfEra = Math.floor(
    (dayOfEra - Math.floor(dayOfEra / 1460) + Math.floor(dayOfEra / 36524) - Math.floor(dayOfEra / 146096)) / 365,
  )
  const dayOfYear = dayOfEra - (365 * yearOfEra + Math.floor(yearOfEra / 4) - Math.floor(yearOfEra / 100))
  const shiftedMonth = Math.floor((5 * dayOfYear + 2) / 153)
  const month = shiftedMonth < 10 ? shiftedMonth + 3 : shiftedMonth - 9
  return {
    year: yearOfEra + era * 400 + (month <= 2 ? 1 : 0),
    month,
    day: dayOfYear - Math.floor((153 * shiftedMonth + 2) / 5) + 1,
    weekday,
  }
}
