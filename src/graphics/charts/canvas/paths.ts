import type { ChartCanvasSeries } from './chart-record'
import { isFiniteNumber } from './series-values'

export interface ChartPoint {
  readonly x: number
  readonly y: number
}

/** A line through points; `undefined` is a blank. */
export function chartCanvasLinePath(
  given: readonly (ChartPoint | undefined)[],
  smooth = false,
  skipBlanks = false,
): string {
  const points = skipBlanks ? given.filter((point) => point !== undefined) : given
  const endsInBlank = skipBlanks && given.length > 0 && given.at(-1) === undefined
  const parts: string[] = []
  for (const [index, point] of points.entries()) {
    const from = points[index - 1]
    if (!point) continue
    if (!from) parts.push(`M ${point.x} ${point.y}`)
    else if (!smooth) parts.push(`L ${point.x} ${point.y}`)
    else {
      const before = points[index - 2] ?? mirrored(point, from)
      const isLast = index === points.length - 1
      const after = points[index + 1] ?? (endsInBlank && isLast ? point : mirrored(from, point))
      const [one, two] = controls(before, from, point, after)
      parts.push(`C ${one.x} ${one.y} ${two.x} ${two.y} ${point.x} ${point.y}`)
    }
  }
  return parts.join(' ')
}

const mirrored = (point: ChartPoint, about: ChartPoint): ChartPoint => ({
  x: 2 * about.x - point.x,
  y: 2 * about.y - point.y,
})

/** No control point lies farther from its end than half the segment, so that the line never loops. */
function controls(
  before: ChartPoint,
  from: ChartPoint,
  to: ChartPoint,
  after: ChartPoint,
): [one: ChartPoint, two: ChartPoint] {
  const a = { x: (to.x - before.x) / 6, y: (to.y - before.y) / 6 }
  const b = { x: (after.x - from.x) / 6, y: (after.y - from.y) / 6 }
  const longer = Math.max(Math.hypot(a.x, a.y), Math.hypot(b.x, b.y))
  const most = Math.hypot(to.x - from.x, to.y - from.y) / 2
  const factor = longer > most ? most / longer : 1
  return [
    { x: from.x + a.x * factor, y: from.y + a.y * factor },
    { x: to.x - b.x * factor, y: to.y - b.y * factor },
  ]
}

export interface PieSlice {
  readonly index: number
  readonly value: number
  /** Radians, clockwise from three o'clock. */
  readonly start: number
  readonly end: number
}

/** The slices, clockwise from twelve o'clock. */
export function chartCanvasPieSlices({ values }: Pick<ChartCanvasSeries, 'values'>): PieSlice[] {
  const parts = values.map((value) => (isFiniteNumber(value) ? Math.max(0, value) : 0))
  const total = parts.reduce((sum, value) => sum + value, 0) || 1
  let before = 0
  const angle = () => -Math.PI / 2 + (before / total) * 2 * Math.PI
  return parts.map((value, index) => {
    const start = angle()
    before += value
    return { index, value, start, end: angle() }
  })
}

/** A slice of a pie, or of a ring when there is an inner radius. A slice that goes all the way round is a disc. */
export function pieSlicePath({ start, end }: PieSlice, center: ChartPoint, radius: number, inner = 0): string {
  const at = (angle: number, distance: number) =>
    `${center.x + distance * Math.cos(angle)} ${center.y + distance * Math.sin(angle)}`
  if (end - start >= 2 * Math.PI - 1e-9) {
    // Two halves each: an arc that ends where it begins would vanish.
    const circle = (r: number, sweep: 0 | 1) =>
      `M ${at(start, r)} A ${r} ${r} 0 1 ${sweep} ${at(start + Math.PI, r)} A ${r} ${r} 0 1 ${sweep} ${at(start, r)} Z`
    return inner > 0 ? `${circle(radius, 1)} ${circle(inner, 0)}` : circle(radius, 1)
  }
  const large = end - start > Math.PI ? 1 : 0
  const outer = `A ${radius} ${radius} 0 ${large} 1 ${at(end, radius)}`
  if (inner <= 0) return `M ${center.x} ${center.y} L ${at(start, radius)} ${outer} Z`
  return `M ${at(start, radius)} ${outer} L ${at(end, inner)} A ${inner} ${inner} 0 ${large} 0 ${at(start, inner)} Z`
}
