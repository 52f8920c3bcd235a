import { CellError, type Scalar, type SheetArea } from '../../store'
import { type Evaluation, isOneCell, Matrix, Reference, type Value, VALUE_ERROR } from '../value'
import { findTexts, findValue, nearestRow } from './column-index'
import { hasWildcards, lookupKey, wildcardPattern } from './criterion'

/** A row, column or list of values in which functions look things up. Cells are read one by one, as they are needed. */
export interface Vector {
  readonly length: number
  readonly at: (index: number) => Scalar
  /** Where the values stand, if they are cells of one column. */
  readonly column?: SheetArea
  /** Whether empty cells follow that `length` leaves out. */
  readonly hasRest?: boolean
}

/** The values in one row or column; throws when there are several of both, or an error in their place (a deleted sheet's). */
export function vectorOf(e: Evaluation, value: Value): Vector {
  if (value instanceof CellError) throw value
  const area = value instanceof Reference && value.areas.length === 1 ? value.areas[0] : undefined
  if (area && !isOneCell(area)) {
    if (area.left === area.right) {
      const used = e.used(area)
      return {
        length: used.bottom - used.top + 1,
        at: (index) => e.cell(area.sheet, area.top + index, area.left),
        column: used,
        hasRest: used.bottom < area.bottom,
      }
    }
    if (area.top !== area.bottom) throw VALUE_ERROR
    return {
      length: area.right - area.left + 1,
      at: (index) => e.cell(area.sheet, area.top, area.left + index),
    }
  }
  const { rows, columns, values } = e.table(value)
  if (rows !== 1 && columns !== 1) throw VALUE_ERROR
  return { length: values.length, at: (index) => values[index]! }
}

const INDEXED_LENGTH = 32

/** Place of the first (or last) equal value, from 0; texts may have wildcards. -1 when there is none. */
export function findExactly(
  e: Evaluation,
  vector: Vector,
  value: Scalar,
  options: { wildcards?: boolean; fromEnd?: boolean } = {},
): number {
  const { wildcards = false, fromEnd = false } = options
  const { length, at, column } = vector
  if (wildcards && typeof value === 'string' && hasWildcards(value)) {
    const pattern = wildcardPattern(value)
    const rows =
      column && length > INDEXED_LENGTH ? findTexts(e, column, value, (text) => pattern.test(text)) : undefined
    if (rows) return rows.from < rows.to ? rows.rows[fromEnd ? rows.to - 1 : rows.from]! - column!.top : -1
    return findIndex(e, length, fromEnd, (index) => {
      const one = at(index)
      return typeof one === 'string' && pattern.test(one)
    })
  }
  const key = lookupKey(value ?? 0)
  if (column && length > INDEXED_LENGTH)
    return (findValue(e, column, value ?? 0, fromEnd) ?? column.top - 1) - column.top
  return findIndex(e, length, fromEnd, (index) => lookupKey(at(index)) === key)
}

function findIndex(e: Evaluation, length: number, fromEnd: boolean, matches: (index: number) => boolean): number {
  for (let step = 0; step < length; step++) {
    const index = fromEnd ? length - 1 - step : step
    if (matches(index)) {
      e.spend(step)
      return index
    }
  }
  e.spend(length)
  return -1
}

/**
 * Place of the last value that isn't above `value`, in values that rise (or of the last that isn't below it, in values
 * that fall). Values of other kinds are passed over. -1 when there is none.
 */
export function findSorted(e: Evaluation, { length, at }: Vector, value: Scalar, falls = false): number {
  const wanted = value ?? 0
  const kind = typeof wanted
  let [low, high, found] = [0, length - 1, -1]
  while (low <= high) {
    let middle = (low + high) >>> 1
    const start = middle
    while (middle <= high && (at(middle) === null || typeof at(middle) !== kind)) middle++
    e.spend(1 + middle - start)
    if (middle > high) {
      high = start - 1
      continue
    }
    const order = e.coercion.compare(at(middle), wanted)
    if (falls ? order >= 0 : order <= 0) {
      found = middle
      low = middle + 1
    } else high = start - 1
  }
  return found
}

/** Place of the first empty value; behind the content of a column there is always one. */
export function findEmpty(e: Evaluation, vector: Vector, fromEnd: boolean): number {
  const found = findIndex(e, vector.length, fromEnd, (index) => vector.at(index) === null)
  return found < 0 && vector.hasRest ? vector.length : found
}

/**
 * The nearest value below (-1) or above (1), or an equal one, in values of any order. Numbers stand before texts, texts
 * before booleans.
 */
export function findNearest(
  e: Evaluation,
  { length, at, column }: Vector,
  value: Scalar,
  direction: -1 | 1,
  fromEnd: boolean,
): number {
  const wanted = value ?? 0
  const row = column && length > INDEXED_LENGTH ? nearestRow(e, column, wanted, direction, fromEnd) : undefined
  if (row !== undefined) return row === null ? -1 : row - column!.top
  let best = -1
  e.spend(length)
  for (let step = 0; step < length; step++) {
    const index = fromEnd ? length - 1 - step : step
    const one = at(index)
    if (one === null || one instanceof CellError) continue
    const order = e.coercion.compare(one, wanted)
    if (order === 0) return index
    if (Math.sign(order) !== direction) continue
    if (best < 0 || e.coercion.compare(one, at(best)) * direction < 0) best = index
  }
  return best
}

/** Part of a table: one of its rows or columns, as a reference where the table is one. */
export function sliceOf(value: Value, e: Evaluation, rows: [number, number], columns: [number, number]): Value {
  if (value instanceof Reference && value.areas.length === 1) {
    const { sheet, top, left } = value.areas[0]!
    return new Reference([
      { sheet, top: top + rows[0], left: left + columns[0], bottom: top + rows[1], right: left + columns[1] },
    ])
  }
  const table = e.table(value)
  return Matrix.fill(rows[1] - rows[0] + 1, columns[1] - columns[0] + 1, (row, column) =>
    table.at(rows[0] + row, columns[0] + column),
  )
}

/** How many rows and columns a value has. */
export function sizeOf(e: Evaluation, value: Value): { readonly rows: number; readonly columns: number } {
  if (value instanceof Reference && value.areas.length === 1) {
    const { top, left, bottom, right } = value.areas[0]!
    return { rows: bottom - top + 1, columns: right - left + 1 }
  }
  return e.table(value)
}
