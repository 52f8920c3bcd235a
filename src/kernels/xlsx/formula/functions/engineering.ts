/*
 * Turns worksheet arguments into results for number notations, bit operations, error and Bessel
 * functions and unit conversion. Notation functions go through a signed number: digits are read
 * into it, written from it, or both in turn, with truth values refused before any conversion. Bit
 * functions check their range first and then compute. The table at the end binds worksheet names
 * to small factories, so functions of one family differ only in notation, operator or direction.
 */
import type { CellError, Scalar } from '../../store'
import { type Evaluation, finite, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { bessel } from './bessel'
import { type FunctionTable, inCell, plain } from './definition'
import { errorComplement, errorFunction } from './special-functions'
import { convertUnits } from './units'

/** Numbers in other notations, bits, units and special functions. */

const BASES = { BIN: 2, OCT: 8, HEX: 16 } as const
type Notation = keyof typeof BASES

const DIGITS = { BIN: /^[01]*$/, OCT: /^[0-7]*$/, HEX: /^[\da-f]*$/i }

/** Ten digits at most, the first of ten the sign. */
function readDigits(text: string, notation: Notation): number {
  const base = BASES[notation]
  // The length check keeps the value below base ** 10, on which the sign step relies.
  if (text.length > 10 || !DIGITS[notation].test(text)) throw NUMBER_ERROR
  const value = text ? parseInt(text, base) : 0
  // Binary 1000000000 is 512, half of 1024, and so becomes -512, while 111111111 stays 511.
  return value >= base ** 10 / 2 ? value - base ** 10 : value
}

function writeDigits(value: number, notation: Notation, places?: number): string | CellError {
  const base = BASES[notation]
  const whole = Math.trunc(value)
  if (whole < -(base ** 10) / 2 || whole >= base ** 10 / 2) return NUMBER_ERROR
  if (places !== undefined && places < 0) return NUMBER_ERROR
  // A negative number fills all ten digits, so places has no effect here: -1 in binary is 1024 -
  // 1, written 1111111111.
  if (whole < 0) return (whole + base ** 10).toString(base).toUpperCase()
  const text = whole.toString(base).toUpperCase()
  if (places === undefined) return text
  // With 5 in binary, places 5 gives 00101 and places 2 is an error, as 101 needs three digits.
  return Math.trunc(places) < text.length || places > 10 ? NUMBER_ERROR : text.padStart(Math.trunc(places), '0')
}

/** These functions take no truth values. */
function withoutBooleans<Result extends Value>(values: readonly Scalar[], act: () => Result) {
  // The test comes before act, because a truth value could no longer be told apart once converted
  // to a number or text.
  return values.some((value) => typeof value === 'boolean') ? VALUE_ERROR : act()
}

const placesOf = (e: Evaluation, places: Scalar | undefined) => (places === undefined ? undefined : e.number(places))

const toDecimal = (notation: Notation) =>
  inCell('v', (e, text: Scalar) => withoutBooleans([text], () => readDigits(e.text(text), notation)))
const fromDecimal = (notation: Notation) =>
  inCell('v|v', (e, value: Scalar, places?: Scalar) =>
    withoutBooleans([value, places ?? null], () => writeDigits(e.number(value), notation, placesOf(e, places))),
  )
const between = (from: Notation, to: Notation) =>
  inCell('v|v', (e, text: Scalar, places?: Scalar) =>
    withoutBooleans([text, places ?? null], () => writeDigits(readDigits(e.text(text), from), to, placesOf(e, places))),
  )

const MOST_BITS = 2 ** 48

const bits = (combine: (one: bigint, other: bigint) => bigint) =>
  plain('nn', (one: number, other: number) => {
    // BigInt throws on a fraction, so whole numbers must be ensured first. It is used because
    // JavaScript's bit operators cut plain numbers to 32 bits.
    const areRight = [one, other].every((value) => value >= 0 && value < MOST_BITS && Number.isInteger(value))
    return areRight ? Number(combine(BigInt(one), BigInt(other))) : NUMBER_ERROR
  })

const shift = (direction: 1 | -1) =>
  plain('nn', (value: number, places: number) => {
    if (value < 0 || value >= MOST_BITS || !Number.isInteger(value) || Math.abs(places) > 53) return NUMBER_ERROR
    // Negative places shift the other way. Shifting 13 right by 2 gives 13 * 0.25 = 3.25, floored
    // to 3.
    const result = Math.floor(value * 2 ** (Math.trunc(places) * direction))
    return result < MOST_BITS ? result : NUMBER_ERROR
  })

const besselOf = (kind: 'I' | 'J' | 'K' | 'Y') =>
  plain('nn', (x: number, order: number) => {
    const n = Math.trunc(order)
    // K and Y have no finite real value at zero or below.
    return n < 0 || ((kind === 'K' || kind === 'Y') && x <= 0) ? NUMBER_ERROR : finite(bessel(kind, x, n))
  })

const ERFC = plain('n', errorComplement)

export const ENGINEERING: FunctionTable = {
  BIN2DEC: toDecimal('BIN'),
  OCT2DEC: toDecimal('OCT'),
  HEX2DEC: toDecimal('HEX'),
  DEC2BIN: fromDecimal('BIN'),
  DEC2OCT: fromDecimal('OCT'),
  DEC2HEX: fromDecimal('HEX'),
  BIN2OCT: between('BIN', 'OCT'),
  BIN2HEX: between('BIN', 'HEX'),
  OCT2BIN: between('OCT', 'BIN'),
  OCT2HEX: between('OCT', 'HEX'),
  HEX2BIN: between('HEX', 'BIN'),
  HEX2OCT: between('HEX', 'OCT'),
  BITAND: bits((one, other) => one & other),
  BITOR: bits((one, other) => one | other),
  BITXOR: bits((one, other) => one ^ other),
  BITLSHIFT: shift(1),
  BITRSHIFT: shift(-1),
  DELTA: plain('n|n', (one: number, other = 0) => Number(one === other)),
  GESTEP: plain('n|n', (value: number, step = 0) => Number(value >= step)),
  ERF: plain('n|n', (low: number, high?: number) =>
    high === undefined ? errorFunction(low) : errorFunction(high) - errorFunction(low),
  ),
  'ERF.PRECISE': plain('n', errorFunction),
  ERFC,
  'ERFC.PRECISE': ERFC,
  BESSELI: besselOf('I'),
  BESSELJ: besselOf('J'),
  BESSELK: besselOf('K'),
  BESSELY: besselOf('Y'),
  CONVERT: plain('nss', convertUnits),
}
