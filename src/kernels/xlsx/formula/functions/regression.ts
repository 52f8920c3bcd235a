/*
 * Computes correlations, least-squares lines and curves, and measures of how numbers are spread or
 * ranked. Functions of two lists reduce them through relate to a few sums that the small formulas
 * share. Functions with several coordinates per point go from coordinatesOf through fit, whose
 * result is either laid out as a table by fitTable or used by along to estimate new points. Curves
 * take the same path on the logarithms of the values and are turned back with Math.exp at the end.
 */
import { CellError, type Scalar } from '../../store'
import {
  DIVISION_BY_ZERO,
  type Evaluation,
  Matrix,
  NOT_AVAILABLE,
  NUMBER_ERROR,
  type Value,
  VALUE_ERROR,
} from '../value'
import { type FunctionTable, inCell } from './definition'
import { pairsOf } from './distributions'
import { meanOf, numbersOf, sorted, squaredDeviations, sumOf, varianceOf } from './statistics'
import { eliminate } from './matrices'

/** How lists of numbers hang together, and what a straight or curved line says of them. */

interface Relation {
  readonly x: readonly number[]
  readonly y: readonly number[]
  readonly meanX: number
  readonly meanY: number
  /**
   * Sum of the products of both distances from the means; the covariances, the slope and the
   * correlation all derive from it.
   */
  readonly products: number
  readonly squaresX: number
  readonly squaresY: number
}

/**
 * The list of y values comes first, as in the formulas, and x and y stay paired by index.
 */
function relate(e: Evaluation, ys: Value, xs: Value): Relation {
  const [y, x] = pairsOf(e, ys, xs)
  const [meanX, meanY] = [meanOf(x), meanOf(y)]
  return {
    x,
    y,
    meanX,
    meanY,
    products: x.reduce((sum, value, index) => sum + (value - meanX) * (y[index]! - meanY), 0),
    squaresX: squaredDeviations(x),
    squaresY: squaredDeviations(y),
  }
}

/**
 * Gives the error as a value, so callers that calculate further must check for a number first.
 */
const divided = (one: number, other: number): number | CellError => (other === 0 ? DIVISION_BY_ZERO : one / other)

const related = (calculate: (relation: Relation) => Value) =>
  inCell('rr', (e, ys: Value, xs: Value) => calculate(relate(e, ys, xs)))

const correlation = ({ products, squaresX, squaresY }: Relation) => divided(products, Math.sqrt(squaresX * squaresY))
const slope = ({ products, squaresX }: Relation) => divided(products, squaresX)

function forecast(e: Evaluation, at: number, ys: Value, xs: Value): Value {
  const { meanX, meanY, products, squaresX } = relate(e, ys, xs)
  // The line runs through the point of both means, so only the distance from meanX has to be
  // multiplied by the slope.
  return squaresX === 0 ? DIVISION_BY_ZERO : meanY + (products / squaresX) * (at - meanX)
}

const CORREL = related(correlation)
const COVAR = related(({ products, x }) => products / x.length)
const FORECAST = inCell('nrr', forecast)

/** A line through points with any number of coordinates, by least squares. */
interface Fit {
  /** From the last coordinate to the first, then the constant. */
  readonly coefficients: readonly number[]
  /**
   * In the same order as the coefficients; the last one is NaN when the line has no constant.
   */
  readonly errors: readonly number[]
  readonly determination: number
  readonly standardError: number
  readonly statistic: number
  /**
   * Points left over after one is taken for each coordinate in use and one for the constant.
   */
  readonly freedom: number
  readonly explained: number
  readonly rest: number
}

function numbersIn(matrix: Matrix): number[] {
  return matrix.values.map((value) => {
    if (value instanceof CellError) throw value
    if (typeof value !== 'number') throw VALUE_ERROR
    return value
  })
}

/** One row of coordinates for each point. Without any they count from 1. */
function coordinatesOf(e: Evaluation, xs: Value | null | undefined, ys: Matrix): number[][] {
  if (xs === null || xs === undefined) return ys.values.map((_, index) => [index + 1])
  const table = e.table(xs)
  const numbers = numbersIn(table)
  // With the known values in one row, each column of the coordinates is a point; with them in one
  // column, each row is.
  const isAcross = ys.rows === 1 && ys.columns > 1 && table.columns === ys.columns
  if (!isAcross && ys.columns === 1 && table.rows === ys.rows) {
    return ys.values.map((_, row) => numbers.slice(row * table.columns, (row + 1) * table.columns))
  }
  if (isAcross) {
    return ys.values.map((_, column) =>
      Array.from({ length: table.rows }, (__, row) => numbers[row * table.columns + column]!),
    )
  }
  // Shapes that differ but hold equally many values are paired one by one, with a single
  // coordinate for each point.
  if (table.values.length === ys.values.length) return numbers.map((value) => [value])
  throw CellError.of('#REF!')
}

/**
 * Solves the normal equations. For x 1, 2, 3 and y 3, 5, 7 the distances from the means give 2 for
 * x with itself and 4 for x with y, so the slope is 2 and the constant 5 - 2 * 2, or 1. Without a
 * constant the means count as 0, which forces the line through the origin.
 */
function fit(points: readonly (readonly number[])[], values: readonly number[], hasConstant: boolean): Fit {
  const width = points[0]!.length
  const count = values.length
  // Distances from the means keep what matters of large numbers.
  const means = Array.from({ length: width }, (_, column) =>
    hasConstant ? meanOf(points.map((row) => row[column]!)) : 0,
  )
  const mean = hasConstant ? meanOf(values) : 0
  const rows = points.map((row) => row.map((value, column) => value - means[column]!))
  const normal = means.map((_, i) => means.map((__, j) => sumOf(rows.map((row) => row[i]! * row[j]!))))
  const right = means.map((_, i) => [sumOf(rows.map((row, index) => row[i]! * (values[index]! - mean)))])
  // A coordinate that hardly varies around its mean would bring a pivot near 0, so it is left out
  // and keeps a slope and a variance of 0. The limit is relative to its raw squares, so the scale
  // of the numbers doesn't matter.
  const active = means.map((_, i) => i).filter((i) => normal[i]![i]! > 1e-12 * sumOf(points.map((row) => row[i]! ** 2)))
  const reduced = active.map((i) => active.map((j) => normal[i]![j]!))
  const unit = active.map((_, i) => active.map((__, j) => (i === j ? 1 : 0)))
  // Solving against the unit matrix gives the inverse, which is needed for the variances as well
  // as for the slopes.
  const { solutions: inverse } = eliminate(reduced, unit)
  const slopes = Array<number>(width).fill(0)
  const variances = Array<number>(width).fill(0)
  // Here i counts the coordinates in use, while column is the place among all of them.
  for (const [i, column] of active.entries()) {
    slopes[column] = sumOf(active.map((other, j) => (inverse[i]?.[j] ?? 0) * right[other]![0]!))
    variances[column] = inverse[i]?.[i] ?? 0
  }
  const constant = mean - sumOf(slopes.map((value, column) => value * means[column]!))
  const estimates = points.map((row) => constant + sumOf(row.map((value, column) => value * slopes[column]!)))
  const rest = sumOf(values.map((value, index) => (value - estimates[index]!) ** 2))
  const total = sumOf(values.map((value) => (value - mean) ** 2))
  const freedom = count - active.length - (hasConstant ? 1 : 0)
  // With no freedom left there is nothing to estimate the spread from, so it counts as 0.
  const spread = freedom > 0 ? rest / freedom : 0
  // The constant inherits the uncertainty of the slopes through the means: for x 1, 2, 3 this is
  // 1/3 + 0.5 * 2 * 2, or about 2.33.
  let constantVariance = 1 / count
  for (const [i, one] of active.entries()) {
    for (const [j, other] of active.entries()) constantVariance += (inverse[i]?.[j] ?? 0) * means[one]! * means[other]!
  }
  // Both calls of reverse change their list in place, so they must come after every step that
  // reads slopes or variances by column.
  return {
    coefficients: [...slopes.reverse(), hasConstant ? constant : 0],
    errors: [
      ...variances.reverse().map((value) => Math.sqrt(value * spread)),
      hasConstant ? Math.sqrt(constantVariance * spread) : NaN,
    ],
    determination: total === 0 ? 1 : 1 - rest / total,
    standardError: Math.sqrt(spread),
    statistic: (total - rest) / active.length / spread,
    freedom,
    explained: total - rest,
    rest,
  }
}

function fitTable({ coefficients, errors, ...all }: Fit, withStatistics: boolean, isCurve: boolean): Matrix {
  // The statistic divides by a spread that can be 0. Infinity then shows as NUMBER_ERROR, while
  // NaN, also used for the error of a missing constant, shows as NOT_AVAILABLE.
  const shown = (value: number): Scalar =>
    Number.isFinite(value) ? value : Number.isNaN(value) ? NOT_AVAILABLE : NUMBER_ERROR
  // The fit was made on logarithms, so the coefficients become the factors and the base of y = b *
  // m ** x; the errors below stay logarithmic.
  const first = isCurve ? coefficients.map(Math.exp) : coefficients
  if (!withStatistics) return Matrix.of([first])
  const width = coefficients.length
  // The last three rows hold two numbers each and are filled up with NOT_AVAILABLE to the width of
  // the coefficients.
  const row = (...values: number[]) =>
    Array.from({ length: width }, (_, index) => (index < values.length ? shown(values[index]!) : NOT_AVAILABLE))
  return Matrix.of([
    first,
    errors.map(shown),
    row(all.determination, all.standardError),
    row(all.statistic, all.freedom),
    row(all.explained, all.rest),
  ])
}

const line = (isCurve: boolean) =>
  inCell(
    'r|rbb',
    (e, ys: Value, xs?: Value | null, hasConstant: boolean | null = true, withStatistics: boolean | null = false) => {
      const table = e.table(ys)
      const values = numbersIn(table).map((value) => (isCurve ? Math.log(value) : value))
      // The logarithm of a negative value is NaN, so a curve through such values ends here.
      if (values.some(Number.isNaN)) return NUMBER_ERROR
      // A default applies only to undefined, so hasConstant is true when left out but false when
      // it arrives as null.
      return fitTable(fit(coordinatesOf(e, xs, table), values, hasConstant ?? false), withStatistics ?? false, isCurve)
    },
    { givesArray: true, takesArrays: true },
  )

const along = (isCurve: boolean) =>
  inCell(
    'r|rrb',
    (e, ys: Value, xs?: Value | null, next?: Value | null, hasConstant: boolean | null = true) => {
      const table = e.table(ys)
      const values = numbersIn(table).map((value) => (isCurve ? Math.log(value) : value))
      const { coefficients } = fit(coordinatesOf(e, xs, table), values, hasConstant ?? false)
      // The result takes its shape from the new coordinates, else from the known ones, else from
      // the known values.
      const shape =
        next === null || next === undefined ? (xs === null || xs === undefined ? table : e.table(xs)) : e.table(next)
      const width = coefficients.length - 1
      // The slopes come last coordinate first, so they are turned round to match the coordinates;
      // slice makes a copy, which leaves the coefficients as they are.
      const slopes = coefficients.slice(0, -1).reverse()
      const numbers =
        next === undefined && (xs === null || xs === undefined)
          ? table.values.map((_, index) => index + 1)
          : numbersIn(shape)
      // A square block fits both readings and is read with one point in each row.
      const isAcross = width > 1 && shape.rows === width && shape.columns !== width
      const count = numbers.length / width
      const results = Array.from({ length: count }, (_, point) => {
        const coordinates = slopes.map((__, i) =>
          isAcross ? numbers[i * shape.columns + point]! : numbers[point * width + i]!,
        )
        const value = coefficients.at(-1)! + sumOf(coordinates.map((one, i) => one * slopes[i]!))
        return isCurve ? Math.exp(value) : value
      })
      // With one coordinate each number is a point and the result keeps the shape; with more, each
      // point shrinks to one value in a single row or column.
      if (width === 1) return new Matrix(shape.rows, shape.columns, results)
      return isAcross ? new Matrix(1, count, results) : new Matrix(count, 1, results)
    },
    { givesArray: true, takesArrays: true },
  )

/** How unevenly (third power) or sharply (fourth) numbers stand round their mean. */
function moment(numbers: readonly number[], power: number, isSample: boolean): number {
  const mean = meanOf(numbers)
  const deviation = Math.sqrt(varianceOf(numbers, isSample))
  if (deviation === 0) throw DIVISION_BY_ZERO
  return sumOf(numbers.map((value) => ((value - mean) / deviation) ** power))
}

const ofNumbers = (calculate: (numbers: number[]) => Value) =>
  inCell('r||r', (e, ...values: Value[]) => calculate(numbersOf(e, values)))

/**
 * Ranks a value within the sorted list, between neighbours if need be. In 1, 2, 4, 8 the value 3
 * lies halfway from index 1 to index 2, so its rank is 1.5 and its share 1.5 / 3, or 0.5.
 */
function percentRank(e: Evaluation, list: Value, value: number, digits = 3, isExclusive = false): Value {
  const numbers = sorted(numbersOf(e, [list]))
  const size = numbers.length
  if (size === 0 || digits < 1) return NUMBER_ERROR
  if (value < numbers[0]! || value > numbers[size - 1]!) return NOT_AVAILABLE
  const below = numbers.findLastIndex((one) => one <= value)
  // Among duplicates the first one sets the rank.
  const place = numbers.findIndex((one) => one === value)
  const [low, high] = [numbers[below]!, numbers[below + 1]]
  // The upper neighbour is missing only for the largest value, which is itself in the list and so
  // never gets to the interpolation.
  const rank = place >= 0 ? place : below + (value - low) / (high! - low)
  // The exclusive form divides by size + 1 and so never reaches 0 or 1. In the inclusive form a
  // single number would divide by 0 and counts as 1.
  const share = isExclusive ? (rank + 1) / (size + 1) : size === 1 ? 1 : rank / (size - 1)
  const scale = 10 ** Math.trunc(digits)
  // Digits are cut off, not rounded: 2/3 gives 0.666. Going through 14 digits first keeps a
  // product such as 28.999999999999996 from dropping to 28.
  return Math.floor(Number((share * scale).toPrecision(14))) / scale
}

const PERCENTRANK = inCell('rn|n', (e, list: Value, value: number, digits?: number) =>
  percentRank(e, list, value, digits),
)

function frequency(e: Evaluation, list: Value, bins: Value): Matrix {
  const bounds = numbersOf(e, [bins])
  // Sorts the positions, not the bounds, so that counts can be reported in the order the bins were
  // given.
  const order = bounds.map((_, index) => index).sort((a, b) => bounds[a]! - bounds[b]!)
  const counts = Array<number>(bounds.length + 1).fill(0)
  // A value belongs to the smallest bound that isn't below it, or to the extra last slot above all
  // bounds. Bins 10, 5 and values 3, 4, 7, 12 give 1, 2, 1. Of equal bins only the first receives
  // values.
  for (const value of numbersOf(e, [list])) counts[order.find((index) => value <= bounds[index]!) ?? bounds.length]!++
  return Matrix.of(counts.map((count) => [count]))
}

/**
 * Without high only the chance of exactly low is added up.
 */
function probability(e: Evaluation, xs: Value, chances: Value, low: number, high = low): Value {
  const [x, chance] = pairsOf(e, xs, chances)
  // A chance of 0 is refused too, and the sum may miss 1 only by a rounding error.
  if (chance.some((one) => one <= 0 || one > 1) || Math.abs(sumOf(chance) - 1) > 1e-9) return NUMBER_ERROR
  return sumOf(chance.filter((_, index) => x[index]! >= low && x[index]! <= high))
}

export const REGRESSION: FunctionTable = {
  CORREL,
  PEARSON: CORREL,
  RSQ: related((relation) => {
    const result = correlation(relation)
    // An error from the correlation is passed on instead of being squared.
    return typeof result === 'number' ? result ** 2 : result
  }),
  COVAR,
  'COVARIANCE.P': COVAR,
  'COVARIANCE.S': related(({ products, x }) => divided(products, x.length - 1)),
  SLOPE: related(slope),
  INTERCEPT: related((relation) => {
    const result = slope(relation)
    return typeof result === 'number' ? relation.meanY - result * relation.meanX : result
  }),
  STEYX: related(({ products, squaresX, squaresY, x }) =>
    x.length < 3 || squaresX === 0
      ? DIVISION_BY_ZERO
      : Math.sqrt((squaresY - products ** 2 / squaresX) / (x.length - 2)),
  ),
  FORECAST,
  'FORECAST.LINEAR': FORECAST,
  LINEST: line(false),
  LOGEST: line(true),
  TREND: along(false),
  GROWTH: along(true),
  AVEDEV: ofNumbers((numbers) => {
    if (!numbers.length) return NUMBER_ERROR
    const mean = meanOf(numbers)
    // The distances are taken without sign, since with it they would cancel out to 0.
    return meanOf(numbers.map((value) => Math.abs(value - mean)))
  }),
  DEVSQ: ofNumbers((numbers) => (numbers.length ? squaredDeviations(numbers) : NUMBER_ERROR)),
  GEOMEAN: ofNumbers((numbers) =>
    numbers.some((value) => value <= 0) || !numbers.length ? NUMBER_ERROR : Math.exp(meanOf(numbers.map(Math.log))),
  ),
  HARMEAN: ofNumbers((numbers) =>
    numbers.some((value) => value <= 0) || !numbers.length
      ? NUMBER_ERROR
      : 1 / meanOf(numbers.map((value) => 1 / value)),
  ),
  SKEW: ofNumbers((numbers) => {
    const n = numbers.length
    // The length is checked first because n - 2 would be 0 for two numbers.
    return n < 3 ? DIVISION_BY_ZERO : (n / ((n - 1) * (n - 2))) * moment(numbers, 3, true)
  }),
  'SKEW.P': ofNumbers((numbers) =>
    numbers.length < 3 ? DIVISION_BY_ZERO : moment(numbers, 3, false) / numbers.length,
  ),
  KURT: ofNumbers((numbers) => {
    const n = numbers.length
    if (n < 4) return DIVISION_BY_ZERO
    const factor = (n * (n + 1)) / ((n - 1) * (n - 2) * (n - 3))
    // The subtracted term is what normally distributed numbers tend to, so the result measures the
    // excess over them.
    return factor * moment(numbers, 4, true) - (3 * (n - 1) ** 2) / ((n - 2) * (n - 3))
  }),
  PERCENTRANK,
  'PERCENTRANK.INC': PERCENTRANK,
  'PERCENTRANK.EXC': inCell('rn|n', (e, list: Value, value: number, digits?: number) =>
    percentRank(e, list, value, digits, true),
  ),
  TRIMMEAN: inCell('rn', (e, list: Value, share: number) => {
    const numbers = sorted(numbersOf(e, [list]))
    if (share < 0 || share >= 1) return NUMBER_ERROR
    // Half of the share goes from each end, rounded down: 10 numbers with a share of 0.25 lose one
    // at each end.
    const cut = Math.floor((numbers.length * share) / 2)
    return meanOf(Array.from(numbers.slice(cut, numbers.length - cut)))
  }),
  FREQUENCY: inCell('rr', frequency, { givesArray: true, takesArrays: true }),
  PROB: inCell('rrn|n', probability),
}
