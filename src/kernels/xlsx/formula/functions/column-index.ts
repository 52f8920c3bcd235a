import { CellError, type Scalar, type SheetArea } from '../../store'
import { compareNumbers, type Coercion, type Evaluation } from '../value'
import { type Criterion, lookupKey } from './criterion'
import { ExactSum } from '../../exact-sum'
import { TextIndex } from './text-index'

/**
 * Where the cells of a column stand that meet a criterion. Many formulas over one column read it once in this way, not
 * each anew; few formulas read it themselves, because an index takes longer than a look.
 */

/** Rows of a sheet that meet a criterion: those of `rows` from place `from` to the one before `to`. */
export interface FoundRows {
  readonly rows: readonly number[]
  readonly from: number
  readonly to: number
  /** False when they stand in the order of some values. */
  readonly isInOrder?: false
}

/** How often an index pays: one costs about as much as so many looks at the whole column. */
const LOOKS = 4

interface Study<Index> {
  /** Cells that were looked at without the index. */
  looked: number
  index?: Index
}

/** The index of a column, once enough formulas looked at so many cells of it. */
function indexAfter<Index>(
  e: Evaluation,
  column: SheetArea,
  topic: string,
  cells: number,
  build: () => Index,
): Index | undefined {
  const study = e.about<Study<Index>>(column, topic, () => ({ looked: 0 }))
  if (study.index) return study.index
  study.looked += cells
  // Cells that nobody asked for may wait for the very formula that looks.
  if (study.looked <= LOOKS * (column.bottom - column.top + 1) || !e.isSettled(column)) return undefined
  return (study.index = build())
}

/** Equal for values that a criterion takes as equal: a text that shows a number is that number. */
export function criterionKey(value: Scalar, coercion: Coercion): Scalar {
  if (typeof value !== 'string') return value
  return /\d/.test(value) ? (coercion.numberOf(value) ?? value.toLowerCase()) : value.toLowerCase()
}

/** The rows of an area of one column that meet all criteria; nothing when looking at its cells is as quick. */
export function findRows(e: Evaluation, area: SheetArea, criteria: readonly Criterion[]): FoundRows | undefined {
  const [{ equals, pattern, matches }] = criteria as [Criterion]
  const cells = area.bottom - area.top + 1
  if (pattern !== undefined) return findTexts(e, area, pattern, matches)
  if (equals !== undefined) {
    // Ranges that grow from row to row share the index of the whole column.
    const column = wholeColumn(e, area)
    const keyOf = (value: Scalar) => criterionKey(value, e.coercion)
    const index =
      indexAfter(e, column, 'rows by value', cells, () => rowsByKey(e, column, keyOf)) ??
      // Elsewhere in the column, a total may wait for its turn.
      indexAfter(e, area, 'rows by value here', cells, () => rowsByKey(e, area, keyOf))
    return index && rowsWithin(area, index.get(keyOf(equals)))
  }
  if (criteria.some(({ bound }) => !bound)) return undefined
  // So do those over days that rise from row to row, as in a journal.
  const all = wholeColumn(e, area)
  const whole = indexAfter(e, all, 'all rows in order of numbers', cells, () => rowsInOrder(e, all))
  if (whole?.isRising) return between(rowsBetween(whole, criteria), area.top, area.bottom)
  const used = e.used(area)
  const index = indexAfter(e, used, 'rows in order', used.bottom - used.top + 1, () => rowsInOrder(e, used))
  return index && rowsBetween(index, criteria)
}

/** The rows of an area of one column whose texts match one with wildcards; nothing when looking is as quick. */
export function findTexts(
  e: Evaluation,
  area: SheetArea,
  pattern: string,
  matches: (value: string) => boolean,
): FoundRows | undefined {
  const column = wholeColumn(e, area)
  const cells = area.bottom - area.top + 1
  const index = indexAfter(e, column, 'rows by text', cells, () => new ColumnTexts(e, column))
  return index && rowsWithin(area, index.matching(pattern, matches))
}

/** So many rows of found texts are kept at most. */
const MOST_ROWS = 1_000_000

/** The texts of a column and where they stand. */
class ColumnTexts {
  private readonly rows = new Map<string, number[]>()
  private readonly index: TextIndex | undefined
  private readonly found = new Map<string, readonly number[]>()
  private kept = 0

  constructor(e: Evaluation, column: SheetArea) {
    e.cells(column, (value, row) => {
      if (typeof value !== 'string') return
      const known = this.rows.get(value)
      if (known) known.push(row)
      else this.rows.set(value, [row])
    })
    this.index = TextIndex.of([...this.rows.keys()])
  }

  matching(pattern: string, matches: (value: string) => boolean): readonly number[] {
    let found = this.found.get(pattern)
    if (found) return found
    const texts = this.index?.candidates(pattern) ?? [...this.rows.keys()]
    const rows = texts.flatMap((text) => (matches(text) ? this.rows.get(text)! : []))
    found = rows.sort((a, b) => a - b)
    this.kept += found.length
    if (this.kept > MOST_ROWS) {
      this.found.clear()
      this.kept = found.length
    }
    this.found.set(pattern, found)
    return found
  }
}

function rowsBetween({ rows, values }: OrderedRows, criteria: readonly Criterion[]): FoundRows {
  let [from, to] = [0, rows.length]
  for (const { bound } of criteria) {
    const { operator, value } = bound!
    const takesEqual = operator === '>=' || operator === '<'
    const place = firstPlace(values, (one) => {
      const order = compareNumbers(one, value)
      return takesEqual ? order >= 0 : order > 0
    })
    if (operator === '>' || operator === '>=') from = Math.max(from, place)
    else to = Math.min(to, place)
  }
  return { rows, from, to: Math.max(from, to), isInOrder: false }
}

/** Of rows in order, those from one to another. */
function between({ rows, from, to }: FoundRows, first: number, last: number): FoundRows {
  const start = Math.max(
    from,
    firstPlace(rows, (row) => row >= first),
  )
  const end = Math.min(
    to,
    firstPlace(rows, (row) => row > last),
  )
  return { rows, from: start, to: Math.max(start, end) }
}

/** Of found rows, those where another column's cells, `shift` rows below, equal a value. */
export function rowsEqualToo(
  e: Evaluation,
  { rows, from, to }: FoundRows,
  column: SheetArea,
  shift: number,
  equals: Scalar,
): FoundRows | undefined {
  const known = e.about({ ...column, top: 0, bottom: 0 }, `rows by value within, ${shift}`, () => {
    return new WeakMap<readonly number[], ReadonlyMap<Scalar, readonly number[]>>()
  })
  const keyOf = (value: Scalar) => criterionKey(value, e.coercion)
  let byKey = known.get(rows)
  if (!byKey) {
    if (!isSettledFor(e, wholeColumn(e, column))) return undefined
    const { cells } = e.workbook.sheet(column.sheet)!
    byKey = groupedRows(rows, (row) => keyOf(row + shift < 0 ? null : cells.value(row + shift, column.left)))
    known.set(rows, byKey)
  }
  const found = byKey.get(keyOf(equals)) ?? []
  return between({ rows: found, from: 0, to: found.length }, rows[from]!, rows[to - 1]!)
}

function groupedRows(rows: readonly number[], keyOf: (row: number) => Scalar): ReadonlyMap<Scalar, readonly number[]> {
  const groups = new Map<Scalar, number[]>()
  for (const row of rows) {
    const key = keyOf(row)
    const known = groups.get(key)
    if (known) known.push(row)
    else groups.set(key, [row])
  }
  return groups
}

/** Of found rows, those where another column's cells, `shift` rows below, lie within bounds. */
export function rowsWithinBounds(
  e: Evaluation,
  { rows, from, to }: FoundRows,
  column: SheetArea,
  shift: number,
  criteria: readonly Criterion[],
): FoundRows | undefined {
  const known = e.about({ ...column, top: 0, bottom: 0 }, `rows in order within, ${shift}`, () => {
    return new WeakMap<readonly number[], OrderedRows>()
  })
  let ordered = known.get(rows)
  if (!ordered) {
    if (!e.isSettled(wholeColumn(e, column))) return undefined
    const { cells } = e.workbook.sheet(column.sheet)!
    const entries = rows.map((row) => [row, cells.value(row + shift, column.left)] as const)
    ordered = orderedRows(entries)
    known.set(rows, ordered)
  }
  const within = rowsBetween(ordered, criteria)
  if (ordered.isRising) return between(within, rows[from]!, rows[to - 1]!)
  return from > 0 || to < rows.length ? undefined : within
}

/** The first or last row in an area of one column whose value look-ups take as equal to `value`. */
export function findValue(e: Evaluation, area: SheetArea, value: Scalar, fromEnd: boolean): number | undefined {
  const key = lookupKey(value)
  const cells = area.bottom - area.top + 1
  const column = wholeColumn(e, area)
  const index =
    indexAfter(e, column, 'rows by looked-up value', cells, () => rowsByKey(e, column, lookupKey)) ??
    // Elsewhere in the column, something may wait for the very formula that looks.
    indexAfter(e, area, 'rows by looked-up value here', cells, () => rowsByKey(e, area, lookupKey))
  if (index) {
    const { rows, from, to } = rowsWithin(area, index.get(key))
    return from < to ? rows[fromEnd ? to - 1 : from] : undefined
  }
  let found: number | undefined
  e.cells(area, (one, row) => {
    if ((fromEnd || found === undefined) && lookupKey(one) === key) found = row
  })
  return found
}

export const wholeColumn = (e: Evaluation, area: SheetArea): SheetArea => ({
  ...area,
  top: 0,
  bottom: e.lastRow(area.sheet),
})

const rowsWithin = ({ top, bottom }: SheetArea, rows: readonly number[] = []): FoundRows => ({
  rows,
  from: firstPlace(rows, (row) => row >= top),
  to: firstPlace(rows, (row) => row > bottom),
})

function rowsByKey(
  e: Evaluation,
  column: SheetArea,
  keyOf: (value: Scalar) => Scalar,
): ReadonlyMap<Scalar, readonly number[]> {
  const found = new Map<Scalar, number[]>()
  e.cells(column, (value, row) => {
    const key = keyOf(value)
    const known = found.get(key)
    if (known) known.push(row)
    else found.set(key, [row])
  })
  return found
}

interface OrderedRows {
  readonly rows: readonly number[]
  readonly values: readonly number[]
  /** No row has a lower number than one above it: the rows are in their own order. */
  readonly isRising: boolean
}

function rowsInOrder(e: Evaluation, area: SheetArea): OrderedRows {
  const entries: (readonly [row: number, value: Scalar])[] = []
  e.cells(area, (value, row) => entries.push([row, value]))
  return orderedRows(entries)
}

/** Only those that hold numbers. */
function orderedRows(entries: readonly (readonly [row: number, value: Scalar])[]): OrderedRows {
  const numbers = entries.filter((entry): entry is readonly [number, number] => typeof entry[1] === 'number')
  numbers.sort(([, one], [, other]) => one - other)
  const rows = numbers.map(([row]) => row)
  const isRising = rows.every((row, place) => place === 0 || row > rows[place - 1]!)
  return { rows, values: numbers.map(([, value]) => value), isRising }
}

/**
 * The row of the nearest value below (-1) or above (1) another one, or of an equal one: the first of several, or the
 * last. Null when there is none, nothing when looking at the cells is as quick.
 */
export function nearestRow(
  e: Evaluation,
  column: SheetArea,
  wanted: Scalar,
  direction: -1 | 1,
  fromEnd: boolean,
): number | null | undefined {
  const order = (one: Scalar, other: Scalar) => e.coercion.compare(one, other)
  const cells = column.bottom - column.top + 1
  const index = indexAfter(e, column, 'all rows in order', cells, () => {
    const entries: (readonly [row: number, value: Scalar])[] = []
    e.cells(column, (value, row) => value instanceof CellError || entries.push([row, value]))
    return entries.sort(([, one], [, other]) => order(one, other))
  })
  if (!index) return undefined
  const placeOf = (holds: (value: Scalar) => boolean) => firstPlace(index, ([, value]) => holds(value))
  const above = placeOf((value) => order(value, wanted) >= 0)
  const isEqual = above < index.length && order(index[above]![1], wanted) === 0
  const found = index[isEqual || direction === 1 ? above : above - 1]
  if (!found) return null
  // Rows of equal values stand one after the other.
  const place = fromEnd
    ? placeOf((value) => order(value, found[1]) > 0) - 1
    : placeOf((value) => order(value, found[1]) >= 0)
  return index[place]![0]
}

/** The numbers of a long column, rising, once several formulas asked for them. Nothing before, nor beside errors. */
export function numbersInOrder(e: Evaluation, area: SheetArea): readonly number[] | undefined {
  const index = indexAfter(e, area, 'rows in order', area.bottom - area.top + 1, () => rowsInOrder(e, area))
  return index && !e.summary(area).error ? index.values : undefined
}

/** The first place in a list at which something holds that holds from there on. */
export function firstPlace<Value>(list: ArrayLike<Value>, holds: (value: Value) => boolean): number {
  let [low, high] = [0, list.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (holds(list[middle]!)) high = middle
    else low = middle + 1
  }
  return low
}

/** Sum and number of the first so many numbers of a list of rows, by how many they are. */
interface Totals {
  readonly sums: Float64Array
  /** What the sums lack. */
  readonly rests: Float64Array
  readonly counts: Uint32Array
}

/** A sum without what rounding takes from it, and of how many numbers it is. */
export interface Total {
  readonly sum: number
  /** What the sum lacks. */
  readonly rest: number
  readonly count: number
}

/**
 * Sum and number of the numbers that stand `shift` rows below found rows, in another column or the same. Nothing when
 * they must be read one by one.
 */
export function totalOf(
  e: Evaluation,
  { rows, from, to, isInOrder }: FoundRows,
  column: SheetArea,
  shift: number,
): Total | undefined {
  if (to - from < LOOKS) return undefined
  const whole = { ...column, top: 0, bottom: 0 }
  const known = e.about(whole, 'totals by rows', () => new Map<string, WeakMap<readonly number[], Totals | null>>())
  let byRows = known.get(String(shift))
  if (!byRows) known.set(String(shift), (byRows = new WeakMap()))
  let totals = byRows.get(rows)
  if (totals === undefined) {
    // Below the rows, a total may wait for its turn.
    const read = isInOrder !== false && { top: Math.max(0, rows[0]! + shift), bottom: rows.at(-1)! + shift }
    if (!e.isSettled({ ...wholeColumn(e, column), ...read })) return undefined
    totals = addUp(e, rows, column, shift)
    byRows.set(rows, totals)
  }
  if (!totals) return undefined
  const { sums, rests, counts } = totals
  const at = (place: number): Total => ({ sum: sums[place]!, rest: rests[place]!, count: counts[place]! })
  return from === 0 ? at(to) : difference(at(to), at(from))
}

export function difference(one: Total, other: Total): Total {
  const total = new ExactSum()
  for (const part of [one.sum, -other.sum, one.rest, -other.rest]) total.add(part)
  return { sum: total.sum, rest: total.rest, count: one.count - other.count }
}

/** Sum and number of all numbers in an area of one column; null when an error is among the cells. */
export function wholeTotal(e: Evaluation, area: SheetArea): Total | null {
  return e.about(area, 'total', () => {
    const total = new ExactSum()
    let count = 0
    let hasError = false
    e.cells(area, (value) => {
      if (value instanceof CellError) hasError = true
      if (typeof value !== 'number') return
      total.add(value)
      count++
    })
    return hasError ? null : { sum: total.sum, rest: total.rest, count }
  })
}

/** Whether all cells of an area of one column are calculated. */
export function isSettledFor(e: Evaluation, area: SheetArea): boolean {
  const known = e.about(area, 'settled', () => ({ isSettled: false }))
  return (known.isSettled ||= e.isSettled(area))
}

/** Null when an error is among the values. */
function addUp(e: Evaluation, rows: readonly number[], column: SheetArea, shift: number): Totals | null {
  const { cells } = e.workbook.sheet(column.sheet)!
  const [sums, rests] = [new Float64Array(rows.length + 1), new Float64Array(rows.length + 1)]
  const counts = new Uint32Array(rows.length + 1)
  const total = new ExactSum()
  let count = 0
  for (const [index, row] of rows.entries()) {
    const value = cells.value(row + shift, column.left)
    if (value instanceof CellError) return null
    if (typeof value === 'number') {
      total.add(value)
      count++
    }
    sums[index + 1] = total.sum
    rests[index + 1] = total.rest
    counts[index + 1] = count
  }
  return { sums, rests, counts }
}
