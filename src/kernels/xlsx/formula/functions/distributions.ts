/*
 * Calculates probability distributions, their inverses and the tests built on them. Most
 * cumulative shares come down to the incomplete beta or gamma function or the error function, and
 * many densities are summed as logarithms before `Math.exp`, since their factors alone could
 * overflow. Inverses mostly hand a rising function to `invert`, so falling tails are negated
 * together with the share they must reach. Arguments pass through `demand` first in most
 * functions, whose thrown error becomes the result in `callFunction`. The table at the end gives
 * older and newer names the same definition where both mean the same.
 */
import { CellError } from '../../store'
import { DIVISION_BY_ZERO, type Evaluation, NOT_AVAILABLE, NUMBER_ERROR, type Value } from '../value'
import { type FunctionTable, inCell, plain } from './definition'
import {
  betaShare,
  errorComplement,
  gamma,
  invert,
  logBeta,
  logGamma,
  lowerGamma,
  upperGamma,
} from './special-functions'
import { meanOf, numbersOf, squaredDeviations, varianceOf } from './statistics'
import { combinations } from './combinations'

/** Probability distributions, their inverses, and the tests that stand on them. */

function demand(...conditions: readonly boolean[]): void {
  // Comparisons with NaN are false, so such an argument fails as well. All conditions are
  // evaluated before the call, so none can shield a later one.
  if (conditions.includes(false)) throw NUMBER_ERROR
}

/**
 * The share below `z`. The complement gives small left tails directly, where subtracting from 1
 * would lose their digits; for 0 it is 1, which gives 0.5.
 */
export const normalShare = (z: number) => errorComplement(-z / Math.SQRT2) / 2
const normalDensity = (z: number) => Math.exp((-z * z) / 2) / Math.sqrt(2 * Math.PI)

export function normalInverse(share: number): number {
  demand(share > 0, share < 1)
  if (share === 0.5) return 0
  // The curve is symmetric, so the upper half is mirrored and the search below only has to cover
  // negative values.
  if (share > 0.5) return -normalInverse(1 - share)
  return invert(normalShare, share, -40, 0)
}

function normal(x: number, mean: number, deviation: number, isCumulative: boolean): number {
  demand(deviation > 0)
  // Works on the standard curve; the density must then be divided by the deviation, since
  // stretching the curve lowers it by as much.
  const z = (x - mean) / deviation
  return isCumulative ? normalShare(z) : normalDensity(z) / deviation
}

/** The share in both tails of the t distribution beyond `t`. */
const studentTails = (t: number, freedom: number) => betaShare(freedom / (freedom + t * t), freedom / 2, 0.5)

function student(t: number, degrees: number, isCumulative: boolean): number {
  const freedom = Math.trunc(degrees)
  demand(freedom >= 1)
  // `studentTails` depends only on the square of `t`, so the sign decides here whether half of the
  // tails is the answer or what must be taken off 1.
  if (isCumulative) return t < 0 ? studentTails(t, freedom) / 2 : 1 - studentTails(t, freedom) / 2
  // The gamma functions overflow for many degrees of freedom, while the difference of their
  // logarithms stays small.
  const scale = logGamma((freedom + 1) / 2) - logGamma(freedom / 2) - Math.log(freedom * Math.PI) / 2
  return Math.exp(scale - ((freedom + 1) / 2) * Math.log1p((t * t) / freedom))
}

function studentTwoTailedInverse(share: number, degrees: number): number {
  const freedom = Math.trunc(degrees)
  demand(share > 0, share <= 1, freedom >= 1)
  // The tails shrink as `t` grows, so both they and the share are negated to search in a rising
  // function.
  return invert((t) => -studentTails(t, freedom), -share, 0, 10)
}

function studentInverse(share: number, degrees: number): number {
  demand(share > 0, share < 1)
  if (share === 0.5) return 0
  // One tail is doubled to ask for both. Shares of 0.05 and 0.95 both ask for 0.1 and differ only
  // in the sign of the result.
  const size = studentTwoTailedInverse(share < 0.5 ? share * 2 : (1 - share) * 2, degrees)
  return share < 0.5 ? -size : size
}

function chiSquared(x: number, degrees: number, isCumulative: boolean): number {
  const freedom = Math.trunc(degrees)
  demand(x >= 0, freedom >= 1)
  if (isCumulative) return lowerGamma(freedom / 2, x / 2)
  // The chi-squared distribution is a gamma distribution with half the degrees as its shape and a
  // scale of 2.
  return gammaDensity(x, freedom / 2, 2)
}

function chiSquaredRight(x: number, degrees: number): number {
  const freedom = Math.trunc(degrees)
  demand(x >= 0, freedom >= 1)
  // Taken directly, not as 1 minus the left share, so that very small tails keep their digits.
  return upperGamma(freedom / 2, x / 2)
}

function chiSquaredRightInverse(share: number, degrees: number): number {
  const freedom = Math.trunc(degrees)
  demand(share > 0, share <= 1, freedom >= 1)
  // The whole share lies to the right of 0, so that case is answered without a search.
  return share === 1 ? 0 : invert((x) => -upperGamma(freedom / 2, x / 2), -share, 0, freedom * 2)
}

function gammaDensity(x: number, shape: number, scale: number): number {
  // Must come before the logarithm: at 0 with a shape of 1, the product of 0 and minus infinity
  // would be NaN, where the density is 1 / scale.
  if (x === 0) return shape < 1 ? Infinity : shape === 1 ? 1 / scale : 0
  return Math.exp((shape - 1) * Math.log(x) - x / scale - shape * Math.log(scale) - logGamma(shape))
}

function gammaDistribution(x: number, shape: number, scale: number, isCumulative: boolean): number {
  demand(x >= 0, shape > 0, scale > 0)
  return isCumulative ? lowerGamma(shape, x / scale) : gammaDensity(x, shape, scale)
}

function gammaInverse(share: number, shape: number, scale: number): number {
  demand(share >= 0, share < 1, shape > 0, scale > 0)
  // Searches with a scale of 1 and stretches the result afterwards, so the range of the search
  // depends on the shape alone.
  return share === 0 ? 0 : invert((x) => lowerGamma(shape, x), share, 0, shape * 2) * scale
}

function beta(x: number, a: number, b: number, isCumulative: boolean, low = 0, high = 1): number {
  demand(a > 0, b > 0, x >= low, x <= high, low < high)
  // Moves `x` from the given bounds to between 0 and 1: 3 within 1 to 5 becomes 0.5. The density
  // is divided by the width of the bounds for the same reason.
  const place = (x - low) / (high - low)
  if (isCumulative) return betaShare(place, a, b)
  return Math.exp((a - 1) * Math.log(place) + (b - 1) * Math.log1p(-place) - logBeta(a, b)) / (high - low)
}

function betaInverse(share: number, a: number, b: number, low = 0, high = 1): number {
  demand(share > 0, share <= 1, a > 0, b > 0, low < high)
  // The search runs between 0 and 1, and its result is moved back into the given bounds.
  return low + invert((x) => betaShare(x, a, b), share, 0, 1) * (high - low)
}

/**
 * The share above `x`. It swaps the two halves of the beta function that `fisher` uses for the
 * share below, which avoids a subtraction from 1.
 */
const fisherRight = (x: number, one: number, other: number) => betaShare(other / (other + one * x), other / 2, one / 2)

function fisher(x: number, degrees: number, otherDegrees: number, isCumulative: boolean): number {
  const [one, other] = [Math.trunc(degrees), Math.trunc(otherDegrees)]
  demand(x >= 0, one >= 1, other >= 1)
  if (isCumulative) return betaShare((one * x) / (one * x + other), one / 2, other / 2)
  const size =
    (one / 2) * Math.log(one / other) +
    (one / 2 - 1) * Math.log(x) -
    ((one + other) / 2) * Math.log1p((one * x) / other)
  return Math.exp(size - logBeta(one / 2, other / 2))
}

function fisherRightInverse(share: number, degrees: number, otherDegrees: number): number {
  const [one, other] = [Math.trunc(degrees), Math.trunc(otherDegrees)]
  demand(share > 0, share <= 1, one >= 1, other >= 1)
  // The right tail falls as `x` grows, hence the negated function and share. `F.INV` comes here
  // too, with 1 minus its share.
  return share === 1 ? 0 : invert((x) => -fisherRight(x, one, other), -share, 0, 4)
}

/**
 * The logarithm of the ways to choose `k` of `n`, with each factorial written as the gamma
 * function of one more.
 */
const logCombinations = (n: number, k: number) => logGamma(n + 1) - logGamma(k + 1) - logGamma(n - k + 1)

function binomialChance(successes: number, trials: number, chance: number): number {
  // With a chance of 0 or 1 only one outcome is possible, none or all of the trials. The
  // logarithms below would be infinite there.
  if (chance === 0 || chance === 1) return successes === trials * chance ? 1 : 0
  // Few trials are multiplied out directly; from 50 on the sum of logarithms keeps huge counts and
  // tiny powers from meeting as factors.
  if (trials < 50) return combinations(trials, successes) * chance ** successes * (1 - chance) ** (trials - successes)
  return Math.exp(
    logCombinations(trials, successes) + successes * Math.log(chance) + (trials - successes) * Math.log1p(-chance),
  )
}

function binomial(successes: number, trials: number, chance: number, isCumulative: boolean): number {
  const [k, n] = [Math.trunc(successes), Math.trunc(trials)]
  demand(k >= 0, k <= n, chance >= 0, chance <= 1)
  if (!isCumulative) return binomialChance(k, n, chance)
  // All trials or fewer is certain; without this case the beta function would get 0 as its last
  // parameter.
  return k === n ? 1 : 1 - betaShare(chance, k + 1, n - k)
}

function binomialInverse(trials: number, chance: number, share: number): number {
  const n = Math.trunc(trials)
  demand(n >= 0, chance > 0, chance < 1, share > 0, share < 1)
  let [low, high] = [0, n]
  // Halves the range to find the smallest count whose cumulative share reaches `share`. The answer
  // stays between `low` and `high`, since `n` itself always has a share of 1. For 2 trials with a
  // chance of 0.5 the shares are 0.25, 0.75 and 1, so a share of 0.5 gives 1.
  while (low < high) {
    const middle = (low + high) >>> 1
    if (binomial(middle, n, chance, true) >= share) high = middle
    else low = middle + 1
  }
  return low
}

function poisson(events: number, mean: number, isCumulative: boolean): number {
  const k = Math.trunc(events)
  demand(k >= 0, mean >= 0)
  // The chance of at most `k` events equals the upper gamma share with shape `k + 1`, so no terms
  // have to be added up.
  if (isCumulative) return upperGamma(k + 1, mean)
  // With a mean of 0 there are no events at all; the formula would multiply 0 by an infinite
  // logarithm for `k` = 0.
  return mean === 0 ? Number(k === 0) : Math.exp(k * Math.log(mean) - mean - logGamma(k + 1))
}

function negativeBinomial(failures: number, successes: number, chance: number, isCumulative: boolean): number {
  const [f, s] = [Math.trunc(failures), Math.trunc(successes)]
  demand(f >= 0, s >= 1, chance > 0, chance < 1)
  if (isCumulative) return betaShare(chance, s, f + 1)
  // The last trial is always a success, so only the places of the other `s - 1` are free. One
  // failure before 2 successes at a chance of 0.5 gives 2 × 0.25 × 0.5 = 0.25.
  return Math.exp(logCombinations(f + s - 1, s - 1) + s * Math.log(chance) + f * Math.log1p(-chance))
}

function hypergeometric(
  found: number,
  sample: number,
  successes: number,
  population: number,
  isCumulative: boolean,
): number {
  const [x, n, m, size] = [found, sample, successes, population].map(Math.trunc) as [number, number, number, number]
  // The sample must take some successes when the failures don't suffice to fill it: 8 drawn from
  // 10 with 5 successes hold at least 3.
  demand(x >= 0, x <= Math.min(n, m), x >= n + m - size, n > 0, n <= size, m > 0, m <= size)
  const chance = (k: number) =>
    Math.exp(logCombinations(m, k) + logCombinations(size - m, n - k) - logCombinations(size, n))
  if (!isCumulative) return chance(x)
  let sum = 0
  // Starts at the smallest count that is possible, because below it `n - k` would exceed the
  // failures there are.
  for (let k = Math.max(0, n + m - size); k <= x; k++) sum += chance(k)
  return sum
}

function exponential(x: number, rate: number, isCumulative: boolean): number {
  demand(x >= 0, rate > 0)
  // `Math.expm1` keeps the digits of small shares, where 1 minus an exponential close to 1 would
  // lose them.
  return isCumulative ? -Math.expm1(-rate * x) : rate * Math.exp(-rate * x)
}

function weibull(x: number, shape: number, scale: number, isCumulative: boolean): number {
  demand(x >= 0, shape > 0, scale > 0)
  // With a shape of 1 this is `x / scale`, and the distribution is the exponential one with a rate
  // of 1 / scale.
  const power = (x / scale) ** shape
  return isCumulative ? -Math.expm1(-power) : (shape / scale) * (x / scale) ** (shape - 1) * Math.exp(-power)
}

function logNormal(x: number, mean: number, deviation: number, isCumulative: boolean): number {
  demand(x > 0, deviation > 0)
  // The logarithm of `x` follows the normal curve, so `mean` and `deviation` are those of the
  // logarithms. The density is divided by `x` as well, for the change of variable.
  const z = (Math.log(x) - mean) / deviation
  return isCumulative ? normalShare(z) : normalDensity(z) / (deviation * x)
}

/** The numbers of two lists at places where both have one. */
export function pairsOf(e: Evaluation, one: Value, other: Value): [number[], number[]] {
  const [a, b] = [e.table(one).values, e.table(other).values]
  // Only the number of cells must agree, so a row of six pairs with a block of two by three.
  if (a.length !== b.length) throw NOT_AVAILABLE
  const pairs: [number[], number[]] = [[], []]
  for (const [index, x] of a.entries()) {
    const y = b[index]!
    if (x instanceof CellError) throw x
    if (y instanceof CellError) throw y
    // A pair is dropped as a whole when either side isn't a number, which keeps both lists the
    // same length and in step.
    if (typeof x !== 'number' || typeof y !== 'number') continue
    pairs[0].push(x)
    pairs[1].push(y)
  }
  return pairs
}

function studentTest(e: Evaluation, one: Value, other: Value, tails: number, kind: number): Value {
  const type = Math.trunc(kind)
  demand([1, 2].includes(Math.trunc(tails)), type >= 1, type <= 3)
  // Takes the share of both tails and halves it for one. The sign of `t` has no effect, so the
  // order of the lists doesn't matter.
  const share = (t: number, freedom: number) =>
    (betaShare(freedom / (freedom + t * t), freedom / 2, 0.5) * Math.trunc(tails)) / 2
  // Type 1 tests the differences within pairs, so it needs `pairsOf`; the other types take the
  // numbers of each list for themselves, and the lists may differ in length.
  if (type === 1) {
    const [a, b] = pairsOf(e, one, other)
    const differences = a.map((value, index) => value - b[index]!)
    const error = Math.sqrt(varianceOf(differences, true) / differences.length)
    return error === 0 ? DIVISION_BY_ZERO : share(meanOf(differences) / error, differences.length - 1)
  }
  const [a, b] = [numbersOf(e, [one]), numbersOf(e, [other])]
  const difference = meanOf(a) - meanOf(b)
  if (type === 2) {
    const freedom = a.length + b.length - 2
    // Type 2 assumes one common variance, so the squared deviations of both lists are put
    // together, with one degree lost for each mean.
    const pooled = (squaredDeviations(a) + squaredDeviations(b)) / freedom
    return share(difference / Math.sqrt(pooled * (1 / a.length + 1 / b.length)), freedom)
  }
  const [first, second] = [varianceOf(a, true) / a.length, varianceOf(b, true) / b.length]
  // Type 3 lets the variances differ and estimates the degrees of freedom from them. The result is
  // usually not whole and is used so, without cutting it.
  const freedom = (first + second) ** 2 / (first ** 2 / (a.length - 1) + second ** 2 / (b.length - 1))
  return share(difference / Math.sqrt(first + second), freedom)
}

function chiTest(e: Evaluation, actual: Value, expected: Value): Value {
  const [a, b] = [e.table(actual), e.table(expected)]
  if (a.rows !== b.rows || a.columns !== b.columns) return NOT_AVAILABLE
  let sum = 0
  for (const [index, value] of a.values.entries()) {
    const wanted = b.values[index]!
    if (typeof value !== 'number' || typeof wanted !== 'number') continue
    if (wanted === 0) return DIVISION_BY_ZERO
    sum += (value - wanted) ** 2 / wanted
  }
  // A single row or column has one degree less than cells, a block the product of rows and columns
  // less one each: 2 by 3 gives 2. A single cell leaves 0, which `chiSquaredRight` refuses.
  const isLine = a.rows === 1 || a.columns === 1
  return chiSquaredRight(sum, isLine ? a.values.length - 1 : (a.rows - 1) * (a.columns - 1))
}

function fisherTest(e: Evaluation, one: Value, other: Value): number {
  const [a, b] = [numbersOf(e, [one]), numbersOf(e, [other])]
  const right = fisherRight(varianceOf(a, true) / varianceOf(b, true), a.length - 1, b.length - 1)
  // Doubles the smaller tail, so that swapping the lists gives the same result.
  return 2 * Math.min(right, 1 - right)
}

function zTest(e: Evaluation, list: Value, value: number, deviation?: number): number {
  const numbers = numbersOf(e, [list])
  // Without a given deviation, that of the list itself is used. The result is the share above the
  // mean found, so only one tail.
  const spread = deviation ?? Math.sqrt(varianceOf(numbers, true))
  return 1 - normalShare((meanOf(numbers) - value) / (spread / Math.sqrt(numbers.length)))
}

const withFlag = (signature: string, distribution: (...values: never[]) => number) => plain(signature, distribution)

/**
 * The definitions from here to the table are named because each stands there under two names.
 */
const NORMINV = plain('nnn', (share: number, mean: number, deviation: number) => {
  demand(deviation > 0)
  return mean + deviation * normalInverse(share)
})
const NORMSINV = plain('n', normalInverse)
const LOGINV = plain('nnn', (share: number, mean: number, deviation: number) => {
  demand(deviation > 0)
  return Math.exp(mean + deviation * normalInverse(share))
})
const CHIDIST = plain('nn', chiSquaredRight)
const CHIINV = plain('nn', chiSquaredRightInverse)
const FDIST = plain('nnn', (x: number, one: number, other: number) => {
  // Checked before cutting to whole numbers, which is enough, since a number of at least 1 can't
  // fall below 1 that way.
  demand(x >= 0, one >= 1, other >= 1)
  return fisherRight(x, Math.trunc(one), Math.trunc(other))
})
const FINV = plain('nnn', fisherRightInverse)
/**
 * Takes the share of both tails together, unlike `T.INV`, which takes the share on the left.
 */
const TINV = plain('nn', studentTwoTailedInverse)
const GAMMAINV = plain('nnn', gammaInverse)
const GAMMALN = plain('n', (value: number) => (value <= 0 ? NUMBER_ERROR : logGamma(value)))
const BETAINV = plain('nnn|nn', betaInverse)
const CRITBINOM = plain('nnn', binomialInverse)
const CONFIDENCE = plain('nnn', (share: number, deviation: number, size: number) => {
  demand(share > 0, share < 1, deviation > 0, size >= 1)
  // Half of the share is left out on each side, so 0.05 asks for the point with 0.975 below it,
  // about 1.96.
  return (normalInverse(1 - share / 2) * deviation) / Math.sqrt(Math.trunc(size))
})
const CHITEST = inCell('rr', chiTest)
const FTEST = inCell('rr', fisherTest)
const TTEST = inCell('rrnn', studentTest)
const ZTEST = inCell('rn|n', zTest)
const POISSON = withFlag('nnb', poisson)
const WEIBULL = withFlag('nnnb', weibull)
const EXPONDIST = withFlag('nnb', exponential)
const BINOMDIST = withFlag('nnnb', binomial)
const NORMDIST = withFlag('nnnb', normal)
const GAMMADIST = withFlag('nnnb', gammaDistribution)

export const DISTRIBUTIONS: FunctionTable = {
  NORMDIST,
  'NORM.DIST': NORMDIST,
  NORMINV,
  'NORM.INV': NORMINV,
  NORMSDIST: plain('n', normalShare),
  'NORM.S.DIST': plain('nb', (z: number, isCumulative: boolean) => (isCumulative ? normalShare(z) : normalDensity(z))),
  NORMSINV,
  'NORM.S.INV': NORMSINV,
  PHI: plain('n', normalDensity),
  GAUSS: plain('n', (z: number) => normalShare(z) - 0.5),
  LOGNORMDIST: plain('nnn', (x: number, mean: number, deviation: number) => logNormal(x, mean, deviation, true)),
  'LOGNORM.DIST': withFlag('nnnb', logNormal),
  LOGINV,
  'LOGNORM.INV': LOGINV,
  TDIST: plain('nnn', (t: number, degrees: number, tails: number) => {
    const freedom = Math.trunc(degrees)
    demand(t >= 0, freedom >= 1, tails === 1 || tails === 2)
    // `studentTails` covers both sides, so one tail takes half of it and two take it whole.
    return (studentTails(t, freedom) * tails) / 2
  }),
  'T.DIST': withFlag('nnb', student),
  'T.DIST.2T': plain('nn', (t: number, degrees: number) => {
    demand(t >= 0, degrees >= 1)
    return studentTails(t, Math.trunc(degrees))
  }),
  'T.DIST.RT': plain('nn', (t: number, degrees: number) => student(-t, degrees, true)),
  TINV,
  'T.INV.2T': TINV,
  'T.INV': plain('nn', studentInverse),
  CHIDIST,
  'CHISQ.DIST.RT': CHIDIST,
  'CHISQ.DIST': withFlag('nnb', chiSquared),
  CHIINV,
  'CHISQ.INV.RT': CHIINV,
  'CHISQ.INV': plain('nn', (share: number, degrees: number) => gammaInverse(share, Math.trunc(degrees) / 2, 2)),
  FDIST,
  'F.DIST.RT': FDIST,
  'F.DIST': withFlag('nnnb', fisher),
  FINV,
  'F.INV.RT': FINV,
  'F.INV': plain('nnn', (share: number, one: number, other: number) => fisherRightInverse(1 - share, one, other)),
  GAMMA: plain('n', gamma),
  GAMMADIST,
  'GAMMA.DIST': GAMMADIST,
  GAMMAINV,
  'GAMMA.INV': GAMMAINV,
  GAMMALN,
  'GAMMALN.PRECISE': GAMMALN,
  BETADIST: plain('nnn|nn', (x: number, a: number, b: number, low?: number, high?: number) =>
    beta(x, a, b, true, low, high),
  ),
  'BETA.DIST': withFlag('nnnb|nn', beta),
  BETAINV,
  'BETA.INV': BETAINV,
  BINOMDIST,
  'BINOM.DIST': BINOMDIST,
  'BINOM.DIST.RANGE': plain('nnn|n', (trials: number, chance: number, from: number, to = from) => {
    // The chance of at most `to` less that of at most one below `from`. Starting at 0 there is
    // nothing below, and `binomial` would refuse -1. For 4 trials at 0.5, from 1 to 2 gives 11/16
    // - 1/16 = 10/16.
    const below = Math.trunc(from) > 0 ? binomial(from - 1, trials, chance, true) : 0
    return from === to ? binomial(from, trials, chance, false) : binomial(to, trials, chance, true) - below
  }),
  CRITBINOM,
  'BINOM.INV': CRITBINOM,
  POISSON,
  'POISSON.DIST': POISSON,
  NEGBINOMDIST: plain('nnn', (failures: number, successes: number, chance: number) =>
    negativeBinomial(failures, successes, chance, false),
  ),
  'NEGBINOM.DIST': withFlag('nnnb', negativeBinomial),
  HYPGEOMDIST: plain('nnnn', (found: number, sample: number, successes: number, population: number) =>
    hypergeometric(found, sample, successes, population, false),
  ),
  'HYPGEOM.DIST': withFlag('nnnnb', hypergeometric),
  EXPONDIST,
  'EXPON.DIST': EXPONDIST,
  WEIBULL,
  'WEIBULL.DIST': WEIBULL,
  CONFIDENCE,
  'CONFIDENCE.NORM': CONFIDENCE,
  'CONFIDENCE.T': plain('nnn', (share: number, deviation: number, size: number) => {
    demand(share > 0, share < 1, deviation > 0, size >= 1)
    // One value leaves no degree of freedom, which would otherwise fail as a number error inside
    // the inverse.
    if (Math.trunc(size) === 1) return DIVISION_BY_ZERO
    // The inverse takes the share of both tails, so `share` goes in unhalved, unlike in
    // `CONFIDENCE`.
    return (studentTwoTailedInverse(share, Math.trunc(size) - 1) * deviation) / Math.sqrt(Math.trunc(size))
  }),
  CHITEST,
  'CHISQ.TEST': CHITEST,
  FTEST,
  'F.TEST': FTEST,
  TTEST,
  'T.TEST': TTEST,
  ZTEST,
  'Z.TEST': ZTEST,
  FISHER: plain('n', (x: number) => (Math.abs(x) >= 1 ? NUMBER_ERROR : Math.atanh(x))),
  FISHERINV: plain('n', (x: number) => Math.tanh(x)),
  STANDARDIZE: plain('nnn', (x: number, mean: number, deviation: number) =>
    deviation <= 0 ? NUMBER_ERROR : (x - mean) / deviation,
  ),
}
