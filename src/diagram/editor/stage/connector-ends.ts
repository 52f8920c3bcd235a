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
/** So near to a connection point nobody means the outline: beside the corner of a decision, for instance. */
const BESIDE_POINT = 16

/**
 * The connection points that are offered. Devices of network plans have one in their centre: there the shape as a whole is
 * meant, or the line would cross it.
 */
export function gluePointsOf(element: VsdxElement): readonly Required<Pick<ConnectorEnd, 'site' | 'position'>>[] {
  const points = element.kind === 'shape' && element.connectionPoints?.length ? element.connectionPoints : SIDE_MIDDLES
  const isCentre = ({ x, y }: Point) => Math.hypot(x - 0.5, y - 0.5) < 0.01
  return points.map((position, site) => ({ site, position })).filter(({ position }) => !isCentre(position))
}

/** A place in an element's box on the page, turned with the element. */
export function placeOn({ x, y, width, height, rotation = 0 }: VsdxElement, position: Point): Point {
  const point = { x: x + position.x * width, y: y + position.y * height }
  return rotation ? rotatePoint(point, { x: x + width / 2, y: y + height / 2 }, rotation) : point
}

function gluePointNear(elements: readonly VsdxElement[], { x, y }: Point, reach: number): ConnectorEnd | undefined {
  let best: ConnectorEnd | undefined
  let distance = reach
  for (const element of elements) {
    for (const { site, position } of gluePointsOf(element)) {
      const place = placeOn(element, position)
      const away = Math.hypot(place.x - x, place.y - y)
      if (away > distance) continue
      distance = away
      best = { ...place, element, site, position }
    }
  }
  return best
}

/** There a shape as a whole is meant, though the gap between two of its towers may be near. */
const isInMiddle = ({ x, y, width, height }: VsdxElement, point: Point): boolean =>
  Math.abs(point.x - x - width / 2) < width / 5 && Math.abs(point.y - y - height / 2) < height / 5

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
  const best = gluePointNear(near, point, reach)
  if (best) return best
  // What lies on top is meant.
  for (const element of near.toReversed()) {
    if (isInMiddle(element, point)) continue
    const position = vsdxOutlinePoint(element, point, OUTLINE_REACH / zoom)
    if (!position) continue
    const place = placeOn(element, position)
    return gluePointNear([element], place, BESIDE_POINT / zoom) ?? { ...place, element, position }
  }
  const hit = vsdxElementAt(near, point, OUTLINE_REACH / zoom)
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
