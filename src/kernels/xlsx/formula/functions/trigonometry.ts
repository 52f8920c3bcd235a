/*
 * Builds a table of trigonometric functions on JavaScript's Math, with angles in radians. Most
 * entries go through one of two wrappers: `checked` turns NaN into an error, and `inverse` gives
 * the reciprocal of a Math function.
 */
import { DIVISION_BY_ZERO, finite, NUMBER_ERROR } from '../value'
import { type FunctionTable, plain } from './definition'

const checked = (calculate: (value: number) => number) =>
  plain('n', (value: number) => {
    const result = calculate(value)
    // Outside its domain a Math function gives NaN, as Math.asin(2) does; that must be caught
    // first to become NUMBER_ERROR.
    return Number.isNaN(result) ? NUMBER_ERROR : finite(result)
  })

const inverse = (calculate: (value: number) => number) =>
  plain('n', (value: number) => {
    const divisor = calculate(value)
    // Only an exact zero counts: Math.sin(Math.PI) is about 1.2e-16, so its reciprocal is a huge
    // number and no error.
    return divisor === 0 ? DIVISION_BY_ZERO : 1 / divisor
  })

export const TRIGONOMETRY: FunctionTable = {
  SIN: checked(Math.sin),
  COS: checked(Math.cos),
  TAN: checked(Math.tan),
  ASIN: checked(Math.asin),
  ACOS: checked(Math.acos),
  ATAN: checked(Math.atan),
  ATAN2: plain('nn', (x: number, y: number) => (x === 0 && y === 0 ? DIVISION_BY_ZERO : Math.atan2(y, x))),
  SINH: checked(Math.sinh),
  COSH: checked(Math.cosh),
  TANH: checked(Math.tanh),
  ASINH: checked(Math.asinh),
  ACOSH: checked(Math.acosh),
  ATANH: checked(Math.atanh),
  COT: inverse(Math.tan),
  COTH: inverse(Math.tanh),
  CSC: inverse(Math.sin),
  CSCH: inverse(Math.sinh),
  SEC: inverse(Math.cos),
  SECH: inverse(Math.cosh),
  ACOT: plain('n', (value: number) => Math.PI / 2 - Math.atan(value)),
  ACOTH: checked((value) => Math.log((value + 1) / (value - 1)) / 2),
  DEGREES: plain('n', (value: number) => (value * 180) / Math.PI),
  RADIANS: plain('n', (value: number) => (value * Math.PI) / 180),
}
