/*
 * Answers the statistical formula functions: counts, means, spreads, ranks, percentiles, modes and
 * the summaries that pass over filtered rows. Arguments are first gathered into plain numbers, and
 * small functions such as `meanOf` and `varianceOf` calculate from these. A single long column
 * takes shorter ways: a ready summary, numbers already in order, or a result remembered for that
 * column. Helpers report failure by throwing a cell error or by returning one as the value.
 */
import { ExactSum } from '../../exact-sum'
import { CellError, type Scalar, type SheetArea } from '../../store'
import {
  type ColumnSummary,
  DIVISION_BY_ZERO,
  type Evaluation,
  Matrix,
  NOT_AVAILABLE,
  NUMBER_ERROR,
  Reference,
  type Value,
} from '../value'
import { firstPlace, numbersInOrder } from './column-index'
import { type FunctionTable, inCell } from './definition'

/** Counts, averages, ranks and spreads: what people use every day. */

export function numbersOf(e: Evaluation, values: readonly Value[]): number[] {
  // Which values count as numbers is decided by `e.numbers`; this only collects them in the order
  // of the visit.
  const numbers: number[] = []
  e.numbers(values, (value) => numbers.push(value))
  return numbers
}

/** The same for the functions whose names end in "A": texts count 0, booleans 0 or 1. */
export function numbersWithTexts(e: Evaluation, values: readonly Value[]): number[] {
  const numbers: number[] = []
  const add = (value: Scalar) => {
    // An error among the cells ends the whole calculation, while empty cells are skipped and don't
    // count as 0.
    if (value instanceof CellError) throw value
    if (value !== null) numbers.push(typeof value === 'number' ? value : value === true ? 1 : 0)
  }
  for (const value of values) {
    if (value instanceof Reference) for (const area of value.areas) e.cells(area, add)
    else if (value instanceof Matrix) value.values.forEach(add)
    else numbers.push(e.number(value))
  }
  return numbers
}

/** Shorter columns are read as quickly. */
const LONG_COLUMN = 32

/** What is known of a value that is a long column of cells; nothing for others. */
export function summaryOf(e: Evaluation, value: Value | undefined): ColumnSummary | undefined {
  const column = longColumn(e, value)
  return column && e.summary(column)
}

function longColumn(e: Evaluation, value: Value | undefined): SheetArea | undefined {
  // A reference of several areas has no single column to look up, so it takes the ordinary way.
  const area = value instanceof Reference && value.areas.length === 1 ? value.areas[0]! : undefined
  // The difference leaves out one row, so a column needs at least 33 rows to count as long.
  return area && area.left === area.right && area.bottom - area.top >= LONG_COLUMN ? e.used(area) : undefined
}

/** The numbers of a long column, rising, when many formulas ask for them. */
function knownRising(e: Evaluation, list: Value): readonly number[] | undefined {
  // Gives undefined for short or wide ranges and when `numbersInOrder` has no list to offer;
  // callers then gather the numbers themselves.
  const column = longColumn(e, list)
  return column && numbersInOrder(e, column)
}

/** All numbers of a list, rising. */
const numbersRising = (e: Evaluation, list: Value): ArrayLike<number> =>
  knownRising(e, list) ?? sorted(numbersOf(e, [list]))

/** A function of the numbers of its arguments that a column's summary answers too. */
const ofColumn = (
  fromSummary: (summary: ColumnSummary) => Value,
  otherwise: (e: Evaluation, values: readonly Value[]) => Value,
  countsErrors = false,
) =>
  inCell('r||r', (e, ...values: Value[]) => {
    // A summary describes one column only, so a second argument rules it out.
    const summary = values.length === 1 ? summaryOf(e, values[0]) : undefined
    if (!summary) return otherwise(e, values)
    // An error in the column is the result, except for the counting functions, which pass
    // `countsErrors` and go on.
    return summary.error && !countsErrors ? summary.error : fromSummary(summary)
  })

/** Visits all values, cells that are empty left out; errors are values too. */
function eachValue(e: Evaluation, values: readonly Value[], visit: (value: Scalar, isDirect: boolean) => void): void {
  for (const value of values) {
    if (value instanceof Reference) for (const area of value.areas) e.cells(area, (one) => visit(one, false))
    else if (value instanceof Matrix) for (const one of value.values) visit(one, false)
    else visit(e.single(value), true)
  }
}

/**
 * A text such as "5" counts when it is given directly and converts to a number, but not when it
 * stands in a cell.
 */
function count(e: Evaluation, values: readonly Value[]): number {
  let found = 0
  eachValue(e, values, (value, isDirect) => {
    const counts = typeof value === 'number' || (isDirect && typeof e.coercion.toNumber(value) === 'number')
    if (counts) found++
  })
  return found
}

/**
 * An empty argument given directly counts as filled, unlike an empty cell.
 */
function countFilled(e: Evaluation, values: readonly Value[]): number {
  let found = 0
  eachValue(e, values, (value, isDirect) => {
    if (value !== null || isDirect) found++
  })
  return found
}

/**
 * For references the blanks are the size of the area less the filled cells. If a range of 2 by 5
 * has 4 cells with content and one of them holds an empty text, 3 are filled and 7 are blank. A
 * null passed to the callback would count as filled, so the result rests on `e.cells` leaving
 * empty cells out.
 */
function countBlank(e: Evaluation, range: Value): number {
  if (range instanceof CellError) throw range
  if (!(range instanceof Reference))
    return e.table(range).values.filter((value) => value === null || value === '').length
  return range.areas.reduce((total, area) => {
    let filled = 0
    e.cells(area, (value) => {
      if (value !== '') filled++
    })
    return total + (area.bottom - area.top + 1) * (area.right - area.left + 1) - filled
  }, 0)
}

export function sumOf(numbers: readonly number[]): number {
  const total = new ExactSum()
  for (const value of numbers) total.add(value)
  return total.total
}

export function meanOf(numbers: readonly number[]): number {
  // The check comes before the division, so an empty list becomes a cell error and not NaN.
  if (numbers.length === 0) throw DIVISION_BY_ZERO
  return sumOf(numbers) / numbers.length
}

/** The sum of the squared distances from the mean. */
export function squaredDeviations(numbers: readonly number[]): number {
  // For 2, 4 and 6 the mean is 4 and the result is 4 + 0 + 4 = 8.
  const mean = meanOf(numbers)
  return numbers.reduce((total, value) => total + (value - mean) ** 2, 0)
}

export function varianceOf(numbers: readonly number[], isSample: boolean): number {
  // A sample divides by one less than its size: 2, 4 and 6 give 8 / 2 = 4 as a sample and 8 / 3 as
  // a whole population. A sample therefore needs two numbers, a population one.
  const divisor = numbers.length - (isSample ? 1 : 0)
  if (divisor < 1) throw DIVISION_BY_ZERO
  return squaredDeviations(numbers) / divisor
}

/**
 * A typed array sorts by number, whereas a plain array would compare texts and put 10 before 9.
 * The copy also leaves the caller's list in its order.
 */
export const sorted = (numbers: readonly number[]) => Float64Array.from(numbers).sort()

export function medianOf(numbers: readonly number[]): number {
  if (numbers.length === 0) throw NUMBER_ERROR
  const list = sorted(numbers)
  const middle = list.length >>> 1
  // With an even length the two middle numbers are averaged: 1, 3, 5, 9 has the middle index 2 and
  // gives (3 + 5) / 2 = 4.
  return list.length % 2 ? list[middle]! : (list[middle - 1]! + list[middle]!) / 2
}

/** The value below which a share of rising numbers lies, between neighbours by proportion. */
function percentileOf(list: ArrayLike<number>, share: number, isExclusive = false): number {
  // The place is a fractional index from 0. In 10, 20, 30, 40 a share of 0.25 has place 0.75 and
  // gives 17.5; the exclusive way has 0.25 * 5 - 1 = 0.25 and gives 12.5.
  const place = isExclusive ? share * (list.length + 1) - 1 : share * (list.length - 1)
  // The exclusive way can leave the list at either end even with a share between 0 and 1: 0.1 of
  // four numbers has place -0.5 and is an error.
  if (list.length === 0 || place < 0 || place > list.length - 1 || share < 0 || share > 1) throw NUMBER_ERROR
  const low = Math.floor(place)
  const below = list[low]!
  // The last number has no neighbour above it to move towards.
  return low + 1 < list.length ? below + (place - low) * (list[low + 1]! - below) : below
}

function nth(e: Evaluation, list: Value, place: number, fromTop: boolean): Value {
  const numbers = numbersRising(e, list)
  // A fractional place is rounded up, so 1.2 asks for the second number; 0 and below give a
  // negative index and an error.
  const index = Math.ceil(place) - 1
  if (index < 0 || index >= numbers.length) return NUMBER_ERROR
  return numbers[fromTop ? numbers.length - 1 - index : index]!
}

/**
 * Counts the numbers below and above the value; what is left equals it. For 7 in 5, 7, 7, 9 there
 * is one above and two are the same, so the rank is 2, or 2.5 when ties are averaged. A list
 * already in order needs only the two places where its numbers reach and pass the value.
 */
function rank(e: Evaluation, value: number, list: Value, isRising = 0, isAverage = false): Value {
  const rising = knownRising(e, list)
  const numbers = rising ?? numbersOf(e, [list])
  const below = rising ? firstPlace(rising, (one) => one >= value) : numbers.filter((one) => one < value).length
  const above = rising
    ? rising.length - firstPlace(rising, (one) => one > value)
    : numbers.filter((one) => one > value).length
  const same = numbers.length - below - above
  // A value that doesn't stand in the list has no rank.
  if (same === 0) return NOT_AVAILABLE
  const better = isRising ? below : above
  return better + 1 + (isAverage ? (same - 1) / 2 : 0)
}

/**
 * A map keeps the order of insertion, so the modes come in the order in which they first appear,
 * and MODE takes the first.
 */
function modes(e: Evaluation, values: readonly Value[]): number[] {
  const counts = new Map<number, number>()
  for (const value of numbersOf(e, values)) counts.set(value, (counts.get(value) ?? 0) + 1)
  const most = Math.max(0, ...counts.values())
  // When no number appears twice there is no mode; the 0 above covers a list without numbers.
  if (most < 2) throw NOT_AVAILABLE
  return [...counts].filter(([, times]) => times === most).map(([value]) => value)
}

/**
 * Compares during the visit, without building a list first, and gives 0 when there are no numbers.
 */
const extreme = (e: Evaluation, values: readonly Value[], isBetter: (value: number, best: number) => boolean) => {
  let best: number | undefined
  e.numbers(values, (value) => {
    if (best === undefined || isBetter(value, best)) best = value
  })
  return best ?? 0
}

/**
 * Results for a long column are remembered under the function `calculate` itself. It must
 * therefore be one lasting function for each kind of result: a function created anew for each call
 * would never find its earlier result.
 */
const ofNumbers = (calculate: (numbers: number[]) => Value) =>
  inCell('r||r', (e, ...values: Value[]) => {
    const column = values.length === 1 ? longColumn(e, values[0]) : undefined
    if (!column) return calculate(numbersOf(e, values))
    // "=B2/MEDIAN(B$2:B$9000)" asks the same in each row.
    const known = e.about(column, 'results', () => new Map<unknown, Value>())
    let result = known.get(calculate)
    // A calculation that throws stores nothing and runs again for the next formula.
    if (result === undefined) known.set(calculate, (result = calculate(numbersOf(e, values))))
    return result
  })
const ofAll = (calculate: (numbers: number[]) => Value) =>
  inCell('r||r', (e, ...values: Value[]) => calculate(numbersWithTexts(e, values)))

/**
 * Called once for each constant or table entry below, so that the function returned stays the same
 * and can serve as a key in `ofNumbers`.
 */
const deviation = (isSample: boolean) => (numbers: number[]) => Math.sqrt(varianceOf(numbers, isSample))
const variance = (isSample: boolean) => (numbers: number[]) => varianceOf(numbers, isSample)

/**
 * The older and the newer name in the table share this definition, and with it the remembered
 * results.
 */
const STDEV = ofNumbers(deviation(true))
const STDEVP = ofNumbers(deviation(false))
const VAR = ofNumbers(variance(true))
const VARP = ofNumbers(variance(false))
const RANK = inCell('nr|n', (e, value: number, list: Value, order?: number) => rank(e, value, list, order))
const PERCENTILE = inCell('rn', (e, list: Value, share: number) => percentileOf(numbersRising(e, list), share))
/**
 * A fractional quarter is cut, so 1.9 asks for the first quartile, a share of 0.25.
 */
const QUARTILE = inCell('rn', (e, list: Value, quarter: number) =>
  percentileOf(numbersRising(e, list), Math.trunc(quarter) / 4),
)
const MODE = inCell('r||r', (e, ...values: Value[]) => modes(e, values)[0]!)

/**
 * An empty list gives 0, where starting from -Infinity would let that show in a cell.
 */
const greatest = (numbers: readonly number[]) =>
  numbers.length ? numbers.reduce((best, value) => Math.max(best, value)) : 0
const smallest = (numbers: readonly number[]) =>
  numbers.length ? numbers.reduce((best, value) => Math.min(best, value)) : 0

/** What SUBTOTAL and AGGREGATE calculate, by their first argument. */
const SUMMARIES: readonly (readonly [name: string, calculate: (numbers: number[]) => Value])[] = [
  ['AVERAGE', meanOf],
  ['COUNT', (numbers) => numbers.length],
  ['COUNTA', (numbers) => numbers.length],
  ['MAX', greatest],
  ['MIN', smallest],
  ['PRODUCT', (numbers) => (numbers.length ? numbers.reduce((total, value) => total * value, 1) : 0)],
  ['STDEV.S', deviation(true)],
  ['STDEV.P', deviation(false)],
  ['SUM', sumOf],
  ['VAR.S', variance(true)],
  ['VAR.P', variance(false)],
  ['MEDIAN', medianOf],
]

/**
 * Rows that are filtered away are left out whatever these say; the options concern only rows
 * hidden otherwise, cells with errors and cells with summaries of their own.
 */
interface SummaryOptions {
  readonly skipsHidden: boolean
  readonly skipsErrors: boolean
  readonly skipsSummaries: boolean
}

/** The values of cells that aren't filtered away and hold no summary of their own. */
function summarized(e: Evaluation, values: readonly Value[], options: SummaryOptions): Scalar[] {
  const found: Scalar[] = []
  const counts = (value: Scalar) => !options.skipsErrors || !(value instanceof CellError)
  for (const value of values) {
    // Values that aren't references have no rows or formulas to check, so only errors can rule
    // them out.
    if (!(value instanceof Reference)) {
      for (const one of e.table(value).values) if (counts(one)) found.push(one)
      continue
    }
    for (const area of value.areas) {
      const { cells } = e.workbook.sheet(area.sheet)!
      e.cells(area, (one, row, column) => {
        const format = e.workbook.rowFormats.get(cells.rowFormat(row))
        // The row decides before the cell's formula is looked up.
        if (format.filtered || (options.skipsHidden && format.hidden)) return
        // 0 stands for no formula and also switches the check below off.
        const formula = options.skipsSummaries ? cells.formula(row, column) : 0
        // Leaves out subtotals inside the range, so that a grand total over a column doesn't count
        // their numbers twice. The formula's source is searched, so the function may stand
        // anywhere in it.
        if (formula > 0 && /\b(?:SUBTOTAL|AGGREGATE)\(/i.test(e.workbook.formulas.get(formula).source)) return
        if (counts(one)) found.push(one)
      })
    }
  }
  return found
}

/**
 * Functions are numbered from 1, in the order of `SUMMARIES`; moving an entry there changes what
 * formulas calculate.
 */
function summarize(index: number, values: readonly Scalar[]): Value {
  const summary = SUMMARIES[index - 1]
  if (!summary) return CellError.of('#VALUE!')
  // Counted here because the entry in the table would see numbers only, while texts and errors
  // count as filled too.
  if (summary[0] === 'COUNTA') return values.filter((value) => value !== null).length
  // COUNT passes over errors; the others give the first one as their result.
  if (summary[0] !== 'COUNT') for (const value of values) if (value instanceof CellError) throw value
  return summary[1](values.filter((value) => typeof value === 'number'))
}

function aggregate(e: Evaluation, index: number, option: number, list: Value, ...rest: Value[]): Value {
  // Both numbers are cut to integers. Option 5 leaves out hidden rows, 6 leaves out errors, 7
  // both, and 0 to 3 leave out nested summaries as well.
  const [kind, choice] = [Math.trunc(index), Math.trunc(option)]
  const options = {
    skipsHidden: [1, 3, 5, 7].includes(choice),
    skipsErrors: [2, 3, 6, 7].includes(choice),
    skipsSummaries: choice <= 3,
  }
  // Up to 11 the functions are those of SUBTOTAL and take any number of ranges.
  if (kind < 12) return summarize(kind, summarized(e, [list, ...rest], options))
  // From 13 on only the first list holds values, and the next argument is the `k` of the function.
  const values = summarized(e, kind === 12 ? [list, ...rest] : [list], options)
  for (const value of values) if (value instanceof CellError) throw value
  const numbers = values.filter((value) => typeof value === 'number')
  if (kind === 12) return medianOf(numbers)
  const k = e.number(rest[0] ?? 1)
  // `modes` and `nth` read formula values, so the filtered numbers are wrapped as a single column.
  // It isn't a reference, so no shortcut for long columns applies.
  const table = new Matrix(numbers.length, 1, numbers)
  switch (kind) {
    case 13:
      return modes(e, [table])[0]!
    case 14:
      return nth(e, table, k, true)
    case 15:
      return nth(e, table, k, false)
    case 16:
      return percentileOf(sorted(numbers), k)
    // `k` is a quarter here, as for QUARTILE: 3 becomes a share of 0.75.
    case 17:
      return percentileOf(sorted(numbers), Math.trunc(k) / 4)
    case 18:
      return percentileOf(sorted(numbers), k, true)
    case 19:
      return percentileOf(sorted(numbers), Math.trunc(k) / 4, true)
    default:
      return CellError.of('#VALUE!')
  }
}

/**
 * Entries made with `ofColumn` pair an answer from a column's summary with the ordinary
 * calculation. Both must give the same result, since the length of the range alone decides between
 * them.
 */
export const STATISTICS: FunctionTable = {
  AVERAGE: ofColumn(
    ({ total, count: size }) => (size ? total / size : DIVISION_BY_ZERO),
    (e, values) => meanOf(numbersOf(e, values)),
  ),
  AVERAGEA: ofAll(meanOf),
  COUNT: ofColumn((column) => column.count, count, true),
  COUNTA: ofColumn(({ filled }) => filled, countFilled, true),
  COUNTBLANK: inCell('r', countBlank),
  MAX: ofColumn(
    (column) => (column.count ? column.most : 0),
    (e, values) => extreme(e, values, (value, best) => value > best),
  ),
  MIN: ofColumn(
    (column) => (column.count ? column.least : 0),
    (e, values) => extreme(e, values, (value, best) => value < best),
  ),
  MAXA: ofAll(greatest),
  MINA: ofAll(smallest),
  MEDIAN: ofNumbers(medianOf),
  LARGE: inCell('rn', (e, list: Value, place: number) => nth(e, list, place, true)),
  SMALL: inCell('rn', (e, list: Value, place: number) => nth(e, list, place, false)),
  RANK,
  'RANK.EQ': RANK,
  'RANK.AVG': inCell('nr|n', (e, value: number, list: Value, order?: number) => rank(e, value, list, order, true)),
  STDEV,
  'STDEV.S': STDEV,
  STDEVP,
  'STDEV.P': STDEVP,
  STDEVA: ofAll(deviation(true)),
  STDEVPA: ofAll(deviation(false)),
  VAR,
  'VAR.S': VAR,
  VARP,
  'VAR.P': VARP,
  VARA: ofAll(variance(true)),
  VARPA: ofAll(variance(false)),
  PERCENTILE,
  'PERCENTILE.INC': PERCENTILE,
  'PERCENTILE.EXC': inCell('rn', (e, list: Value, share: number) => percentileOf(numbersRising(e, list), share, true)),
  QUARTILE,
  'QUARTILE.INC': QUARTILE,
  'QUARTILE.EXC': inCell('rn', (e, list: Value, quarter: number) =>
    percentileOf(numbersRising(e, list), Math.trunc(quarter) / 4, true),
  ),
  MODE,
  'MODE.SNGL': MODE,
  'MODE.MULT': inCell('r||r', (e, ...values: Value[]) => Matrix.of(modes(e, values).map((value) => [value])), {
    givesArray: true,
  }),
  SUBTOTAL: inCell('nr||r', (e, index: number, ...values: Value[]) => {
    // Numbers above 100 mean the same function with hidden rows left out: 109 is function 9, a
    // sum. Functions above 11 belong to AGGREGATE only, so 12 and 112 are errors.
    const kind = Math.trunc(index)
    const skipsHidden = kind > 100
    const options = { skipsHidden, skipsErrors: false, skipsSummaries: true }
    return kind % 100 > 11 ? CellError.of('#VALUE!') : summarize(kind % 100, summarized(e, values, options))
  }),
  AGGREGATE: inCell('nnr||r', aggregate, { takesArrays: true }),
}
