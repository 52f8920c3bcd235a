import { CellError, type Scalar, type SheetArea } from '../../store'
import { compareNumbers, type Coercion, type Evaluation } from '../value'
import { type Criterion, lookupKey } from './criterion'
import { ExactSum } from './exact-sum'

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
  const [{ equals }] = criteria as [Criterion]
  const cells = area.bottom - area.top + 1
  if (equals !== undefined) {
    // Ranges that grow from row to row share the index of the whole column.
    const column = wholeColumn(e, area)
    const keyOf = (value: Scalar) => criterionKey(value, e.coercion)
    const index = indexAfter(e, column, 'rows by value', cells, () => rowsByKey(e, column, keyOf))
    return index && rowsWithin(area, index.get(keyOf(equals)))
  }
  if (criteria.some(({ bound }) => !bound)) return undefined
  const used = e.used(area)
  const index = indexAfter(e, used, 'rows in order', used.bottom - used.top + 1, () => rowsInOrder(e, used))
  return index && rowsBetween(index, criteria)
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

/** Of found rows, those where another column's cells, `shift` rows below, lie within bounds. */
export function rowsWithinBounds(
  e: Evaluation,
  { rows, from, to }: FoundRows,
  column: SheetArea,
  shift: number,
  criteria: readonly Criterion[],
): FoundRows | undefined {
  if (from > 0 || to < rows.length) return undefined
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
  return rowsBetween(ordered, criteria)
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

const wholeColumn = (e: Evaluation, area: SheetArea): SheetArea => ({ ...area, top: 0, bottom: e.lastRow(area.sheet) })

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
  return { rows: numbers.map(([row]) => row), values: numbers.map(([, value]) => value) }
}

/** The numbers of a long column, rising, once several formulas asked for them. Nothing before, nor beside errors. */
export function numbersInOrder(e: Evaluation, area: SheetArea): readonly number[] | undefined {
  const index = indexAfter(e, area, 'rows in order', area.bottom - area.top + 1, () => rowsInOrder(e, area))
  return index && !e.summary(area).error ? index.values : undefined
}

/** The first place in a list at which something holds that holds from there on. */
export function firstPlace(list: ArrayLike<number>, holds: (value: number) => boolean): number {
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

/**
 * Sum and number of the numbers that stand `shift` rows below found rows, in another column or the same. Nothing when
 * they must be read one by one.
 */
export function totalOf(
  e: Evaluation,
  { rows, from, to }: FoundRows,
  column: SheetArea,
  shift: number,
): { readonly sum: number; readonly count: number } | undefined {
  if (to - from < LOOKS) return undefined
  const whole = { ...column, top: 0, bottom: 0 }
  const known = e.about(whole, 'totals by rows', () => new Map<string, WeakMap<readonly number[], Totals | null>>())
  let byRows = known.get(String(shift))
  if (!byRows) known.set(String(shift), (byRows = new WeakMap()))
  let totals = byRows.get(rows)
  if (totals === undefined) {
    if (!e.isSettled({ ...column, top: 0, bottom: e.lastRow(column.sheet) })) return undefined
    totals = addUp(e, rows, column, shift)
    byRows.set(rows, totals)
  }
  if (!totals) return undefined
  const { sums, rests, counts } = totals
  return { sum: sums[to]! - sums[from]! + (rests[to]! - rests[from]!), count: counts[to]! - counts[from]! }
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
