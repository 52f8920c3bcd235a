import { connectionSites, mirroredPlace, nearestSite, rotatePoint, SIDE_MIDDLES } from '@/graphics/shapes'
import type { WordDrawingElement } from '@/word/model'
import { tag } from './property-table'

/** The elements of a drawing by the numbers that files know them by, which connectors name. */
export interface ShapeNumbers {
  of(element: WordDrawingElement): string
  find(elementId: string): WordDrawingElement | undefined
}

type End = 'from' | 'to'

/** What an end holds on to. */
export const linksOf = (line: WordDrawingElement) => [
  line.fromElementId,
  line.fromConnectionSite,
  line.fromConnectionPosition,
  line.toElementId,
  line.toConnectionSite,
  line.toConnectionPosition,
]

/** Where an end touches its shape, in fractions of the shape's box before it is turned. */
function touchedPlace(line: WordDrawingElement, end: End, shape: WordDrawingElement) {
  const position = line[`${end}ConnectionPosition`]
  const site = line[`${end}ConnectionSite`]
  if (position) return position
  if (site !== undefined) return shape.connectionPoints?.[site] ?? SIDE_MIDDLES[site % 4]!
  const { x, y, width, height, rotation = 0 } = shape
  const tip = end === 'from' ? line : { x: line.x + line.width, y: line.y + line.height }
  const point = rotatePoint(tip, { x: x + width / 2, y: y + height / 2 }, -rotation)
  return { x: (point.x - x) / (width || 1), y: (point.y - y) / (height || 1) }
}

/** The ends of a connector that hold on to shapes. */
export function writeLinks(line: WordDrawingElement, numbers: ShapeNumbers | undefined): string {
  const end = (name: string, which: End) => {
    const id = line[`${which}ElementId`]
    const shape = id === undefined ? undefined : numbers?.find(id)
    if (!shape) return ''
    const idx = nearestSite(connectionSites(shape), mirroredPlace(touchedPlace(line, which, shape), shape))
    return tag(name, { id: numbers!.of(shape), idx })
  }
  return end('a:stCxn', 'from') + end('a:endCxn', 'to')
}
