/*
 * Combines truth values and applies lambdas over arrays. AND, OR and XOR first collect their truth
 * values through `truths`. The array functions check their lambda with `lambdaOf` and then call it
 * for each place; all but REDUCE pass its answer through `once`, so that one place holds one
 * scalar. Errors in the arguments are thrown, while an unsuitable answer of a lambda becomes an
 * error in its own place only.
 */
import { CellError, type Scalar } from '../../store'
import {
  CALCULATION_ERROR,
  type Evaluation,
  Lambda,
  Matrix,
  NOT_AVAILABLE,
  Reference,
  type Value,
  VALUE_ERROR,
} from '../value'
import { type FunctionTable, inCell, plain } from './definition'
import { sizeOf, sliceOf } from './vector'

/** The truth values of all arguments. Texts in cells and arrays are passed over; without any value the call fails. */
function truths(e: Evaluation, values: readonly Value[]): boolean[] {
  const found: boolean[] = []
  const add = (value: Scalar) => {
    // Thrown at once, so an error in a cell wins even if an earlier value has settled the answer.
    if (value instanceof CellError) throw value
    if (typeof value === 'boolean' || typeof value === 'number') found.push(Boolean(value))
  }
  for (const value of values) {
    if (value instanceof Reference) for (const area of value.areas) e.cells(area, add)
    else if (value instanceof Matrix) value.values.forEach(add)
    else found.push(e.boolean(value))
  }
  if (found.length === 0) throw VALUE_ERROR
  return found
}

/**
 * An error standing where the function belongs is passed on as it is, not replaced by the general
 * value error.
 */
function lambdaOf(value: Value | undefined): Lambda {
  if (value instanceof CellError) throw value
  if (!(value instanceof Lambda)) throw VALUE_ERROR
  return value
}

/** What a function gives for one place; several values in one place are no value. */
function once(e: Evaluation, lambda: Lambda, values: readonly Value[]): Scalar {
  // A lambda may answer with a reference, so it is read before its size is judged.
  const result = e.read(lambda.call(e, values))
  if (!(result instanceof Matrix)) return result
  return result.values.length === 1 ? result.values[0]! : CALCULATION_ERROR
}

function map(e: Evaluation, ...list: Value[]): Value {
  const lambda = lambdaOf(list.at(-1))
  const tables = list.slice(0, -1).map((value) => e.table(value))
  // The result is as large as the largest table in each direction. Where a smaller one has no
  // value to spread, the place gets #N/A without a call.
  const rows = Math.max(...tables.map((table) => table.rows))
  const columns = Math.max(...tables.map((table) => table.columns))
  return Matrix.fill(rows, columns, (row, column) => {
    const values = tables.map((table) => table.spread(row, column))
    return values.includes(undefined) ? NOT_AVAILABLE : once(e, lambda, values as Scalar[])
  })
}

function reduce(e: Evaluation, first: Value, list: Value, function_: Value): Value {
  const lambda = lambdaOf(function_)
  let result = first
  // The running result stays a full `Value`, so a lambda may build up an array here, which SCAN
  // does not allow.
  for (const value of e.table(list).values) result = lambda.call(e, [result, value])
  return result
}

const ARRAY = { givesArray: true, takesArrays: true }

export const LOGICAL: FunctionTable = {
  AND: inCell('r||r', (e, ...values: Value[]) => truths(e, values).every(Boolean)),
  OR: inCell('r||r', (e, ...values: Value[]) => truths(e, values).some(Boolean)),
  XOR: inCell('r||r', (e, ...values: Value[]) => truths(e, values).filter(Boolean).length % 2 === 1),
  NOT: plain('b', (value: boolean) => !value),
  TRUE: plain('', () => true),
  FALSE: plain('', () => false),
  MAP: inCell('rr||r', map, ARRAY),
  REDUCE: inCell('rrr', reduce, ARRAY),
  SCAN: inCell(
    'rrr',
    (e, first: Value, list: Value, function_: Value) => {
      const lambda = lambdaOf(function_)
      const table = e.table(list)
      let result: Value = first
      return new Matrix(
        table.rows,
        table.columns,
        table.values.map((value) => {
          // Each answer is the input of the next call, so the order of the values matters:
          // starting at 0 and adding 1, 2 and 3 gives 1, 3 and 6.
          const next = once(e, lambda, [result, value])
          result = next
          return next
        }),
      )
    },
    ARRAY,
  ),
  BYROW: inCell(
    'rr',
    (e, list: Value, function_: Value) => {
      const { rows, columns } = sizeOf(e, list)
      const lambda = lambdaOf(function_)
      // The lambda gets the whole row as one argument and has to bring it down to one value.
      return Matrix.fill(rows, 1, (row) => once(e, lambda, [sliceOf(list, e, [row, row], [0, columns - 1])]))
    },
    ARRAY,
  ),
  BYCOL: inCell(
    'rr',
    (e, list: Value, function_: Value) => {
      const { rows, columns } = sizeOf(e, list)
      const lambda = lambdaOf(function_)
      return Matrix.fill(1, columns, (_, column) =>
        once(e, lambda, [sliceOf(list, e, [0, rows - 1], [column, column])]),
      )
    },
    ARRAY,
  ),
  MAKEARRAY: inCell(
    'nnr',
    (e, rows: number, columns: number, function_: Value) => {
      const lambda = lambdaOf(function_)
      // Sizes are checked before cutting fractions, so 0.5 fails and 2.7 gives 2.
      if (rows < 1 || columns < 1) return VALUE_ERROR
      // The cost is charged before the matrix is built, so that a huge size is accounted for
      // first.
      e.spend(rows * columns)
      return Matrix.fill(Math.trunc(rows), Math.trunc(columns), (row, column) => once(e, lambda, [row + 1, column + 1]))
    },
    ARRAY,
  ),
}
