import type { Scalar, SheetArea } from '../../store'
import { DIVISION_BY_ZERO, type Evaluation, Matrix, Reference, type Value, VALUE_ERROR } from '../value'
import { CellError } from '../../store'
import { type FoundRows, findRows, totalOf } from './column-index'
import { type Criterion, readCriterion } from './criterion'
import { type FunctionTable, inCell } from './definition'
import { ExactSum } from './exact-sum'
import { sizeOf } from './vector'

/** Functions over the cells that meet conditions. */

interface Condition {
  readonly range: Value
  readonly criterion: Criterion
}

/** Visits the places, counted row by row, where all conditions hold. */
function matchingPlaces(
  e: Evaluation,
  conditions: readonly Condition[],
  visit: (row: number, column: number) => void,
): void {
  const size = sizeOf(e, conditions[0]!.range)
  for (const { range } of conditions) {
    const own = sizeOf(e, range)
    if (own.rows !== size.rows || own.columns !== size.columns) throw VALUE_ERROR
  }
  const holdsElsewhere = (row: number, column: number, but: Condition) =>
    conditions.every((one) => one === but || one.criterion.matches(valueAt(e, one.range, row, column)))

  // A condition that asks for one value names its places at once.
  const exact = conditions.find(({ criterion }) => criterion.equals !== undefined)
  const found = exact && rowsFor(e, exact)
  if (exact && found) {
    const { top } = columnOf(exact.range)!
    e.spend(found.to - found.from)
    for (let index = found.from; index < found.to; index++) {
      const row = found.rows[index]! - top
      if (holdsElsewhere(row, 0, exact)) visit(row, 0)
    }
    return
  }
  const first = conditions.find((one) => !one.criterion.matches(null)) ?? conditions[0]!
  if (first.range instanceof Reference && !first.criterion.matches(null)) {
    const area = first.range.areas[0]!
    e.cells(area, (value, row, column) => {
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

const columnOf = (range: Value): SheetArea | undefined => {
  const area = range instanceof Reference && range.areas.length === 1 ? range.areas[0] : undefined
  return area && area.left === area.right && area.bottom - area.top > 32 ? area : undefined
}

const rowsFor = (e: Evaluation, { range, criterion }: Condition): FoundRows | undefined => {
  const column = columnOf(range)
  return column && findRows(e, column, criterion)
}

function usedRows(e: Evaluation, range: Value): number {
  if (!(range instanceof Reference)) return sizeOf(e, range).rows
  const area = range.areas[0]!
  return e.used(area).bottom - area.top + 1
}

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
  for (let i = 0; i + 1 < list.length; i += 2) {
    conditions.push({ range: cellsOf(list[i]!), criterion: readCriterion(e.single(list[i + 1]!), e.coercion) })
  }
  return conditions
}

function countWhere(e: Evaluation, conditions: readonly Condition[]): number {
  const [only, ...others] = conditions
  const found = others.length ? undefined : rowsFor(e, only!)
  if (found) return found.to - found.from
  let count = 0
  matchingPlaces(e, conditions, () => count++)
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
): void {
  matchingPlaces(e, conditions, (row, column) => {
    const value = valueAt(e, range, row, column)
    if (typeof value === 'number') visit(value)
    else if (value instanceof CellError) throw value
  })
}

function totalWhere(
  e: Evaluation,
  range: Value,
  conditions: readonly Condition[],
): { readonly sum: number; readonly count: number } {
  const [only, ...others] = conditions
  const values = columnOf(range)
  const found = others.length || !values ? undefined : rowsFor(e, only!)
  const known = found && totalOf(e, found, values!, values!.top - columnOf(only!.range)!.top)
  if (known) return known
  const total = new ExactSum()
  let count = 0
  numbersWhere(e, range, conditions, (value) => {
    total.add(value)
    count++
  })
  return { sum: total.total, count }
}

const sumWhere: Aggregate = (e, range, conditions) => totalWhere(e, range, conditions).sum

const averageWhere: Aggregate = (e, range, conditions) => {
  const { sum, count } = totalWhere(e, range, conditions)
  return count === 0 ? DIVISION_BY_ZERO : sum / count
}

function extremeWhere(
  e: Evaluation,
  range: Value,
  conditions: readonly Condition[],
  isBetter: (value: number, best: number) => boolean,
): number {
  let best: number | undefined
  numbersWhere(e, range, conditions, (value) => {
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
  return new Reference([{ sheet, top, left, bottom: top + rows - 1, right: left + columns - 1 }])
}

type Aggregate = (e: Evaluation, range: Value, conditions: readonly Condition[]) => Value

const withOne = (aggregate: Aggregate) =>
  inCell('rx|r', (e, range: Value, criterion: Scalar, values?: Value) =>
    aggregate(e, sameSize(e, values && cellsOf(values), cellsOf(range)), [
      { range, criterion: readCriterion(criterion, e.coercion) },
    ]),
  )

const withMany = (aggregate: Aggregate) =>
  inCell('rrx||rx', (e, range: Value, ...list: Value[]) => aggregate(e, cellsOf(range), conditionsOf(e, list)))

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
