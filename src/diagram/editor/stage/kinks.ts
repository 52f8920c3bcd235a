import type { Box } from '@/graphics/shapes'
import {
  connectorBends,
  gluedShape,
  isDivider,
  isFloor,
  type Point,
  type VsdxElement,
  type VsdxPage,
} from '../../model'

/** Nobody means a step this small in a line, in pixels on the screen: the hand that moved a shape wasn't steady. */
export const SMALLEST_STEP = 6

/** In pixels of the page. */
const THINNEST = 10

/** The lines that hang on elements, each with the end at which it does. */
export type HangingLines = ReadonlyMap<string, 'from' | 'to' | 'both'>

export function hangingLines({ elements }: Pick<VsdxPage, 'elements'>, ids: ReadonlySet<string>): HangingLines {
  const lines = new Map<string, 'from' | 'to' | 'both'>()
  for (const line of elements) {
    if (line.kind !== 'connector') continue
    const [from, to] = [line.fromShapeId, line.toShapeId].map((number) => {
      const shape = gluedShape(elements, number)
      return shape !== undefined && ids.has(shape.id)
    })
    if (from || to) lines.set(line.id, from && to ? 'both' : from ? 'from' : 'to')
  }
  return lines
}

export interface Kink {
  /** How much farther the elements have to go, so that the line runs straight. */
  readonly way: number
  /** Where it runs then. */
  readonly level: number
}

/** The smallest kinks, across the page and down it, that lines have got because elements at one of their ends moved. */
export function kinksIn(
  changed: ReadonlyMap<string, VsdxElement>,
  lines: HangingLines,
  zoom: number,
): { readonly x?: Kink; readonly y?: Kink } {
  const kinks: { x?: Kink; y?: Kink } = {}
  for (const [id, end] of lines) {
    const line = changed.get(id)
    if (line?.kind !== 'connector' || line.connectorType !== 'elbow' || end === 'both') continue
    const [first, second, another] = connectorBends(line)
    if (!first || !second || another) continue
    const axis: keyof Point = Math.abs(second.x - first.x) > Math.abs(second.y - first.y) ? 'x' : 'y'
    const step = second[axis] - first[axis]
    const way = end === 'from' ? step : -step
    if (Math.abs(step) * zoom > SMALLEST_STEP || Math.abs(step) >= Math.abs(kinks[axis]?.way ?? Infinity)) continue
    kinks[axis] = { way, level: (end === 'from' ? second : first)[axis] }
  }
  return kinks
}

/**
 * How far a new shape has to go to stand level with another one, and straight above or below one, where it hardly misses
 * that: a line between them would have a kink.
 */
export function wayIntoLine(elements: readonly VsdxElement[], box: Box, zoom: number): Partial<Point> {
  // A divider stands between shapes.
  if (Math.min(box.width, box.height) < THINNEST) return {}
  const shapes = elements.filter((one) => one.kind !== 'connector' && !isFloor(one) && !isDivider(one))
  const along = (axis: keyof Point, size: 'width' | 'height') => {
    const ways = shapes.map((one) => one[axis] + one[size] / 2 - box[axis] - box[size] / 2)
    const [nearest = Infinity] = ways.toSorted((a, b) => Math.abs(a) - Math.abs(b))
    return Math.abs(nearest) * zoom <= SMALLEST_STEP ? { [axis]: nearest } : {}
  }
  return { ...along('x', 'width'), ...along('y', 'height') }
}
