/*
 * Calculates the binary operators of formulas on single values and spreads a calculation over
 * matrices. Each entry of the operator table takes two scalars and a coercion, turns the operands
 * into what it needs and answers with a value or a `CellError`. Failures are returned, not thrown,
 * so they travel on like other values. `combine` knows nothing of operators: it takes a ready
 * function of two scalars and applies it cell by cell.
 */
import { CellError, type Scalar } from '../../store'
import type { BinaryOperator } from '../syntax/expression'
import { type Coercion, DIVISION_BY_ZERO, finite, isRounding, Matrix, NOT_AVAILABLE, NUMBER_ERROR } from '../value'

type Operation = (one: Scalar, other: Scalar, coercion: Coercion) => Scalar

const arithmetic =
  (calculate: (one: number, other: number) => number | CellError): Operation =>
  (one, other, coercion) => {
    // The left operand is converted first, so when both fail it is the left one's error that
    // stands.
    const a = coercion.toNumber(one)
    if (typeof a !== 'number') return a
    const b = coercion.toNumber(other)
    if (typeof b !== 'number') return b
    const result = calculate(a, b)
    return typeof result === 'number' ? finite(result) : result
  }

const comparison =
  (holds: (order: number) => boolean): Operation =>
  (one, other, coercion) => {
    if (one instanceof CellError) return one
    if (other instanceof CellError) return other
    return holds(coercion.compare(one, other))
  }

const equality =
  (isWanted: boolean): Operation =>
  (one, other, coercion) => {
    if (one instanceof CellError) return one
    if (other instanceof CellError) return other
    const isTexts = typeof one === 'string' && typeof other === 'string'
    const isEqual = isTexts ? coercion.isSameText(one, other) : coercion.compare(one, other) === 0
    return isEqual === isWanted
  }

export function power(base: number, exponent: number): number | CellError {
  // JavaScript gives 1 for 0 ** 0 and Infinity for 0 ** -1, so a base of 0 is caught before
  // calculating.
  if (base === 0 && exponent <= 0) return exponent === 0 ? NUMBER_ERROR : DIVISION_BY_ZERO
  const result = base ** exponent
  // A negative base with a fractional exponent, as in (-8) ** 0.5, gives NaN. An overflow to
  // Infinity passes here and meets `finite` in `arithmetic`.
  return Number.isNaN(result) ? NUMBER_ERROR : result
}

export const OPERATIONS: Readonly<Record<BinaryOperator, Operation>> = {
  '+': arithmetic((a, b) => a + b),
  '-': arithmetic((a, b) => a - b),
  '*': arithmetic((a, b) => a * b),
  '/': arithmetic((a, b) => (b === 0 ? DIVISION_BY_ZERO : a / b)),
  '^': arithmetic(power),
  '&': (one, other, coercion) => {
    const a = coercion.toText(one)
    if (typeof a !== 'string') return a
    const b = coercion.toText(other)
    return typeof b === 'string' ? a + b : b
  },
  '=': equality(true),
  '<>': equality(false),
  '<': comparison((order) => order < 0),
  '>': comparison((order) => order > 0),
  '<=': comparison((order) => order <= 0),
  '>=': comparison((order) => order >= 0),
}

/** An operation on values of which some may be several: rows and columns meet one by one. */
export function combine(
  one: Scalar | Matrix,
  other: Scalar | Matrix,
  operate: (one: Scalar, other: Scalar) => Scalar,
): Scalar | Matrix {
  if (!(one instanceof Matrix) && !(other instanceof Matrix)) return operate(one, other)
  if (!(other instanceof Matrix)) return (one as Matrix).map((value) => operate(value, other))
  if (!(one instanceof Matrix)) return other.map((value) => operate(one, value))
  // With equal shapes one index names the same cell on both sides, so nothing has to be spread.
  if (one.rows === other.rows && one.columns === other.columns) {
    const { values } = other
    return new Matrix(
      one.rows,
      one.columns,
      one.values.map((value, place) => operate(value, values[place]!)),
    )
  }
  // 3 rows by 1 column with 1 row by 4 columns gives 3 by 4. A cell for which either side has no
  // value becomes NOT_AVAILABLE.
  return Matrix.fill(Math.max(one.rows, other.rows), Math.max(one.columns, other.columns), (row, column) => {
    const [left, right] = [one.spread(row, column), other.spread(row, column)]
    return left === undefined || right === undefined ? NOT_AVAILABLE : operate(left, right)
  })
}

/** The difference of numbers that are nearly equal is nothing but rounding: a formula's last step leaves it out. */
export const withoutRounding = (result: number, one: Scalar, other: Scalar): number =>
  isRounding(result, Number(one), Number(other)) ? 0 : result
