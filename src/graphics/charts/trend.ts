/** A point in the units of the axes. */
export interface TrendPoint {
  readonly x: number
  readonly y: number
}

export interface TrendSettings {
  /** "linear", "exponential", "logarithmic", "polynomial", "power" or "movingAverage". */
  readonly type?: string
  /** Of a polynomial. */
  readonly order?: number
  /** Of a moving average. */
  readonly period?: number
  /** How far the line goes on, in units of x. */
  readonly forward?: number
  readonly backward?: number
}

/** A curve is drawn by so many pieces. */
const PIECES = 48

/** Where a trend line runs through some points; nothing where there is none. */
export function trendCurve(points: readonly TrendPoint[], settings: TrendSettings): TrendPoint[] {
  const { type = 'linear', period = 2, forward = 0, backward = 0 } = settings
  const sorted = points.toSorted((a, b) => a.x - b.x)
  if (sorted.length < 2 || sorted[0]!.x === sorted.at(-1)!.x) return []
  if (type === 'movingAverage') {
    const length = Math.max(2, Math.round(period))
    return sorted.slice(length - 1).map(({ x }, end) => {
      const recent = sorted.slice(end, end + length)
      return { x, y: recent.reduce((sum, { y }) => sum + y, 0) / length }
    })
  }
  const valueAt = fitted(sorted, type, settings.order)
  if (!valueAt) return []
  const [from, to] = [sorted[0]!.x - Math.max(0, backward), sorted.at(-1)!.x + Math.max(0, forward)]
  const places = Array.from({ length: PIECES + 1 }, (_, piece) => from + ((to - from) * piece) / PIECES)
  return places.map((x) => ({ x, y: valueAt(x) })).filter(({ y }) => Number.isFinite(y))
}

const rounded = (value: number): string => String(Number(value.toPrecision(5))).replace('-', '−')
/** A number that is added to what stands before it. */
const added = (value: number): string => `${value < 0 ? '−' : '+'} ${rounded(Math.abs(value))}`

/** What a trend line says about itself: its equation, and how well it fits. */
export function trendTexts(
  points: readonly TrendPoint[],
  settings: TrendSettings & { readonly displayEquation?: boolean; readonly displayRSquared?: boolean },
): string[] {
  const { type = 'linear', order = 2, displayEquation, displayRSquared } = settings
  const valueAt = type === 'movingAverage' || points.length < 2 ? undefined : fitted(points, type, order)
  if (!valueAt) return []
  return [
    ...(displayEquation ? [`y = ${equation(valueAt, type, order)}`] : []),
    ...(displayRSquared ? [`R² = ${rounded(fit(points, valueAt, type))}`] : []),
  ]
}

function equation(valueAt: Curve, type: string, order: number): string {
  const [start, one] = [valueAt(0), valueAt(1)]
  if (type === 'exponential') return `${rounded(start)}e^(${rounded(Math.log(one / start))}x)`
  if (type === 'logarithmic') return `${rounded(valueAt(Math.E) - one)}ln(x) ${added(one)}`
  if (type === 'power') return `${rounded(one)}x^${rounded(Math.log(valueAt(Math.E) / one))}`
  const size = (type === 'polynomial' ? Math.min(6, Math.max(2, order)) : 1) + 1
  const rows = Array.from({ length: size }, (_, x) => [
    ...Array.from({ length: size }, (__, power) => x ** power),
    valueAt(x),
  ])
  const factors = (solved(rows) ?? []).map((factor) => (Math.abs(factor) < 1e-9 ? 0 : factor))
  const terms = factors.flatMap((factor, power) => {
    if (factor === 0) return []
    const letters = power === 0 ? '' : power === 1 ? 'x' : `x${'²³⁴⁵⁶'[power - 2]}`
    return [{ factor, letters }]
  })
  return (
    terms
      .toReversed()
      .map(({ factor, letters }, place) => (place ? added(factor) : rounded(factor)) + letters)
      .join(' ') || '0'
  )
}

/** The share of the differences that the line explains; of curves with powers in logarithms, as office programs count. */
function fit(points: readonly TrendPoint[], valueAt: Curve, type: string): number {
  const scale = type === 'exponential' || type === 'power' ? Math.log : (value: number) => value
  const values = points.map(({ y }) => scale(y))
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length
  const squares = (differences: readonly number[]) => differences.reduce((sum, one) => sum + one ** 2, 0)
  const left = squares(points.map(({ x }, index) => values[index]! - scale(valueAt(x))))
  return 1 - left / (squares(values.map((value) => value - mean)) || 1)
}

type Curve = (x: number) => number

/** By least squares; exponential and power curves in the logarithms of their values, as office programs do it. */
function fitted(points: readonly TrendPoint[], type: string, order = 2): Curve | undefined {
  const line = (x: (value: number) => number, y: (value: number) => number) => {
    const usable = points.map((point) => ({ x: x(point.x), y: y(point.y) })).filter(isFinitePoint)
    return polynomial(usable, 1)
  }
  const same = (value: number) => value
  if (type === 'exponential') {
    const fit = line(same, Math.log)
    return fit && ((x) => Math.exp(fit(x)))
  }
  if (type === 'logarithmic') {
    const fit = line(Math.log, same)
    return fit && ((x) => fit(Math.log(x)))
  }
  if (type === 'power') {
    const fit = line(Math.log, Math.log)
    return fit && ((x) => Math.exp(fit(Math.log(x))))
  }
  return polynomial(points, type === 'polynomial' ? Math.min(6, Math.max(2, order), points.length - 1) : 1)
}

const isFinitePoint = ({ x, y }: TrendPoint): boolean => Number.isFinite(x) && Number.isFinite(y)

/** The polynomial of that degree with the least squares of its errors. */
function polynomial(points: readonly TrendPoint[], degree: number): Curve | undefined {
  if (points.length <= degree) return undefined
  // Small numbers around 0 keep high powers exact.
  const middle = points.reduce((sum, { x }) => sum + x, 0) / points.length
  const reach = Math.max(...points.map(({ x }) => Math.abs(x - middle))) || 1
  const size = degree + 1
  const rows = Array.from({ length: size }, () => Array.from({ length: size + 1 }, () => 0))
  for (const { x, y } of points) {
    const at = (x - middle) / reach
    for (let row = 0; row < size; row++) {
      for (let column = 0; column < size; column++) rows[row]![column]! += at ** (row + column)
      rows[row]![size]! += y * at ** row
    }
  }
  const factors = solved(rows)
  return factors && ((x) => factors.reduce((sum, factor, power) => sum + factor * ((x - middle) / reach) ** power, 0))
}

/** Linear equations, each row with its result at the end. */
function solved(rows: number[][]): number[] | undefined {
  const size = rows.length
  for (let column = 0; column < size; column++) {
    let pivot = column
    for (let row = column + 1; row < size; row++) {
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[pivot]![column]!)) pivot = row
    }
    if (Math.abs(rows[pivot]![column]!) < 1e-12) return undefined
    ;[rows[column], rows[pivot]] = [rows[pivot]!, rows[column]!]
    for (let row = 0; row < size; row++) {
      if (row === column) continue
      const factor = rows[row]![column]! / rows[column]![column]!
      for (let at = column; at <= size; at++) rows[row]![at]! -= factor * rows[column]![at]!
    }
  }
  return rows.map((row, index) => row[size]! / row[index]!)
}
