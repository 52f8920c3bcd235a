import { CellError, type Scalar } from '../../store'
import type { BinaryOperator } from '../syntax/expression'
import { type Coercion, DIVISION_BY_ZERO, finite, Matrix, NOT_AVAILABLE, NUMBER_ERROR } from '../value'

type Operation = (one: Scalar, other: Scalar, coercion: Coercion) => Scalar

const arithmetic =
  (calculate: (one: number, other: number) => number | CellError): Operation =>
  (one, other, coercion) => {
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
  if (base === 0 && exponent <= 0) return exponent === 0 ? NUMBER_ERROR : DIVISION_BY_ZERO
  const result = base ** exponent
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
  const a = one instanceof Matrix ? one : new Matrix(1, 1, [one])
  const b = other instanceof Matrix ? other : new Matrix(1, 1, [other])
  return Matrix.fill(Math.max(a.rows, b.rows), Math.max(a.columns, b.columns), (row, column) => {
    const [left, right] = [a.spread(row, column), b.spread(row, column)]
    return left === undefined || right === undefined ? NOT_AVAILABLE : operate(left, right)
  })
}

/** The difference of numbers that are nearly equal is nothing but rounding: a formula's last step leaves it out. */
export function withoutRounding(result: number, one: Scalar, other: Scalar): number {
  const size = Math.max(Math.abs(Number(one)), Math.abs(Number(other)))
  return Math.abs(result) < size * 1e-15 ? 0 : result
}
