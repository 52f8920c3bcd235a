import { connectionSites, mirroredPlace, rotatePoint } from '@/graphics/shapes'
import type { WordDrawingElement } from '../records/drawing'

/** So far from a place that holds lines, in pixels, an end isn't seen to touch it. */
const REACH = 3

type Shapes = ReadonlyMap<string, WordDrawingElement>

/**
 * Documents hold lines at a few places of a shape, and move their ends there. Those that stand elsewhere stay free, and so
 * where they were drawn.
 */
export function withHeldEnds(elements: readonly WordDrawingElement[]): readonly WordDrawingElement[] {
  const shapes: Shapes = new Map(elements.map((element) => [element.id, element]))
  return elements.map((one) => (one.kind === 'connector' ? atSite(atSite(one, 'from', shapes), 'to', shapes) : one))
}

function atSite(line: WordDrawingElement, end: 'from' | 'to', shapes: Shapes): WordDrawingElement {
  const [id, site, position] = [`${end}ElementId`, `${end}ConnectionSite`, `${end}ConnectionPosition`] as const
  const shape = shapes.get(line[id] ?? '')
  if (!shape) return line
  const { x, y, width, height, rotation = 0 } = shape
  const tip = end === 'from' ? line : { x: line.x + line.width, y: line.y + line.height }
  const point = rotatePoint(tip, { x: x + width / 2, y: y + height / 2 }, -rotation)
  const touched = connectionSites(shape)
    .map((place) => mirroredPlace(place, shape))
    .find((place) => Math.hypot(x + place.x * width - point.x, y + place.y * height - point.y) <= REACH)
  const { [id]: _, [site]: __, [position]: ___, ...free } = line
  return touched ? { ...free, [id]: shape.id, [position]: touched } : free
}
