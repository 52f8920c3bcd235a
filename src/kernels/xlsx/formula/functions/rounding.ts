/*
 * Rounds numbers to a count of digits or to a multiple of a step, and offers this as a table of
 * formula functions. `roundTo` handles digits and `toMultiple` handles steps, and both take the
 * rounding rule as a function. Both pass the scaled number through `correct` before that rule, so
 * that binary noise can't push `Math.floor` or `Math.ceil` to the wrong neighbour.
 */
import { DIVISION_BY_ZERO, NUMBER_ERROR } from '../value'
import { type FunctionTable, plain } from './definition'

/** Rounds half away from zero, as people do on paper: 2.675 to two digits is 2.68, though its binary form lies below. */
export function roundTo(value: number, digits: number, round: (value: number) => number = Math.round): number {
  const places = Math.trunc(digits)
  if (places > 15) return value
  if (places < -308) return 0
  // Only the size is rounded and the sign comes back last, so -1.29 to one digit with `Math.floor`
  // goes 12.9, 12, 1.2, -1.2.
  const shifted = shift(Math.abs(value), places)
  const rounded = shift(round(correct(shifted)), -places)
  // Subtracting from 0 keeps a negative value that rounds to nothing from becoming -0.
  return value < 0 ? 0 - rounded : rounded
}

/**
 * Moves the decimal point in the written number, since multiplying would bring in binary errors of
 * its own: 2.675 by 2 places is read from "2.675e2" as 267.5.
 */
function shift(value: number, places: number): number {
  const [digits = '0', exponent = '0'] = String(value).split('e')
  return Number(`${digits}e${Number(exponent) + places}`)
}

/** Leaves out what only binary fractions add behind the 15th digit. */
export const correct = (value: number) => (Math.abs(value) < 1e15 ? Number(value.toPrecision(15)) : value)

/** A multiple of `step` near `value`, chosen by `round`. */
export function toMultiple(value: number, step: number, round: (value: number) => number): number {
  // 0.3 / 0.1 gives 2.9999999999999996, which `Math.floor` would turn into 2; corrected, it is 3.
  return step === 0 ? 0 : round(correct(value / step)) * step
}

/** Rounds to a multiple whose sign doesn't matter. */
const ceilingMath = (value: number, step = 1, awayFromZero = 0) => {
  const size = Math.abs(step)
  // With step 2, -5.5 goes up to -4, or to -6 when `awayFromZero` is set, because then its size is
  // rounded up.
  return value < 0 && awayFromZero ? -toMultiple(-value, size, Math.ceil) : toMultiple(value, size, Math.ceil)
}

const floorMath = (value: number, step = 1, towardsZero = 0) => {
  const size = Math.abs(step)
  return value < 0 && towardsZero ? -toMultiple(-value, size, Math.floor) : toMultiple(value, size, Math.floor)
}

const CEILING_PRECISE = plain('n|n', (value: number, step?: number) => ceilingMath(value, step))

export const ROUNDING: FunctionTable = {
  INT: plain('n', (value: number) => Math.floor(value)),
  TRUNC: plain('n|n', (value: number, digits = 0) => roundTo(value, digits, Math.floor)),
  ROUND: plain('nn', (value: number, digits: number) => roundTo(value, digits)),
  ROUNDDOWN: plain('nn', (value: number, digits: number) => roundTo(value, digits, Math.floor)),
  ROUNDUP: plain('nn', (value: number, digits: number) => roundTo(value, digits, Math.ceil)),
  EVEN: plain('n', (value: number) => Math.sign(value) * Math.ceil(Math.abs(value) / 2) * 2),
  ODD: plain('n', (value: number) => (value < 0 ? -1 : 1) * (Math.ceil((Math.abs(value) + 1) / 2) * 2 - 1)),
  MROUND: plain('nn', (value: number, step: number) =>
    value * step < 0 ? NUMBER_ERROR : Math.sign(value) * toMultiple(Math.abs(value), Math.abs(step), Math.round),
  ),
  CEILING: plain('nn', (value: number, step: number) =>
    value > 0 && step < 0 ? NUMBER_ERROR : toMultiple(value, step, Math.ceil),
  ),
  FLOOR: plain('nn', (value: number, step: number) => {
    if (value > 0 && step < 0) return NUMBER_ERROR
    // A zero step is an error only for a value other than 0; FLOOR(0, 0) is 0.
    return step === 0 && value !== 0 ? DIVISION_BY_ZERO : toMultiple(value, step, Math.floor)
  }),
  'CEILING.MATH': plain('n|nn', ceilingMath),
  'CEILING.PRECISE': CEILING_PRECISE,
  'ISO.CEILING': CEILING_PRECISE,
  'ECMA.CEILING': plain('nn', (value: number, step: number) => ceilingMath(value, step)),
  'FLOOR.MATH': plain('n|nn', floorMath),
  'FLOOR.PRECISE': plain('n|n', (value: number, step?: number) => floorMath(value, step)),
}
