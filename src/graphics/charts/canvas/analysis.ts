/*
 * Computes trend lines, their equations and the reach of error bars from the values of a series,
 * without knowing about pixels. Both trend line functions rest on fitLine, so a linear trend's
 * equation and its drawn ends come from the same least squares. Blanks are dropped before any
 * calculation. All functions are pure and answer with an empty list, undefined or 0 when there is
 * too little to work with.
 */
import type { ChartCanvasSeries } from './chart-record'
import { finiteValues, isFiniteNumber } from './series-values'

interface Pair {
  readonly x: number
  readonly y: number
}

const sumOf = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0)
/**
 * Divides by the length, so callers must rule out an empty list first or get NaN.
 */
const meanOf = (values: readonly number[]): number => sumOf(values) / values.length

/** The straight line with the least squares of its errors. */
function fitLine(pairs: readonly Pair[]): { slope: number; intercept: number } {
  const meanX = meanOf(pairs.map(({ x }) => x))
  const meanY = meanOf(pairs.map(({ y }) => y))
  // The spread is 0 when all x are equal; the slope is then 0 and the line runs flat through the
  // mean of y.
  const spread = sumOf(pairs.map(({ x }) => (x - meanX) ** 2))
  const slope = spread === 0 ? 0 : sumOf(pairs.map(({ x, y }) => (x - meanX) * (y - meanY))) / spread
  return { slope, intercept: meanY - slope * meanX }
}

/** Where the trend line runs: places along the series and their values. */
export function chartCanvasTrendlinePoints(series: ChartCanvasSeries): { index: number; value: number }[] {
  const { trendline } = series
  const values = finiteValues(series.values)
  if (!trendline || values.length < 2) return []
  if (trendline.type === 'movingAverage') {
    // A mean needs at least two values, and the first one stands at the last value of its window:
    // 1, 3, 5 with a period of 2 give 2 at index 1 and 4 at index 2.
    const period = Math.max(2, Math.round(trendline.period ?? 2))
    return values.flatMap((_, index) =>
      index + 1 < period ? [] : [{ index, value: meanOf(values.slice(index + 1 - period, index + 1)) }],
    )
  }
  const xs = finiteValues(series.xValues ?? []).slice(0, values.length)
  const pairs =
    xs.length > 0 ? xs.map((x, index) => ({ x, y: values[index]! })) : values.map((y, x) => ({ x: x + 1, y }))
  const { slope, intercept } = fitLine(pairs)
  // Two ends are enough for a straight line. Any type but "movingAverage" gets one, even those for
  // which no equation is given.
  return [0, pairs.length - 1].map((index) => ({ index, value: slope * pairs[index]!.x + intercept }))
}

/** What may be written beside a straight trend line. */
export function chartCanvasTrendlineStatistics({
  trendline,
  values,
  xValues,
}: ChartCanvasSeries): { equation: string; rSquared: number } | undefined {
  if (trendline?.type !== 'linear') return undefined
  const pairs = values.flatMap((y, index) => {
    const x = xValues?.[index] ?? index + 1
    return isFiniteNumber(y) && isFiniteNumber(x) ? [{ x, y }] : []
  })
  if (pairs.length < 2) return undefined
  const { slope, intercept } = fitLine(pairs)
  const meanY = meanOf(pairs.map(({ y }) => y))
  // The total is 0 when all y are equal; the fit then counts as perfect. Otherwise the result is
  // held between 0 and 1 against rounding.
  const total = sumOf(pairs.map(({ y }) => (y - meanY) ** 2))
  const residual = sumOf(pairs.map(({ x, y }) => (y - slope * x - intercept) ** 2))
  const sign = intercept < 0 ? '−' : '+'
  return {
    equation: `y = ${equationNumber(slope)}x ${sign} ${equationNumber(Math.abs(intercept))}`,
    rSquared: total === 0 ? 1 : Math.min(1, Math.max(0, 1 - residual / total)),
  }
}

function equationNumber(value: number): string {
  // Very large or small numbers get an exponent, 12345 becoming "1.23e4"; others get up to three
  // decimals without trailing zeros. 0 stays out of the exponent form.
  const magnitude = Math.abs(value)
  if (magnitude !== 0 && (magnitude >= 10_000 || magnitude < 0.001)) return value.toExponential(2).replace('e+', 'e')
  return String(Number(value.toFixed(3)))
}

/** How far an error bar reaches from its value. */
export function chartCanvasErrorAmount({ errorBars, values }: ChartCanvasSeries, value: number): number {
  if (!errorBars) return 0
  // A missing value means 5 percent, 1 unit or 1 deviation, depending on the type; a negative one
  // counts as 0.
  const amount = (absent: number) => Math.max(0, errorBars.value ?? absent)
  if (errorBars.type === 'percentage') return (Math.abs(value) * amount(5)) / 100
  if (errorBars.type === 'fixedValue') return amount(1)
  const known = finiteValues(values)
  if (known.length === 0) return 0
  const mean = meanOf(known)
  // Divides by n - 1, and by 1 for a single value, which gives 0. For 100, 300, 100, 300, 200 the
  // squares add up to 40000, so the deviation is 100 and the standard error 100 / √5, about 44.7.
  const deviation = Math.sqrt(sumOf(known.map((one) => (one - mean) ** 2)) / Math.max(1, known.length - 1))
  return errorBars.type === 'standardError' ? deviation / Math.sqrt(known.length) : deviation * amount(1)
}
