/*
 * Carries the content of a source range on into the cells around it. The handler cuts the target
 * into parts beyond the source's edges, and fillPart walks through a part line by line, away from
 * the source. For a line, seriesOf reads the source cells and picks a function that gives the
 * value for a step, or undefined when they are to be repeated. A filled cell is first copied from
 * the source, and a series value is then written over the copy. Source cells are listed from the
 * end farthest from the part, so that a list already runs in the direction of the fill.
 */
import { type CalendarDate, dateFromSerial, serialFromDate, isDateFormat } from '@/text/numbers'
import type { Steps } from '@/kernels/frame'
import { type Area, contains, intersection, LAST_COLUMN, LAST_ROW, type Scalar, type Sheet } from '../store'
import { writeValue } from './cell-input'
import { growLists, openLists } from './list-growth'
import { releaseCovered } from './target-area'
import { type ActionContext, type ActionHandlers, areaOf } from './context'
import { isFiltered } from './formats'
import { copyCell, copyRules, isLeftBehind } from './copy'
import { copySparklines } from './sparklines'

/**
 * With "copy" no series is looked for. "series" makes a single plain number count by one, where
 * "auto" repeats it, but repeats texts, which "auto" tries to continue.
 */
type Mode = 'auto' | 'copy' | 'series'

/** Gives the value `step` places after the last source cell, or undefined to repeat the source. */
type Series = (step: number) => Scalar | undefined

export const fillHandlers: ActionHandlers = {
  *'range.fill'({ sheet: reference, sourceRange, targetRange, options = {} }, context) {
    yield* context.calculateInSteps()
    context.workbook.keep()
    const from = context.sheet(reference)
    const sheet = context.edit(reference)
    const source = areaOf(sourceRange)
    const target = areaOf(targetRange)
    const { mode = 'auto' } = options
    let count = 0
    for (const part of partsAround(source, target)) {
      // openLists is asked before the part is written, and its result goes to growLists once the
      // part is filled, so the two calls must stay around the filling.
      const lists = openLists(context, sheet, part)
      releaseCovered(context, sheet, part)
      const isVertical =
        part.left === source.left &&
        part.right === source.right &&
        (part.top > source.bottom || part.bottom < source.top)
      copyRules(context, from, source, sheet, part)
      copySparklines(context, from, source, sheet, part)
      count += yield* fillPart(context, from, sheet, source, part, isVertical, mode)
      yield* growLists(context, sheet, lists)
    }
    return count
  },
}

/** The parts of the target beyond the source, on each side of it. */
function partsAround(source: Area, target: Area): Area[] {
  // Parts keep the source's own extent on the other axis, so corners stay untouched: for source
  // B2:B3 and target A1:C5 they are B1, B4:B5, A2:A3 and C2:C3, without A1.
  const parts: Area[] = []
  if (target.bottom > LAST_ROW || target.right > LAST_COLUMN) return parts
  if (target.top < source.top) parts.push({ ...source, top: target.top, bottom: source.top - 1 })
  if (target.bottom > source.bottom) parts.push({ ...source, top: source.bottom + 1, bottom: target.bottom })
  if (target.left < source.left) parts.push({ ...source, left: target.left, right: source.left - 1 })
  if (target.right > source.right) parts.push({ ...source, left: source.right + 1, right: target.right })
  return parts
}

const CELLS_AT_ONCE = 4096

/** Fills one side of the source, line by line away from it. Rows that a filter hides take no part. */
function* fillPart(
  context: ActionContext,
  from: Sheet,
  to: Sheet,
  source: Area,
  part: Area,
  isVertical: boolean,
  mode: Mode,
): Steps<number> {
  const isBackwards = isVertical ? part.top < source.top : part.left < source.left
  const length = isVertical ? source.bottom - source.top + 1 : source.right - source.left + 1
  const reach = isVertical ? part.bottom - part.top + 1 : part.right - part.left + 1
  const lines = isVertical ? [source.left, source.right] : [source.top, source.bottom]
  const isShown = (row: number) => !isFiltered(context, from, row)
  const merges = to.merges.filter((merge) => intersection(merge, source) || intersection(merge, part))
  let count = 0
  for (let line = lines[0]!; line <= lines[1]!; line++) {
    if (!isVertical && !isShown(line)) continue
    // Indexes below `length` are cells of the source, those from `length` on are cells of the
    // part. Filling upwards from rows 5 to 7, index 0 is row 7, index 2 row 5 and index 3 row 4.
    const placeOf = (index: number): [number, number] => {
      // Index 0 is the source's cell that lies farthest from the filled side.
      const along = isBackwards
        ? (isVertical ? source.bottom : source.right) - index
        : (isVertical ? source.top : source.left) + index
      return isVertical ? [along, line] : [line, along]
    }
    const all = Array.from({ length }, (_, index) => placeOf(index))
    const shown = all.filter(([row]) => isShown(row))
    // When a filter hides the whole source, its hidden cells serve after all, as an empty list
    // would break the modulo below.
    const places = shown.length > 0 ? shown : all
    const series = mode === 'copy' ? undefined : seriesOf(context, from, places, mode, isBackwards)
    const isCovered = (row: number, column: number) =>
      merges.some((merge) => contains(merge, row, column) && (merge.top !== row || merge.left !== column))
    let step = 0
    for (let offset = 0; offset < reach; offset++) {
      if (offset % CELLS_AT_ONCE === 0) yield offset / reach
      const [row, column] = placeOf(length + offset)
      // Skipped cells don't advance the step, so shown rows get consecutive values: 1 and 2 in
      // rows 2 and 3 go on with 3 in row 6 when rows 4 and 5 are hidden.
      if (!isShown(row)) continue
      const [sourceRow, sourceColumn] = places[step % places.length]!
      // A merged range takes one cell of the source, unless that is merged likewise.
      if (merges.length && isCovered(row, column) && !isCovered(sourceRow, sourceColumn)) continue
      copyCell(context, from, sourceRow, sourceColumn, to, row, column, {
        content: isLeftBehind(from, sourceRow, sourceColumn, source) ? 'values' : 'formulas',
        style: true,
        links: true,
      })
      // Raised between its two uses: the copy above counts source cells from 0, while the series
      // counts the first filled cell as step 1.
      step++
      // The copy has to come first, because it brings content as well as style and would replace
      // the series value.
      const value = series?.(step)
      if (value !== undefined && from.cells.formula(sourceRow, sourceColumn) <= 0)
        writeValue(context, to, row, column, value)
      count++
    }
  }
  return count
}

/** How the cells of a line go on, in the direction in which it is filled. */
function seriesOf(
  context: ActionContext,
  sheet: Sheet,
  places: readonly (readonly [number, number])[],
  mode: Mode,
  isBackwards: boolean,
): Series | undefined {
  const values = places.map(([row, column]) => sheet.cells.value(row, column))
  if (places.some(([row, column]) => sheet.cells.formula(row, column) > 0)) return undefined
  if (values.every((value) => typeof value === 'number')) {
    const numbers = values as number[]
    const codes = places.map(([row, column]) => formatOf(context, sheet, row, column))
    if (codes.every(isDateFormat)) {
      const { dateSystem } = context.workbook.content.locale
      return numbers.length === 1
        ? singleDateSeries(numbers[0]!, shownUnit(codes[0]!), dateSystem, isBackwards)
        : dateSeries(numbers, dateSystem)
    }
    if (numbers.length === 1) {
      return mode === 'series' ? (step) => numbers[0]! + (isBackwards ? -step : step) : undefined
    }
    // No direction is needed, as the list already runs towards the part: 1 and 3 filled upwards
    // arrive as 3 and 1, and -1 follows.
    return lineThrough(numbers)
  }
  if (mode === 'series' || !values.every((value) => typeof value === 'string')) return undefined
  const texts = values as string[]
  return (
    nameSeries(texts, context.workbook.content.locale.locale, isBackwards) ??
    ordinalSeries(texts, isBackwards) ??
    countedSeries(texts, isBackwards)
  )
}

/** The straight line that comes closest to the numbers. */
function lineThrough(numbers: readonly number[]): Series {
  // A least-squares fit, which needs at least two numbers, since one alone leaves `spread` at 0.
  // For 1, 2 and 4 the mean is 7/3, the middle 1 and the slope 3 / 2, so step 1 gives 7/3 + 1.5 *
  // 2, about 5.33.
  const count = numbers.length
  const middle = (count - 1) / 2
  const mean = numbers.reduce((sum, value) => sum + value, 0) / count
  let slope = 0
  let spread = 0
  numbers.forEach((value, index) => {
    slope += (index - middle) * (value - mean)
    spread += (index - middle) ** 2
  })
  slope /= spread
  // 15 digits hide what the calculation added.
  return (step) => Number((mean + slope * (count - 1 + step - middle)).toPrecision(15))
}

export function formatOf({ workbook }: ActionContext, sheet: Sheet, row: number, column: number): string {
  const style = sheet.cells.style(row, column)
  return workbook.styles.get(style ? style - 1 : 0).numberFormat ?? 'General'
}

/** The smallest unit of a date that a format shows, or hours for a time alone: what comes next must look different. */
function shownUnit(code: string): 'hour' | 'day' | 'month' | 'year' {
  // Quoted and escaped text and AM/PM marks go first, as their letters would pass for units: the
  // "a" in "h:mm AM/PM" would make it a day.
  const letters = code.replace(/"[^"]*"|\\.|\[\$[^\]]*\]|am\/pm|a\/p/gi, '').toLowerCase()
  if (/[da]/.test(letters)) return 'day'
  if (/[hs]/.test(letters)) return letters.includes('y') ? 'day' : 'hour'
  return letters.includes('m') ? 'month' : 'year'
}

function singleDateSeries(
  serial: number,
  unit: ReturnType<typeof shownUnit>,
  system: 1900 | 1904,
  isBackwards: boolean,
): Series {
  const sign = isBackwards ? -1 : 1
  const date = dateFromSerial(serial, system)
  if (unit === 'hour') {
    return (step) => {
      // Whole seconds, as a typed time has them.
      const next = Math.round(serial * 86400 + sign * step * 3600) / 86400
      // Counting back past midnight wraps around the clock: an hour before 0:30 is -1800 seconds,
      // or about -0.0208, which becomes 0.9792, that is 23:30.
      return next < 0 ? (next % 1) + 1 : next
    }
  }
  if (unit === 'day' || !date) return (step) => serial + sign * step
  return monthsFrom(date, date.day, sign * (unit === 'year' ? 12 : 1), serial % 1, system)
}

/** Goes on by some months; where a month is too short for the day, by its last one. */
function monthsFrom(
  { year, month }: CalendarDate,
  day: number,
  step: number,
  time: number,
  system: 1900 | 1904,
): Series {
  return (count) => {
    // Steps count from the original date, not from the previous result, so a short month doesn't
    // shorten later ones: 31 January gives the last day of February, then 31 March. The month may
    // leave 1 to 12 here, and serialFromDate has to carry it into the year.
    const first = serialFromDate(year, month + step * count, 1, system)
    const next = serialFromDate(year, month + step * count + 1, 1, system)
    return Math.min(first + day - 1, next - 1) + time
  }
}

/** Several dates go on by days, or by the months or years that lie between them. */
function dateSeries(serials: readonly number[], system: 1900 | 1904): Series {
  const dates = serials.map((serial) => dateFromSerial(serial, system))
  const last = serials.at(-1)!
  const date = dates.at(-1)
  if (!date || dates.includes(undefined)) return lineThrough(serials)
  const months = dates.map((one) => one!.year * 12 + one!.month)
  const step = months[1]! - months[0]!
  const lastDays = dates.map((one) => {
    const first = serialFromDate(one!.year, one!.month, 1, system)
    return serialFromDate(one!.year, one!.month + 1, 1, system) - first
  })
  // 31 January and 28 February are ends of months, and go on as such.
  const isAtEnds = dates.every((one, index) => one!.day === lastDays[index])
  // 31 stands for any end of a month, as monthsFrom cuts it to the month's length: 28 February and
  // 31 March go on with 30 April.
  const day = isAtEnds ? 31 : date.day
  const isMonthly =
    step !== 0 &&
    (isAtEnds || dates.every((one) => one!.day === date.day)) &&
    months.every((month, index) => index === 0 || month - months[index - 1]! === step)
  return isMonthly ? monthsFrom(date, day, step, last % 1, system) : lineThrough(serials)
}

/** Names of days and months, in English and in the workbook's language. */
function nameSeries(texts: readonly string[], locale: string, isBackwards: boolean): Series | undefined {
  for (const language of new Set(['en', locale])) {
    for (const [unit, length] of [
      ['weekday', 7],
      ['month', 12],
    ] as const) {
      for (const form of ['long', 'short'] as const) {
        const format = new Intl.DateTimeFormat(language, { [unit]: form, timeZone: 'UTC' })
        // 7 January 2024 was a Sunday, so index 0 is Sunday. Dates and format both use UTC, or a
        // local time zone could show the day before.
        const names = Array.from({ length }, (_, index) =>
          format.format(unit === 'month' ? Date.UTC(2024, index, 1) : Date.UTC(2024, 0, 7 + index)),
        )
        const lower = names.map((name) => name.toLowerCase())
        const found = texts.map((text) => lower.indexOf(text.toLowerCase()))
        // The texts must all come from one list, or the next one is tried. Long names come first,
        // so "May" alone leads to "June", while "May" and "Jun" match the short names.
        if (found.includes(-1)) continue
        const distance = found.length > 1 ? found[1]! - found[0]! : isBackwards ? -1 : 1
        const isRegular = found.every(
          (one, index) => index === 0 || (one - found[index - 1]! - distance) % length === 0,
        )
        if (!isRegular) return undefined
        const sample = texts[0]!
        const shape = (name: string) =>
          sample === sample.toUpperCase() && sample !== sample.toLowerCase()
            ? name.toUpperCase()
            : sample === sample.toLowerCase()
              ? name.toLowerCase()
              : name
        // The double modulo keeps the index in range for negative distances: Friday and Monday are
        // 5 and 1, so the distance -4 leads to -3, then 4, which is Thursday.
        return (step) => shape(names[(((found.at(-1)! + distance * step) % length) + length) % length]!)
      }
    }
  }
  return undefined
}

const ORDINALS = new Intl.PluralRules('en', { type: 'ordinal' })
const ENDINGS: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' }
const endingOf = (number: number) => ENDINGS[ORDINALS.select(number)] ?? 'th'

/** "1st" and "1st floor" go on with "2nd". */
function ordinalSeries(texts: readonly string[], isBackwards: boolean): Series | undefined {
  const parts = texts.map((text) => /^(\d{1,15})(st|nd|rd|th)(?!\p{L})(.*)$/su.exec(text))
  const rest = parts[0]?.[3]
  // A wrong ending such as "2st" rules the series out. So does a text that didn't match, as its
  // NaN asks for "th" and it has no ending.
  if (parts.some((part) => part?.[3] !== rest || part?.[2] !== endingOf(Number(part?.[1])))) return undefined
  const next = countOn(
    parts.map((part) => Number(part![1])),
    isBackwards,
  )
  return (step) => {
    const number = Math.abs(next(step))
    return `${number}${endingOf(number)}${rest}`
  }
}

function countOn(numbers: readonly number[], isBackwards: boolean): (step: number) => number {
  const next = numbers.length > 1 ? lineThrough(numbers) : (step: number) => numbers[0]! + (isBackwards ? -step : step)
  return (step) => Math.round(next(step) as number)
}

/** Texts that end in a number count it on. */
function countedSeries(texts: readonly string[], isBackwards: boolean): Series | undefined {
  const parts = texts.map((text) => /^(.*?)(\d{1,15})$/s.exec(text))
  const first = parts[0]
  if (!first || parts.some((part) => part?.[1] !== first[1])) return undefined
  const numbers = parts.map((part) => Number(part![2]))
  // "Item 09" goes on with "Item 10" and "Item 007" with "Item 008"; without a leading zero in the
  // first text nothing is padded.
  const width = first[2]!.startsWith('0') ? first[2]!.length : 0
  const next = countOn(numbers, isBackwards)
  // A year has four quarters.
  const isQuarter =
    /(?:^|[^\p{L}])(?:Q|Qtr\.? ?|Quarter |Quartal )$/iu.test(first[1]!) && numbers.every((one) => one >= 1 && one <= 4)
  // After Q4 comes 5, and (5 - 1) % 4 + 1 is 1. Going back from Q1 gives 0, which the added 4
  // turns into 4.
  if (isQuarter) return (step) => first[1] + String(((((next(step) - 1) % 4) + 4) % 4) + 1)
  return (step) => first[1] + String(Math.abs(next(step))).padStart(width, '0')
}
