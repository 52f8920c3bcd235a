import { rotatePoint } from '@/graphics/shapes'
import { isOnLaneFloor, type Point, type VsdxElement, type VsdxElementChanges } from '../../model'
import { vsdxElementAt, vsdxOutlinePoint } from '../../render'
import { nearestSide, SIDE_MIDDLES } from '../commands/glue'

/** Where an end of a connector comes to lie, and what it holds on to there. */
export interface ConnectorEnd extends Point {
  readonly element?: VsdxElement
  /** One of the element's connection points, else its side. */
  readonly site?: number
  /** In fractions of the element's box. */
  readonly position?: Point
}

/** Reach in pixels of the screen. */
const POINT_REACH = 11
const OUTLINE_REACH = 7

export const gluePointsOf = (element: VsdxElement): readonly Point[] =>
  element.kind === 'shape' && element.connectionPoints?.length ? element.connectionPoints : SIDE_MIDDLES

/** A place in an element's box on the page, turned with the element. */
export function placeOn({ x, y, width, height, rotation = 0 }: VsdxElement, position: Point): Point {
  const point = { x: x + position.x * width, y: y + position.y * height }
  return rotation ? rotatePoint(point, { x: x + width / 2, y: y + height / 2 }, rotation) : point
}

/**
 * The nearest connection point, else the nearest outline. Inside a shape the end holds on to the shape as a whole, on the
 * side that faces the other end; elsewhere it is free.
 */
export function endNear(elements: readonly VsdxElement[], point: Point, zoom: number): ConnectorEnd {
  const reach = POINT_REACH / zoom
  const near = elements.filter(({ x, y, width, height, kind, hidden }) => {
    if (kind === 'connector' || hidden) return false
    return Math.hypot(x + width / 2 - point.x, y + height / 2 - point.y) <= Math.hypot(width, height) / 2 + reach
  })
  let best: ConnectorEnd | undefined
  let distance = reach
  for (const element of near) {
    for (const [site, position] of gluePointsOf(element).entries()) {
      const place = placeOn(element, position)
      const away = Math.hypot(place.x - point.x, place.y - point.y)
      if (away > distance) continue
      distance = away
      best = { ...place, element, site, position }
    }
  }
  if (best) return best
  // What lies on top is meant.
  for (const element of near.toReversed()) {
    const position = vsdxOutlinePoint(element, point, OUTLINE_REACH / zoom)
    if (position) return { ...placeOn(element, position), element, position }
  }
  const hit = vsdxElementAt(near, point, 0)
  // Whoever draws a line on a lane means the place there, not the lane.
  if (!hit?.isPainted || isOnLaneFloor(hit.element, point, 0)) return point
  const { element } = hit
  return { x: element.x + element.width / 2, y: element.y + element.height / 2, element }
}

/** The fields that hold an end; those of a free end are removed. */
export function glueChanges(end: 'from' | 'to', { element, site, position }: ConnectorEnd): VsdxElementChanges {
  const hasPoint = element?.kind === 'shape' && site !== undefined && element.connectionPoints?.[site] !== undefined
  return {
    [`${end}ShapeId`]: element?.sourceShapeId,
    [`${end}ConnectionSite`]: element && position ? nearestSide(position) : undefined,
    [`${end}ConnectionPosition`]: element && position,
    [`${end}ConnectionPointIndex`]: hasPoint ? site : undefined,
  }
}
