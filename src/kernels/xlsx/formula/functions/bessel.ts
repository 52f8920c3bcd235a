import { logGamma } from './special-functions'

/** Bessel functions of whole order, by series for small values and by integrals for large ones. */
export function bessel(kind: 'I' | 'J' | 'K' | 'Y', x: number, order: number): number {
  switch (kind) {
    case 'I':
      return besselI(x, order)
    case 'J':
      return besselJ(x, order)
    case 'K':
      return besselK(x, order)
    case 'Y':
      return besselY(x, order)
  }
}

function series(x: number, order: number, sign: 1 | -1): number {
  const half = Math.abs(x) / 2
  if (half === 0) return order === 0 ? 1 : 0
  // The first term, (x/2)^n / n!, is taken through logarithms so that a high order overflows
  // neither part. The logarithm of 0 is why zero returns above.
  let term = Math.exp(order * Math.log(half) - logGamma(order + 1))
  let sum = term
  for (let k = 1; k < 1000 && Math.abs(term) > 1e-18 * Math.abs(sum); k++) {
    term *= (sign * half * half) / (k * (k + order))
    sum += term
  }
  return x < 0 && order % 2 ? -sum : sum
}

const besselI = (x: number, order: number) => series(x, order, 1)

/** The mean of a smooth periodic function: evenly spaced points are exact to the last digits. */
function periodicMean(calculate: (angle: number) => number, points: number): number {
  let sum = 0
  for (let i = 0; i < points; i++) sum += calculate((2 * Math.PI * i) / points)
  return sum / points
}

function besselJ(x: number, order: number): number {
  if (Math.abs(x) < 2) return series(x, order, -1)
  const points = Math.ceil(64 + 2 * (Math.abs(x) + order))
  return periodicMean((angle) => Math.cos(order * angle - x * Math.sin(angle)), points)
}

/** Adds up a function from 0 on until it vanishes, by halving steps that suit a fast fall. */
function integrateTail(calculate: (t: number) => number, end: number): number {
  const steps = 4000
  const width = end / steps
  let sum = calculate(0) + calculate(end)
  for (let i = 1; i < steps; i++) sum += (i % 2 ? 4 : 2) * calculate(i * width)
  return (sum * width) / 3
}

function besselK(x: number, order: number): number {
  // Here x * cosh(t) is at least x + 750, and Math.exp gives 0 below about -746. The added part
  // makes room for the growing e^(order * t).
  const end = Math.acosh(1 + 750 / x) + order / Math.max(1, x)
  return integrateTail((t) => {
    const exponent = -x * Math.cosh(t)
    return (Math.exp(exponent + order * t) + Math.exp(exponent - order * t)) / 2
  }, end)
}

function besselY(x: number, order: number): number {
  let [below, value] = [besselYBase(x, 0), besselYBase(x, 1)]
  if (order === 0) return below
  // For order 3 this runs with n = 1 and 2, giving the values of order 2 and then 3.
  for (let n = 1; n < order; n++) [below, value] = [value, ((2 * n) / x) * value - below]
  return value
}

function besselYBase(x: number, order: 0 | 1): number {
  const wave = integrateTail((angle) => Math.sin(x * Math.sin(angle) - order * angle), Math.PI) / Math.PI
  const tail = integrateTail(
    (t) => {
      const growth = order === 0 ? 2 : Math.exp(t) - Math.exp(-t)
      return growth * Math.exp(-x * Math.sinh(t))
    },
    Math.asinh(745 / x),
  )
  return wave - tail / Math.PI
}
