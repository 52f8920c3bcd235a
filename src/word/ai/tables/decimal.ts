/*
 * Does exact decimal arithmetic on a bigint coefficient and a power-of-ten scale, so no value
 * passes through floating point. Text enters through `parse`; each operation turns its operands
 * into whole numbers, calculates on those and returns a new object. Sums, differences and products
 * end in `checked`, while division and narrowing go through `quotient`, the one place that rounds.
 * Input or results beyond the fixed bounds throw an `invalidTable` error.
 */
import { invalidTable } from './table-error'

export type Rounding = 'halfEven' | 'halfUp' | 'truncate'

export const roundings: readonly Rounding[] = ['halfEven', 'halfUp', 'truncate']

const LONGEST = 256
const MOST_TYPED_DIGITS = 64
const MOST_DIGITS = 128

function powerOfTen(exponent: number): bigint {
  if (exponent < 0 || exponent > 512) throw invalidTable('Decimal scale budget exceeded.')
  return 10n ** BigInt(exponent)
}

const magnitude = (value: bigint) => (value < 0n ? -value : value)

function quotient(numerator: bigint, denominator: bigint, scale: number, rounding: Rounding): BoundedDecimal {
  const isSound = denominator !== 0n && Number.isInteger(scale) && scale >= 0 && scale <= 64
  if (!isSound || !roundings.includes(rounding)) {
    throw invalidTable('Invalid decimal division scale, rounding or divisor.')
  }
  let result = numerator / denominator
  if (rounding !== 'truncate') {
    // Doubling the remainder compares it with one half without fractions. For 100 / 8 the result
    // is 12, remainder 4, and 8 equals 8: a tie, so `halfEven` keeps the even 12 and `halfUp`
    // gives 13.
    const twice = 2n * magnitude(numerator % denominator)
    const whole = magnitude(denominator)
    const isUp = twice > whole || (twice === whole && (rounding === 'halfUp' || result % 2n !== 0n))
    // Steps away from zero. The sign comes from the operands because a truncated result of 0 has
    // lost it.
    if (isUp) result += numerator < 0n === denominator < 0n ? 1n : -1n
  }
  return checked(result, scale)
}

function checked(coefficient: bigint, scale: number): BoundedDecimal {
  if (coefficient.toString().length > LONGEST || scale > MOST_DIGITS) {
    throw invalidTable('Decimal arithmetic budget exceeded.')
  }
  return new BoundedDecimal(coefficient, scale)
}

/** An exact decimal number of bounded length: `coefficient` × 10^-`scale`. Zeros at its end stay. */
export class BoundedDecimal {
  constructor(
    readonly coefficient: bigint,
    readonly scale: number,
  ) {}

  static parse(text: unknown): BoundedDecimal {
    const parts = typeof text === 'string' && text.length <= LONGEST ? /^(-?)(\d+)(?:\.(\d+))?$/.exec(text) : null
    if (!parts) throw invalidTable('Expected a bounded decimal string without exponent notation.')
    const [, sign, whole, fraction = ''] = parts
    if (fraction.length > MOST_TYPED_DIGITS) throw invalidTable('Decimal scale exceeds 64.')
    // "1.50" becomes coefficient 150 with scale 2, so the typed zero survives.
    return new BoundedDecimal(BigInt(sign! + whole! + fraction), fraction.length)
  }

  private aligned(other: BoundedDecimal): readonly [bigint, bigint, number] {
    const scale = Math.max(this.scale, other.scale)
    // Both get the larger scale: 1.5 and 0.25 become 150 and 25 at scale 2. The exponent is
    // therefore never negative.
    const at = (one: BoundedDecimal) => one.coefficient * powerOfTen(scale - one.scale)
    return [at(this), at(other), scale]
  }

  add(other: BoundedDecimal): BoundedDecimal {
    const [a, b, scale] = this.aligned(other)
    return checked(a + b, scale)
  }

  subtract(other: BoundedDecimal): BoundedDecimal {
    const [a, b, scale] = this.aligned(other)
    return checked(a - b, scale)
  }

  multiply(other: BoundedDecimal): BoundedDecimal {
    return checked(this.coefficient * other.coefficient, this.scale + other.scale)
  }

  compare(other: BoundedDecimal): -1 | 0 | 1 {
    const [a, b] = this.aligned(other)
    return a === b ? 0 : a < b ? -1 : 1
  }

  divide(divisor: BoundedDecimal, scale = 12, rounding: Rounding = 'halfEven'): BoundedDecimal {
    if (divisor.coefficient === 0n) throw invalidTable('Division by zero.')
    // Moves both scales into whole numbers before dividing: 1.5 / 0.25 at scale 2 is 150000 / 250
    // = 600, which reads 6.00.
    const numerator = this.coefficient * powerOfTen(divisor.scale + scale)
    return quotient(numerator, divisor.coefficient * powerOfTen(this.scale), scale, rounding)
  }

  quantize(scale: number, rounding: Rounding = 'halfEven'): BoundedDecimal {
    if (!Number.isInteger(scale) || scale < 0 || scale > 64)
      throw invalidTable('Output scale must be between 0 and 64.')
    // Widening only adds zeros; narrowing rounds, so 2.665 at scale 2 gives 2.66 under `halfEven`.
    if (scale >= this.scale) return checked(this.coefficient * powerOfTen(scale - this.scale), scale)
    return quotient(this.coefficient, powerOfTen(this.scale - scale), scale, rounding)
  }

  toString(): string {
    // Padding guarantees a digit before the point: coefficient 5 at scale 3 becomes "0005", then
    // 0.005.
    const digits = magnitude(this.coefficient)
      .toString()
      .padStart(this.scale + 1, '0')
    const at = digits.length - this.scale
    return `${this.coefficient < 0n ? '-' : ''}${digits.slice(0, at)}${this.scale > 0 ? `.${digits.slice(at)}` : ''}`
  }
}
