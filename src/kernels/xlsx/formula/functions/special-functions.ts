/*
 * Calculates the gamma, beta and error functions by series and continued fractions, and inverts
 * rising functions by halving an interval. Large factors are put together as logarithms and raised
 * only at the end, so that parts that would overflow alone can cancel out. The error functions are
 * incomplete gamma functions of shape 0.5, and the incomplete functions choose the expansion that
 * settles quickly for their argument.
 */
import { NUMBER_ERROR } from '../value'

/** Gamma, beta and error functions, on which the distributions stand. */

const LANCZOS = [
  0.99999999999980993, 676.5203681218851, -1259.1392167224028, 771.32342877765313, -176.61502916214059,
  12.507343278686905, -0.13857109526572012, 9.9843695780195716e-6, 1.5056327351493116e-7,
]

/**
 * Gives the logarithm of gamma's absolute value; `gamma` adds the sign. Below 0.5 the reflection
 * formula leads to 1 - value, which is above 0.5, so the recursion is one step deep.
 */
export function logGamma(value: number): number {
  if (value < 0.5) return Math.log(Math.PI / Math.abs(Math.sin(Math.PI * value))) - logGamma(1 - value)
  const x = value - 1
  // The 7.5 belongs to the coefficients in `LANCZOS`: neither can change without the other.
  const t = x + 7.5
  const series = LANCZOS.reduce(
    (sum, coefficient, index) => (index === 0 ? coefficient : sum + coefficient / (x + index)),
    0,
  )
  return 0.5 * Math.log(2 * Math.PI) + (x + 0.5) * Math.log(t) - t + Math.log(series)
}

export function gamma(value: number): number {
  // Gamma has poles at 0 and at the negative integers.
  if (value <= 0 && Number.isInteger(value)) throw NUMBER_ERROR
  // Integers are multiplied out, so gamma(5) is 2 * 3 * 4 = 24. 171 is the last whose result fits
  // a double.
  if (Number.isInteger(value) && value <= 171) {
    let product = 1
    for (let factor = 2; factor < value; factor++) product *= factor
    return product
  }
  const size = Math.exp(logGamma(value))
  // Between the poles the sign alternates: -0.5 has the floor -1, which is odd, so its gamma is
  // negative.
  return value < 0 && Math.floor(value) % 2 !== 0 ? -size : size
}

/**
 * Stands in for a denominator of 0 in the continued fractions, which could not go on from a
 * division by zero.
 */
const TINY = 1e-300
const MOST_STEPS = 10_000

/** The share of the gamma function's integral up to `x`. */
export function lowerGamma(shape: number, x: number): number {
  if (x <= 0) return 0
  const factor = Math.exp(shape * Math.log(x) - x - logGamma(shape))
  if (x < shape + 1) {
    let term = 1 / shape
    let sum = term
    // Each term comes from the one before. For shape 1 and x 1 the sum 1 + 1/2 + 1/6 + ... nears
    // 1.718, and times the factor 0.368 that is 0.632.
    for (let n = 1; n < MOST_STEPS && Math.abs(term) > Math.abs(sum) * 1e-17; n++) sum += term *= x / (shape + n)
    return sum * factor
  }
  return 1 - factor * upperFraction(shape, x)
}

export function upperGamma(shape: number, x: number): number {
  if (x <= 0) return 1
  // `lowerGamma` takes its series in this range, so the two functions don't call each other in
  // circles. Beyond it the tail is calculated directly, as 1 minus a share close to 1 would lose
  // its digits.
  if (x < shape + 1) return 1 - lowerGamma(shape, x)
  return Math.exp(shape * Math.log(x) - x - logGamma(shape)) * upperFraction(shape, x)
}

function upperFraction(shape: number, x: number): number {
  let b = x + 1 - shape
  let c = 1 / TINY
  let d = 1 / b
  let fraction = d
  for (let n = 1; n < MOST_STEPS; n++) {
    const a = -n * (n - shape)
    b += 2
    d = 1 / (a * d + b || TINY)
    c = b + a / c || TINY
    const step = d * c
    fraction *= step
    // The doubles next to 1 are further away than 1e-16, so this ends the loop once a step changes
    // nothing; `MOST_STEPS` bounds it otherwise.
    if (Math.abs(step - 1) < 1e-16) break
  }
  return fraction
}

export function errorFunction(x: number): number {
  return x < 0 ? -lowerGamma(0.5, x * x) : lowerGamma(0.5, x * x)
}

/** What the error function lacks to 1, also where that is tiny. */
export function errorComplement(x: number): number {
  return x < 0 ? 1 + lowerGamma(0.5, x * x) : upperGamma(0.5, x * x)
}

export const logBeta = (a: number, b: number) => logGamma(a) + logGamma(b) - logGamma(a + b)

/** The share of the beta function's integral up to `x`. */
export function betaShare(x: number, a: number, b: number): number {
  if (x <= 0) return 0
  if (x >= 1) return 1
  const factor = Math.exp(a * Math.log(x) + b * Math.log1p(-x) - logBeta(a, b))
  // The fraction settles quickly only on this side of the bound; on the other side the mirrored
  // share, with x and 1 - x and a and b swapped, is taken from 1.
  return x < (a + 1) / (a + b + 2) ? (factor * betaFraction(x, a, b)) / a : 1 - (factor * betaFraction(1 - x, b, a)) / b
}

function betaFraction(x: number, a: number, b: number): number {
  let c = 1
  let d = 1 / (1 - ((a + b) * x) / (a + 1) || TINY)
  let fraction = d
  for (let m = 1; m < MOST_STEPS; m++) {
    // Each round applies two terms of the fraction, an even and an odd one, and only the odd one
    // is tested for the end.
    const even = (m * (b - m) * x) / ((a + 2 * m - 1) * (a + 2 * m))
    d = 1 / (1 + even * d || TINY)
    c = 1 + even / c || TINY
    fraction *= d * c
    const odd = (-(a + m) * (a + b + m) * x) / ((a + 2 * m) * (a + 2 * m + 1))
    d = 1 / (1 + odd * d || TINY)
    c = 1 + odd / c || TINY
    const step = d * c
    fraction *= step
    if (Math.abs(step - 1) < 1e-16) break
  }
  return fraction
}

/** Finds where a rising function takes a value, between two bounds that may be moved apart. */
export function invert(rising: (x: number) => number, value: number, from: number, to: number): number {
  let [low, high] = [from, to]
  // Moves the upper bound up until it encloses the value, also from below 0: -8, -3, -0.5, 0.75,
  // 1.5.
  for (let i = 0; i < 2000 && rising(high) < value && high < 1e300; i++) high = high <= 0 ? high / 2 + 1 : high * 2
  for (let i = 0; i < 2000 && rising(low) > value && low > -1e300; i++) low = low >= 0 ? low - 1 : low * 2
  for (let i = 0; i < 400; i++) {
    const middle = (low + high) / 2
    // No double lies between the bounds any more, so halving can't get closer.
    if (middle === low || middle === high) break
    if (rising(middle) < value) low = middle
    else high = middle
  }
  return (low + high) / 2
}
