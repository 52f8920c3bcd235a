import type { Box, HandleDirection } from '@/graphics/shapes'
import type { Place } from './edit-path'

/** Places that what is dragged comes to rest at, one list for each axis. */
export interface SnapTargets {
  readonly x: readonly number[]
  readonly y: readonly number[]
}

export interface Snapped extends Place {
  /** Where lines show what was met. */
  readonly vertical?: number
  readonly horizontal?: number
}

const edges = (start: number, length: number) => [start, start + length / 2, start + length]

/** The edges and middles of boxes, and points. */
export const snapTargets = (boxes: readonly Box[], points: readonly Place[]): SnapTargets => ({
  x: [...boxes.flatMap(({ x, width }) => edges(x, width)), ...points.map(({ x }) => x)],
  y: [...boxes.flatMap(({ y, height }) => edges(y, height)), ...points.map(({ y }) => y)],
})

/** The smallest way that brings one of the values to a target. */
function nearest(values: readonly number[], targets: readonly number[], reach: number) {
  let best: { readonly by: number; readonly target: number } | undefined
  for (const value of values) {
    for (const target of targets) {
      const by = target - value
      if (Math.abs(by) <= reach && Math.abs(by) < Math.abs(best?.by ?? Infinity)) best = { by, target }
    }
  }
  return best
}

function snap(way: Place, xs: readonly number[], ys: readonly number[], targets: SnapTargets, reach: number): Snapped {
  const across = nearest(
    xs.map((x) => x + way.x),
    targets.x,
    reach,
  )
  const down = nearest(
    ys.map((y) => y + way.y),
    targets.y,
    reach,
  )
  return {
    x: way.x + (across?.by ?? 0),
    y: way.y + (down?.by ?? 0),
    ...(across && { vertical: across.target }),
    ...(down && { horizontal: down.target }),
  }
}

/** The way that a box goes. */
export const snapTranslation = (box: Box, way: Place, targets: SnapTargets, reach: number): Snapped =>
  snap(way, edges(box.x, box.width), edges(box.y, box.height), targets, reach)

/** The way that the handle of a box goes: only the edges that it moves matter. */
export const snapHandle = (
  box: Box,
  direction: HandleDirection,
  way: Place,
  targets: SnapTargets,
  reach: number,
): Snapped =>
  snap(
    way,
    direction.includes('w') ? [box.x] : direction.includes('e') ? [box.x + box.width] : [],
    direction.includes('n') ? [box.y] : direction.includes('s') ? [box.y + box.height] : [],
    targets,
    reach,
  )

export const snapPoint = ({ x, y }: Place, targets: SnapTargets, reach: number): Snapped =>
  snap({ x: 0, y: 0 }, [x], [y], targets, reach)
