import type { Point } from './drawing-element'
import { presetGeometry } from './presets'

/** The middles of a box's sides, as connectors count them: top, right, bottom, left. In fractions of the box. */
export const SIDE_MIDDLES: readonly Point[] = [
  { x: 0.5, y: 0 },
  { x: 1, y: 0.5 },
  { x: 0.5, y: 1 },
  { x: 0, y: 0.5 },
]

/** Most outlines have these sites, in this order: top, left, bottom, right. */
const USUAL: readonly Point[] = [0, 3, 2, 1].map((side) => SIDE_MIDDLES[side]!)

export interface ConnectableShape {
  readonly width: number
  readonly height: number
  readonly shapeType?: string | undefined
  readonly customGeometry?: unknown
  readonly shapeAdjustments?: readonly { readonly name: string; readonly value: number }[] | undefined
}

/** The places where office files let connectors hold on to a shape, by their numbers there. In fractions of its box. */
export function connectionSites(shape: ConnectableShape): readonly Point[] {
  const { width, height, shapeType, customGeometry, shapeAdjustments } = shape
  if (!shapeType || customGeometry) return USUAL
  const sites = presetGeometry(shapeType, width, height, shapeAdjustments)?.connectionSites
  return sites?.map(({ x, y }) => ({ x: x / width, y: y / height })) ?? USUAL
}

/** The number of the place that is nearest to a point. */
export function nearestSite(places: readonly Point[], { x, y }: Point): number {
  const distances = places.map((place) => Math.hypot(place.x - x, place.y - y))
  return distances.indexOf(Math.min(...distances))
}
