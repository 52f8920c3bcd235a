/*
 * Chooses how a column of numbers appears in a sheet. `formatOf` looks at the fourth and fifth of
 * the column's describing bytes and returns a format code, where there is one, with a function
 * that turns a stored number into the cell's value. Dates and durations are stored in seconds and
 * become days; other numbers stay as they are, except quarters, which become texts.
 */
import type { CellValue } from '@/spreadsheet/session/model'

/** How the numbers of a column are meant and shown. */
export interface ColumnFormat {
  readonly code?: string
  value(stored: number): CellValue
}

/** Days from the start of 1900 to that of 1904, from which tables count seconds. */
const EPOCH = 1462
const DAY = 86_400

const plain = (stored: number) => stored
/**
 * 0 seconds gives 1462, the serial of 1904-01-01, and 129600 gives 1463.5, noon of the next day.
 */
const date = (seconds: number) => seconds / DAY + EPOCH
const duration = (seconds: number) => seconds / DAY

const TIME = 'h:mm'
const SECONDS = 'h:mm:ss'

const DATES: Readonly<Record<number, string>> = {
  0x65: 'm/d/yyyy',
  0x6e: 'm/d/yyyy',
  0x70: 'd/m/yyyy',
  0x71: 'd/m/yyyy',
  0x75: 'yyyy-mm-dd',
  0x76: 'yyyy-mm-dd',
  0x7f: 'yyyy-mm-dd',
  0x72: 'ddmmmyyyy',
  0x7a: 'mmm d, yyyy',
  0x6f: 'm/yyyy',
  0x66: 'dddd, mmmm d, yyyy',
  0x67: 'ddd, mmm d, yyyy',
  0x88: 'm/d/yyyy',
  0x69: `m/d/yyyy ${TIME}`,
  0x6a: `m/d/yyyy ${SECONDS}`,
  0x73: `d/m/yyyy ${TIME}`,
  0x74: `d/m/yyyy ${SECONDS}`,
  0x7d: `yyyy-mm-dd ${TIME}`,
  0x7e: `yyyy-mm-dd ${SECONDS}`,
  0x80: `yyyy-mm-dd ${TIME}`,
  0x81: `yyyy-mm-dd ${SECONDS}`,
  0x77: `ddmmmyyyy ${TIME}`,
  0x78: `ddmmmyyyy ${SECONDS}`,
  0x86: `ddmmmyyyy ${TIME}`,
  0x87: `ddmmmyyyy ${SECONDS}`,
  0x7b: `mmm d, yyyy ${TIME}`,
  0x7c: `mmm d, yyyy ${SECONDS}`,
  0x89: `m/d/yyyy ${TIME}`,
  0x8a: `m/d/yyyy ${SECONDS}`,
  0x79: SECONDS,
  0x82: TIME,
}

const DURATIONS: Readonly<Record<number, string>> = {
  0x6c: '[h]:mm',
  0x6d: '[h]:mm:ss',
  0x83: '[h]:mm',
  0x84: '[h]:mm:ss',
  0x85: '[mm]:ss',
}

/** Year and quarter have no number format. */
const QUARTER = 0x8b
const FIXED = 0x5e
const CURRENCY = 0x5f

/** From the six bytes that describe a column. */
export function formatOf([, , , shown = 0, entered = 0]: readonly number[]): ColumnFormat {
  // Here `shown` is a count of decimals, not a format: 2 gives `0.00`. This must come first, or a
  // large count could be taken for one of the codes below.
  if (entered === FIXED) return { code: shown > 0 ? `0.${'0'.repeat(Math.min(shown, 15))}` : '0', value: plain }
  if (shown === QUARTER) {
    return {
      value(seconds) {
        const day = new Date(Date.UTC(1904, 0, 1) + seconds * 1000)
        return `${day.getUTCFullYear()}Q${Math.floor(day.getUTCMonth() / 3) + 1}`
      },
    }
  }
  // 0x6c and 0x6d stand for durations unless the column is entered as 0x69; then they are times of
  // day, and the epoch is added.
  const isDate = entered === 0x69 && (shown === 0x6c || shown === 0x6d)
  if (DURATIONS[shown] && !isDate) return { code: DURATIONS[shown], value: duration }
  const code = isDate ? (shown === 0x6c ? TIME : SECONDS) : DATES[shown]
  if (code) return { code, value: date }
  return shown === CURRENCY ? { code: '$#,##0.00', value: plain } : { value: plain }
}
