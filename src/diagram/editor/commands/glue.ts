import type { Point, VsdxElement } from '../../model'

export type GrowDirection = 'up' | 'right' | 'down' | 'left'

/** The middles of the sides 0 top, 1 right, 2 bottom and 3 left, in fractions of the box. */
export const SIDE_MIDDLES: readonly Point[] = [
  { x: 0.5, y: 0 },
  { x: 1, y: 0.5 },
  { x: 0.5, y: 1 },
  { x: 0, y: 0.5 },
]

/** The side to which a place in the box is nearest; the first of several. */
export function nearestSide({ x, y }: Point): number {
  const distances = [Math.abs(y), Math.abs(1 - x), Math.abs(1 - y), Math.abs(x)]
  return distances.indexOf(Math.min(...distances))
}

export interface GluePoint extends Point {
  /** In fractions of the element's box. */
  readonly position: Point
  /** The element's connection point, if it has any. */
  readonly index?: number
}

const awayFrom = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/**
 * Where a connector holds on to a side of the element: at a connection point, unless all lie at other sides. `x` and `y`
 * are the page's pixels.
 */
export function nearestConnectionSite(element: VsdxElement, side: number): GluePoint {
  const middle = SIDE_MIDDLES[side] ?? SIDE_MIDDLES[3]!
  const points = (element.kind === 'shape' && element.connectionPoints) || []
  const distances = points.map((point) => awayFrom(point, middle))
  const index = distances.indexOf(Math.min(...distances))
  const point = points[index]
  const isThere = point && SIDE_MIDDLES.every((other) => awayFrom(point, other) >= distances[index]! - 0.001)
  const position = isThere ? point : middle
  return {
    x: element.x + element.width * position.x,
    y: element.y + element.height * position.y,
    position,
    ...(isThere && { index }),
  }
}
