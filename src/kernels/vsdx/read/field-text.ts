/*
 * Turns the stored value of a text field into the words shown for it. Dates and plain numbers both
 * pass through one serial number, which is then formatted either by a date picture or by digits
 * and a unit. Text that yields no serial comes back unchanged.
 */
import { formatSpreadsheetValue, serialFromDate } from '@/text/numbers'

/** Lengths are stored in inches, angles in radians. */
const UNITS: Readonly<Record<string, readonly [perStored: number, name: string]>> = {
  IN: [1, 'in.'],
  FT: [1 / 12, 'ft.'],
  YD: [1 / 36, 'yd.'],
  MI: [1 / 63_360, 'mi.'],
  MM: [25.4, 'mm'],
  CM: [2.54, 'cm'],
  M: [0.0254, 'm'],
  KM: [0.000_025_4, 'km'],
  PT: [72, 'pt.'],
  DEG: [180 / Math.PI, 'deg.'],
}

const SHORT_DATE = 'M/d/yyyy'
const LONG_DATE = 'dddd, MMMM d, yyyy'

/** The picture of a date behind a format such as "{{M/d/yyyy}}", "ddddd" or "{<201>}"; nothing for other formats. */
function datePicture(format: string): string | undefined {
  const given = /^\{\{(.*)\}\}$/.exec(format)?.[1]
  if (given !== undefined) return given
  // Only number 201 gives the long date; other numbers in this form give the short one.
  if (/^\{<\d+>\}$/.test(format)) return format === '{<201>}' ? LONG_DATE : SHORT_DATE
  return { ddddd: SHORT_DATE, dddddd: LONG_DATE, c: SHORT_DATE }[format.toLowerCase()]
}

function serialOf(value: string): number | undefined {
  const [, year, month, day, hours = 0, minutes = 0, seconds = 0] =
    /^(\d{4})-(\d\d)-(\d\d)(?:T(\d\d):(\d\d)(?::(\d\d))?)?/.exec(value) ?? []
  // Blank text is ruled out first, since Number('') is 0 and would show as a number.
  if (year === undefined) return value.trim() === '' || Number.isNaN(Number(value)) ? undefined : Number(value)
  // The time is a share of a day: T06:00 adds 0.25.
  const time = (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400
  return serialFromDate(Number(year), Number(month), Number(day)) + time
}

/** What a field of a text shows for its value. */
export function fieldText(value: string, format = '', unit = ''): string {
  if (unit === 'STR') return value
  const picture = datePicture(format) ?? (unit === 'DATE' ? SHORT_DATE : undefined)
  const serial = serialOf(value)
  if (serial === undefined) return value
  if (picture !== undefined) {
    const code = picture.replaceAll(/'([^']*)'/g, '"$1"').replaceAll(/tt?/g, 'AM/PM')
    return formatSpreadsheetValue(serial, code).text
  }
  const [, digits, suffix = ''] = /^([#0,.]+%?)(.*)$/.exec(format) ?? []
  const [factor, name] = UNITS[unit] ?? [1, '']
  const number = serial * factor
  // Twelve digits hide the rounding tail that a unit factor can leave.
  if (digits === undefined) return formatSpreadsheetValue(Number(number.toPrecision(12)), 'General').text
  // "0.00 u" with 2 stored and MM gives 50.80 mm; an unknown unit leaves no name, and trimEnd
  // drops the gap.
  return (formatSpreadsheetValue(number, digits).text + suffix.replace(/[uU]+/, name)).trimEnd()
}
