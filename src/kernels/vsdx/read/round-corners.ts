/*
 * Rounds a path one figure at a time. The path is split at each M, each figure is reduced to its
 * corner points, and each corner becomes a straight run up to it and a curve past it. Figures with
 * curves, or with fewer than three points, come back as they are.
 */
import type { PathSegment } from '@/diagram/model'

/** The outline with every corner between two straight lines rounded. */
export function roundCorners(segments: readonly PathSegment[], radius: number): PathSegment[] {
  const result: PathSegment[] = []
  for (const figure of figuresOf(segments)) result.push(...roundFigure(figure, radius))
  return result
}

function figuresOf(segments: readonly PathSegment[]): PathSegment[][] {
  const figures: PathSegment[][] = []
  for (const segment of segments) {
    if (segment.type === 'M' || !figures.length) figures.push([])
    figures.at(-1)!.push(segment)
  }
  return figures
}

type Point = readonly [x: number, y: number]

function roundFigure(figure: readonly PathSegment[], radius: number): readonly PathSegment[] {
  const points = figure.filter(({ type }) => type !== 'Z').map(({ points }) => points.slice(-2) as unknown as Point)
  if (points.length < 3 || figure.some(({ type }) => type === 'C')) return figure
  const [first, last] = [points[0]!, points.at(-1)!]
  // A figure that returns to its start lists that point twice. The copy is dropped below, or the
  // corner there would have a side of no length.
  const returns = Math.hypot(first[0] - last[0], first[1] - last[1]) < 1e-6
  const isClosed = returns || figure.at(-1)!.type === 'Z'
  if (returns) points.pop()
  const count = points.length
  const rounded: PathSegment[] = []
  // Whatever comes first turns into the M, keeping just its end point.
  const add = (type: 'L' | 'C', ...numbers: number[]) =>
    rounded.push(rounded.length ? { type, points: numbers } : { type: 'M', points: numbers.slice(-2) })
  for (const [index, corner] of points.entries()) {
    if (!isClosed && (index === 0 || index === count - 1)) {
      add('L', ...corner)
      continue
    }
    const before = points[(index + count - 1) % count]!
    const after = points[(index + 1) % count]!
    const [a, b] = [before, after].map((end) => {
      const length = Math.hypot(end[0] - corner[0], end[1] - corner[1]) || 1
      return { x: (end[0] - corner[0]) / length, y: (end[1] - corner[1]) / length, length }
    }) as [Way, Way]
    const half = Math.acos(Math.min(1, Math.max(-1, a.x * b.x + a.y * b.y))) / 2
    // At a right angle the tangent is 1, so the cut equals the radius. Half of each side is the
    // limit, so the cuts of neighbouring corners can't overlap.
    const cut = Math.min(radius / Math.max(0.01, Math.tan(half)), a.length / 2, b.length / 2)
    // The usual factor for drawing a quarter circle as a cubic curve: a cut of 10 puts the control
    // points 4.477 from the corner.
    const reach = cut * (1 - 0.5523)
    const on = (way: Way, distance: number): Point => [corner[0] + way.x * distance, corner[1] + way.y * distance]
    add('L', ...on(a, cut))
    add('C', ...on(a, reach), ...on(b, reach), ...on(b, cut))
  }
  if (isClosed) rounded.push({ type: 'Z', points: [] })
  return rounded
}

interface Way {
  readonly x: number
  readonly y: number
  readonly length: number
}
