/*
 * Counts, adds up, averages and finds extremes of cells that meet one or more conditions. Each
 * condition pairs a range with a criterion, and a place has to satisfy them all at the same offset
 * within equally large ranges. `narrow` first asks column indexes for the rows that may match; if
 * no condition stays open, counts and often totals come straight from the index. Otherwise
 * `matchingPlaces` looks at the cells themselves. Before either, `parted` may turn an excluding
 * condition into a subtraction of two simpler results.
 */
import type { Scalar, SheetArea } from '../../store'
import { DIVISION_BY_ZERO, type Evaluation, Matrix, Reference, type Value, VALUE_ERROR } from '../value'
import { CellError } from '../../store'
import {
  difference,
  type FoundRows,
  findRows,
  isSettledFor,
  rowsEqualToo,
  rowsWithinBounds,
  type Total,
  totalOf,
  wholeTotal,
} from './column-index'
import { type Criterion, readCriterion } from './criterion'
import { type FunctionTable, inCell } from './definition'
import { exactTotal, ExactSum } from '../../exact-sum'
import { sizeOf } from './vector'

/** Functions over the cells that meet conditions. */

export interface Condition {
  /**
   * For references, only the first area is looked at.
   */
  readonly range: Value
  readonly criterion: Criterion
}

/** Rows of the cells in which a condition looks, beginning at `top`, that may meet all conditions. */
interface Narrowed {
  /**
   * The rows from `from` up to but without `to` count; they are rows of the sheet, so `top` has to
   * be taken off to get an offset within a range.
   */
  readonly found: FoundRows
  readonly top: number
  /** Conditions that each row must still meet. */
  readonly open: readonly Condition[]
}

/** Shorter lists of rows are looked through as quickly. */
const MANY_ROWS = 32

/** What indexes of columns tell at once; nothing when looking at the cells is as quick. */
function narrow(e: Evaluation, conditions: readonly Condition[]): Narrowed | undefined {
  // Sizes are compared before any index is asked, so ranges that don't fit together fail however
  // the result would be found.
  checkSizes(
    e,
    conditions.map(({ range }) => range),
  )
  let best: { readonly found: FoundRows; readonly one: Condition } | undefined
  for (const one of conditions) {
    const { equals, pattern } = one.criterion
    // Bounds aren't looked up one by one here: they are gathered further down, where several can
    // share one lookup.
    const found = equals === undefined && pattern === undefined ? undefined : rowsFor(e, one)
    // The condition with the fewest rows wins, as the others are then tested on those rows only.
    if (found && (!best || found.to - found.from < best.found.to - best.found.from)) best = { found, one }
  }
  const first = conditions.find(({ range, criterion }) => criterion.bound && columnOf(range))
  const column = first && columnOf(first.range)!
  // Several bounds for the same cells leave one stretch of their values.
  const bounds = column
    ? conditions.filter((one) => one.criterion.bound && isSameColumn(columnOf(one.range), column))
    : []
  const criteria = bounds.map(({ criterion }) => criterion)
  // Without an equality or pattern to start from, the index helps only if all conditions are
  // bounds on one column, such as ">=10" and "<20" on the same cells; then nothing stays open.
  if (!best) {
    const found = column && bounds.length === conditions.length ? findRows(e, column, criteria) : undefined
    return found && { found, top: column!.top, open: [] }
  }
  const { one } = best
  let { found } = best
  const { top } = columnOf(one.range)!
  // The filter also shrinks `found` as it goes, so each further equality starts from the rows left
  // by those before it. A condition that the index settles is dropped; the others stay open.
  const open = conditions.filter((other) => {
    const { equals } = other.criterion
    const also = equals === undefined || found.to - found.from <= MANY_ROWS ? undefined : columnOf(other.range)
    // The difference of the tops lines up ranges that begin in different rows: with tops 1 and 5,
    // row 3 of the first belongs to row 7 of the other.
    const both = also && other !== one ? rowsEqualToo(e, found, also, also.top - top, equals!) : undefined
    found = both ?? found
    return other !== one && !both
  })
  // Comparing counts relies on a criterion having either a bound or an equality, not both: then
  // all bounds are still open, and equal counts mean that nothing else is.
  const isBounded = column && bounds.length === open.length && found.to - found.from > MANY_ROWS
  const within = isBounded ? rowsWithinBounds(e, found, column, column.top - top, criteria) : undefined
  return within ? { found: within, top, open: [] } : { found, top, open }
}

/**
 * Conditions of which one only leaves something out, such as "<>x": what all others let through less what is left out.
 * Nothing when looking at the cells is as quick, or when some may wait for the very formula that looks.
 */
function parted(
  e: Evaluation,
  conditions: readonly Condition[],
): { readonly all: readonly Condition[]; readonly leftOut: readonly Condition[] } | undefined {
  for (const [index, { range, criterion }] of conditions.entries()) {
    const leftOut = criterion.excluded && { range, criterion: criterion.excluded }
    // Worth it only if the index can find what is left out; otherwise the next condition is tried.
    if (!leftOut || !rowsFor(e, leftOut)) continue
    if (!conditions.every((one) => isSettledRange(e, one.range))) return undefined
    // For "x" in one column and "<>y" in another, `all` keeps just "x", and `leftOut` asks for "x"
    // and "y" together. The result is the first less the second.
    return { all: conditions.toSpliced(index, 1), leftOut: conditions.with(index, leftOut) }
  }
  return undefined
}

function isSettledRange(e: Evaluation, range: Value): boolean {
  // Ranges that `columnOf` turns down count as not settled, so they are never split.
  const column = columnOf(range)
  return column !== undefined && isSettledFor(e, column)
}

function checkSizes(e: Evaluation, ranges: readonly Value[]): void {
  // The first range sets the size, so the list mustn't be empty.
  const size = sizeOf(e, ranges[0]!)
  for (const range of ranges) {
    const own = sizeOf(e, range)
    if (own.rows !== size.rows || own.columns !== size.columns) throw VALUE_ERROR
  }
}

/** Visits the places, counted row by row, where all conditions hold. */
function matchingPlaces(
  e: Evaluation,
  conditions: readonly Condition[],
  narrowed: Narrowed | undefined,
  visit: (row: number, column: number) => void,
): void {
  const size = sizeOf(e, conditions[0]!.range)
  const holdsElsewhere = (row: number, column: number, but: Condition) =>
    conditions.every((one) => one === but || one.criterion.matches(valueAt(e, one.range, row, column)))

  if (narrowed) {
    const { found, top, open } = narrowed
    // The work is announced before the loop, in proportion to the rows to be looked at.
    e.spend(found.to - found.from)
    // Rows are visited from top to bottom even if the index lists them otherwise, so that of
    // several errors among the values the topmost is the one thrown. A missing `isInOrder` counts
    // as in order.
    for (const place of found.isInOrder === false ? inOrder(found) : found.rows.slice(found.from, found.to)) {
      const row = place - top
      // The column is 0 because narrowing starts from a single column and `checkSizes` has made
      // the other ranges as wide.
      if (open.every((one) => one.criterion.matches(valueAt(e, one.range, row, 0)))) visit(row, 0)
    }
    return
  }
  // A condition that an empty cell fails is the best guide: places without content can then be
  // passed over. If empty cells meet every condition, the first one serves.
  const first = conditions.find((one) => !one.criterion.matches(null)) ?? conditions[0]!
  if (first.range instanceof Reference && !first.criterion.matches(null)) {
    const area = first.range.areas[0]!
    e.cells(area, (value, row, column) => {
      // Positions in the sheet become offsets from the area's corner, which is how the other
      // ranges are read.
      const [y, x] = [row - area.top, column - area.left]
      if (first.criterion.matches(value) && holdsElsewhere(y, x, first)) visit(y, x)
    })
    return
  }
  // Empty cells count too, as far as any of the areas has content; the caller adds the rest.
  const rows = Math.min(size.rows, Math.max(...conditions.map(({ range }) => usedRows(e, range))))
  e.spend(rows * size.columns)
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < size.columns; column++) {
      if (first.criterion.matches(valueAt(e, first.range, row, column)) && holdsElsewhere(row, column, first)) {
        visit(row, column)
      }
    }
  }
}

/**
 * Gives the area only for a reference to one area that is one column wide and at least 34 rows
 * long. Everything else, shorter columns included, is undefined and thereby kept away from the
 * indexes.
 */
const columnOf = (range: Value): SheetArea | undefined => {
  const area = range instanceof Reference && range.areas.length === 1 ? range.areas[0] : undefined
  return area && area.left === area.right && area.bottom - area.top > 32 ? area : undefined
}

const rowsFor = (e: Evaluation, { range, criterion }: Condition): FoundRows | undefined => {
  const column = columnOf(range)
  return column && findRows(e, column, [criterion])
}

const isSameColumn = (one: SheetArea | undefined, other: SheetArea) =>
  one?.sheet === other.sheet && one.left === other.left && one.top === other.top && one.bottom === other.bottom

/**
 * `slice` copies before `sort`, which works in place, so the order of `rows` itself stays
 * untouched.
 */
const inOrder = ({ rows, from, to }: FoundRows) => rows.slice(from, to).sort((a, b) => a - b)

function usedRows(e: Evaluation, range: Value): number {
  // Matrices and single values have no unused end, so all their rows count.
  if (!(range instanceof Reference)) return sizeOf(e, range).rows
  const area = range.areas[0]!
  return e.used(area).bottom - area.top + 1
}

/**
 * Row and column are offsets from the upper left cell, not places in the sheet. What is neither
 * reference nor matrix yields its single value at every place.
 */
function valueAt(e: Evaluation, range: Value, row: number, column: number): Scalar {
  if (range instanceof Reference) {
    const { sheet, top, left } = range.areas[0]!
    return e.cell(sheet, top + row, left + column)
  }
  return range instanceof Matrix ? range.at(row, column) : e.single(range)
}

/** An argument that should be cells: where they are gone, or never were, that error is the result. */
function cellsOf(range: Value): Value {
  if (range instanceof CellError) throw range
  return range
}

function conditionsOf(e: Evaluation, list: readonly Value[]): Condition[] {
  const conditions: Condition[] = []
  // Ranges and criteria alternate; a last range without a criterion would be passed over.
  for (let i = 0; i + 1 < list.length; i += 2) {
    conditions.push({ range: cellsOf(list[i]!), criterion: readCriterion(e.single(list[i + 1]!), e.coercion) })
  }
  return conditions
}

export function countWhere(e: Evaluation, conditions: readonly Condition[]): number {
  const parts = parted(e, conditions)
  if (parts) {
    const { rows, columns } = sizeOf(e, conditions[0]!.range)
    const leftOut = countWhere(e, parts.leftOut)
    // If the excluding condition was the only one, all places are let through: 100 rows with 7
    // times "x" give 100 - 7 = 93 for "<>x".
    return (parts.all.length ? countWhere(e, parts.all) : rows * columns) - leftOut
  }
  const narrowed = narrow(e, conditions)
  // With nothing open, the length of the stretch is the count, and no cell is read.
  if (narrowed?.open.length === 0) return narrowed.found.to - narrowed.found.from
  let count = 0
  matchingPlaces(e, conditions, narrowed, () => count++)
  // Places below the used rows are empty and match as well, but `matchingPlaces` didn't visit
  // them. `seen` has to be the same limit as there, or rows would be counted twice or lost: 1000
  // rows with 40 used add 960.
  if (conditions.every(({ criterion }) => criterion.matches(null))) {
    const size = sizeOf(e, conditions[0]!.range)
    const seen = Math.min(size.rows, Math.max(...conditions.map(({ range }) => usedRows(e, range))))
    count += (size.rows - seen) * size.columns
  }
  return count
}

/** The numbers of a range at the places where the conditions hold. */
function numbersWhere(
  e: Evaluation,
  range: Value,
  conditions: readonly Condition[],
  visit: (value: number) => void,
  narrowed = narrow(e, conditions),
): void {
  matchingPlaces(e, conditions, narrowed, (row, column) => {
    const value = valueAt(e, range, row, column)
    // Texts, booleans and empty cells are skipped; an error counts only where the conditions hold,
    // and there it ends the calculation.
    if (typeof value === 'number') visit(value)
    else if (value instanceof CellError) throw value
  })
}

export function totalWhere(e: Evaluation, range: Value, conditions: readonly Condition[]): Total {
  // The values must be settled too, not just the ranges of the conditions, since their totals are
  // taken from the index.
  const parts = isSettledRange(e, range) ? parted(e, conditions) : undefined
  if (parts) {
    // An error in either part doesn't prove one in the result, as it may stand in a row that is
    // left out. The split is then given up, and the steps below decide by the matching cells
    // alone.
    const leftOut = withoutError(() => totalWhere(e, range, parts.leftOut))
    const all = leftOut && withoutError(() => totalOfAll(e, range, parts.all))
    if (all) return difference(all, leftOut)
  }
  const narrowed = narrow(e, conditions)
  const values = columnOf(range)
  // Totals from the index need every condition settled and the values in one long column; the last
  // argument shifts from the rows of the conditions to those of the values.
  const known =
    narrowed?.open.length === 0 && values ? totalOf(e, narrowed.found, values, values.top - narrowed.top) : undefined
  if (known) return known
  const total = new ExactSum()
  let count = 0
  const add = (value: number) => {
    total.add(value)
    count++
  }
  numbersWhere(e, range, conditions, add, narrowed)
  // Sum and rest stay apart, as in totals from the index, until `exactTotal` joins them.
  return { sum: total.sum, rest: total.rest, count }
}

/**
 * `columnOf` can't be undefined here: `totalWhere` splits only if `isSettledRange` has accepted
 * the range.
 */
const totalOfAll = (e: Evaluation, range: Value, conditions: readonly Condition[]) =>
  conditions.length ? totalWhere(e, range, conditions) : wholeTotal(e, columnOf(range)!)

/** Nothing where an error is among the values: it may stand where it doesn't count. */
function withoutError<Result>(act: () => Result): Result | undefined {
  try {
    return act()
  } catch (error) {
    if (error instanceof CellError) return undefined
    // Only errors of cells are held back; any other failure must not pass for a missing result.
    throw error
  }
}

const sumWhere: Aggregate = (e, range, conditions) => {
  return exactTotal(totalWhere(e, range, conditions))
}

const averageWhere: Aggregate = (e, range, conditions) => {
  const total = totalWhere(e, range, conditions)
  // The count holds numbers only, so matching rows that contain nothing but text also end in a
  // division by zero.
  return total.count === 0 ? DIVISION_BY_ZERO : exactTotal(total) / total.count
}

function extremeWhere(
  e: Evaluation,
  range: Value,
  conditions: readonly Condition[],
  isBetter: (value: number, best: number) => boolean,
): number {
  let best: number | undefined
  numbersWhere(e, range, conditions, (value) => {
    // The first number is taken whatever its sign; starting from 0 would make the maximum of -5
    // and -3 come out as 0. Only if no number was found is the result 0.
    if (best === undefined || isBetter(value, best)) best = value
  })
  return best ?? 0
}

/** A range as large as another one, from its own upper left cell on. */
function sameSize(e: Evaluation, range: Value | undefined, like: Value): Value {
  if (range === undefined) return like
  if (!(range instanceof Reference)) return range
  const { rows, columns } = sizeOf(e, like)
  const { sheet, top, left } = range.areas[0]!
  // Only the corner of the given range matters: for conditions on A1:A10, a range of C3 becomes
  // C3:C12.
  return new Reference([{ sheet, top, left, bottom: top + rows - 1, right: left + columns - 1 }])
}

type Aggregate = (e: Evaluation, range: Value, conditions: readonly Condition[]) => Value

/**
 * The range to aggregate comes last and may be missing; then the cells that are tested are also
 * the ones aggregated.
 */
const withOne = (aggregate: Aggregate) =>
  inCell('rx|r', (e, range: Value, criterion: Scalar, values?: Value) =>
    aggregate(e, sameSize(e, values && cellsOf(values), cellsOf(range)), [
      { range, criterion: readCriterion(criterion, e.coercion) },
    ]),
  )

const withMany = (aggregate: Aggregate) =>
  inCell('rrx||rx', (e, range: Value, ...list: Value[]) => {
    const conditions = conditionsOf(e, list)
    // Compares the values with the first condition only; `narrow` compares the conditions with one
    // another.
    checkSizes(e, [cellsOf(range), conditions[0]!.range])
    return aggregate(e, range, conditions)
  })

/**
 * The extremes differ only in the comparison they pass; since it is strict, equal values keep the
 * one found first.
 */
export const CONDITIONAL: FunctionTable = {
  COUNTIF: inCell('rx', (e, range: Value, criterion: Scalar) =>
    countWhere(e, [{ range: cellsOf(range), criterion: readCriterion(criterion, e.coercion) }]),
  ),
  COUNTIFS: inCell('rx||rx', (e, ...list: Value[]) => countWhere(e, conditionsOf(e, list))),
  SUMIF: withOne(sumWhere),
  SUMIFS: withMany(sumWhere),
  AVERAGEIF: withOne(averageWhere),
  AVERAGEIFS: withMany(averageWhere),
  MAXIFS: withMany((e, range, conditions) => extremeWhere(e, range, conditions, (value, best) => value > best)),
  MINIFS: withMany((e, range, conditions) => extremeWhere(e, range, conditions, (value, best) => value < best)),
}
