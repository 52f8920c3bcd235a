import {
  connectorPath,
  connectorRoutePoints as routeOf,
  type DrawingElement,
  parsePathData,
  type Point,
  pointsAlongPath,
} from '@/graphics/shapes'
import type { VsdxConnector } from './element'

/** The connector as the shared routing takes it. */
function drawn(connector: VsdxConnector): DrawingElement {
  const { id, kind, x, y, width, height, connectorType, routePoints } = connector
  const { fromConnectionSite, toConnectionSite, fromConnectionPosition, toConnectionPosition } = connector
  return {
    id,
    kind,
    x,
    y,
    width,
    height,
    connectorType,
    routePoints,
    fromConnectionSite,
    toConnectionSite,
    fromConnectionPosition,
    toConnectionPosition,
  }
}

/** The points that a connector passes, from start to end; a curve bends between its two. */
export function connectorRoutePoints(connector: VsdxConnector): Point[] {
  return routeOf(drawn(connector))
}

/** The bends that its drawn line has, both ends left out; of a line that isn't drawn yet, those that it would get. */
export function connectorBends(connector: VsdxConnector): Point[] {
  const isAngular = connector.path && !/[CcQqSsAa]/.test(connector.path)
  return (isAngular ? cornersOf(connector.path) : connectorRoutePoints(connector)).slice(1, -1)
}

/** The line that a connector shows, in page coordinates. */
export function connectorLine(connector: VsdxConnector): string {
  const { path, connectorType } = connector
  if (connectorType === 'curved' && !/[CcQqSsAa]/.test(path)) {
    return connectorPath({ ...drawn(connector), connectorType: 'curved' })
  }
  if (path) return path
  return connectorRoutePoints(connector)
    .map(({ x, y }, index) => `${index ? 'L' : 'M'} ${x} ${y}`)
    .join(' ')
}

/** Points of the drawn line, near enough for what stands on it. */
function pointsAlong(connector: VsdxConnector): Point[] {
  const { path, connectorType } = connector
  if (connectorType !== 'curved') return path ? cornersOf(path) : connectorRoutePoints(connector)
  return pointsAlongPath(parsePathData(connectorLine(connector)))
}

/** Where a connector's text stands by itself: half way along its line. */
export function connectorMiddle(connector: VsdxConnector): Point {
  const points = pointsAlong(connector)
  const lengths = points.slice(1).map((point, i) => Math.hypot(point.x - points[i]!.x, point.y - points[i]!.y))
  let rest = lengths.reduce((sum, length) => sum + length, 0) / 2
  for (const [i, length] of lengths.entries()) {
    if (rest <= length && length > 0) {
      const [a, b] = [points[i]!, points[i + 1]!]
      return { x: a.x + ((b.x - a.x) * rest) / length, y: a.y + ((b.y - a.y) * rest) / length }
    }
    rest -= length
  }
  return points[0] ?? { x: connector.x, y: connector.y }
}

/** Pixels. */
export const WIDEST_LABEL = 240
const NARROWEST_LABEL = 48
const ARROW = 6

/** How far the middle of a label of so many lines is put from its line, right above or below it. */
const besideLine = (lines: number, sizePt = 12): number => (lines * sizePt * 1.6 + 4) / 2 + 8

/**
 * How wide a label without a width of its own gets, with its margins, before its lines break. On a level piece between
 * shapes it leaves them free, and the arrowheads; where a place for several lines was found beside one, the shapes only.
 */
export function widestLabel(connector: VsdxConnector): number {
  const { path, connectorType, textBox, textFormat, fromShapeId, toShapeId, startArrow, endArrow } = connector
  if (connectorType === 'curved' || textBox?.rotation) return WIDEST_LABEL
  const corners = path ? cornersOf(path) : connectorRoutePoints(connector)
  const { x, y } = textBox ?? connectorMiddle(connector)
  const isOn = ([a]: readonly Point[]) => Math.abs(a!.y - y) < 8
  const isAlong = ([a, b]: readonly Point[]) => Math.abs(a!.y - b!.y) < 1 && (a!.x - x) * (b!.x - x) <= 0
  const isBeside = ([a]: readonly Point[]) =>
    [2, 3, 4].some((lines) => Math.abs(Math.abs(a!.y - y) - besideLine(lines, textFormat?.fontSizePt)) < 0.5)
  const ends = [
    { shapeId: fromShapeId, arrow: startArrow, piece: corners.slice(0, 2) },
    { shapeId: toShapeId, arrow: endArrow, piece: corners.slice(-2).toReversed() },
  ]
  const rooms = ends.flatMap(({ shapeId, arrow, piece }) => {
    if (shapeId === undefined || piece.length < 2 || !isAlong(piece)) return []
    if (!isOn(piece)) return isBeside(piece) ? 2 * Math.abs(piece[0]!.x - x) : []
    return 2 * (Math.abs(piece[0]!.x - x) - (arrow && arrow !== 'none' ? ARROW : 0))
  })
  return Math.max(NARROWEST_LABEL, Math.min(WIDEST_LABEL, ...rooms))
}

const cornersOf = (path: string): Point[] =>
  parsePathData(path).flatMap(({ points }) => (points.length ? [{ x: points.at(-2)!, y: points.at(-1)! }] : []))
