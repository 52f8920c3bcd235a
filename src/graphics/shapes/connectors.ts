import { rotatePoint } from './arrangement'
import { SIDE_MIDDLES } from './connection-sites'
import { detour, type LeavingEnd } from './detour'
import type { DrawingElement, Point } from './drawing-element'
import { frameOf, outerBox } from './frame'

/** How connectors find their way between shapes, and stay with them. */

const CORNER_RADIUS = 5
const SNAP_DISTANCE = 8

const clamp = (low: number, value: number, high: number) => Math.max(low, Math.min(high, value))
const distance = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y)
const same = (a: Point, b: Point) => a.x === b.x && a.y === b.y
const along = (from: Point, direction: Point, length: number): Point => ({
  x: from.x + direction.x * length,
  y: from.y + direction.y * length,
})
const isHorizontal = (a: Point, b: Point) => Math.abs(b.x - a.x) >= Math.abs(b.y - a.y)
const centre = (shape: DrawingElement): Point => ({ x: shape.x + shape.width / 2, y: shape.y + shape.height / 2 })

const startOf = (connector: DrawingElement): Point => ({ x: connector.x, y: connector.y })
const endOf = (connector: DrawingElement): Point => ({
  x: connector.x + connector.width,
  y: connector.y + connector.height,
})

/** The fractions of a shape's box at which one end of a connector sits; nothing when the end chooses its side freely. */
function gluePosition(shape: DrawingElement | undefined, site?: number, position?: Point): Point | undefined {
  if (position) return position
  if (site === undefined) return undefined
  return shape?.connectionPoints?.[site] ?? SIDE_MIDDLES[site % 4]
}

interface Attachment {
  readonly point: Point
  /** In which the line leaves the shape. */
  readonly direction: Point
}

/** On a turned shape the place turns with it. */
function attach(shape: DrawingElement, towards: Point, site?: number, position?: Point): Attachment {
  const { rotation = 0 } = shape
  const middle = centre(shape)
  const turn = (point: Point, degrees: number) => (degrees ? rotatePoint(point, middle, degrees) : point)
  const glue = gluePosition(shape, site, position) ?? facingSide(shape, turn(towards, -rotation))
  const side = sideOf(glue) ?? { x: 0, y: 0 }
  const away = rotation ? rotatePoint(side, { x: 0, y: 0 }, rotation) : side
  return {
    point: turn({ x: shape.x + glue.x * shape.width, y: shape.y + glue.y * shape.height }, rotation),
    direction: alongAxis(away),
  }
}

/** The nearest direction along x or y. */
const alongAxis = ({ x, y }: Point): Point =>
  Math.abs(x) >= Math.abs(y) ? { x: Math.sign(x), y: 0 } : { x: 0, y: Math.sign(y) }

function facingSide(shape: DrawingElement, towards: Point): Point {
  const middle = centre(shape)
  const dx = towards.x - middle.x
  const dy = towards.y - middle.y
  if (Math.abs(dx / Math.max(1, shape.width)) >= Math.abs(dy / Math.max(1, shape.height))) {
    return { x: dx < 0 ? 0 : 1, y: 0.5 }
  }
  return { x: 0.5, y: dy < 0 ? 0 : 1 }
}

/** The elements with every glued connector moved onto its shapes. Elements that stay as they are stay the same record. */
export function routeConnectorEndpoints(elements: readonly DrawingElement[]): DrawingElement[] {
  const shapes = new Map(elements.filter((one) => one.kind === 'shape').map((shape) => [shape.id, shape]))
  return elements.map((element) => (element.kind === 'connector' ? reattach(element, shapes) : element))
}

function reattach(connector: DrawingElement, shapes: ReadonlyMap<string, DrawingElement>): DrawingElement {
  const from = connector.fromElementId === undefined ? undefined : shapes.get(connector.fromElementId)
  const to = connector.toElementId === undefined ? undefined : shapes.get(connector.toElementId)
  if (!from && !to) return connector

  const oldStart = startOf(connector)
  const oldEnd = endOf(connector)
  const startReference = from ? centre(from) : oldStart
  const endReference = to ? centre(to) : oldEnd
  const atStart = from && attach(from, endReference, connector.fromConnectionSite, connector.fromConnectionPosition)
  const atEnd = to && attach(to, startReference, connector.toConnectionSite, connector.toConnectionPosition)
  const start = atStart?.point ?? oldStart
  const end = atEnd?.point ?? oldEnd
  const { startDirection, endDirection, ...plain } = connector
  const placed: DrawingElement = { ...plain, x: start.x, y: start.y, width: end.x - start.x, height: end.y - start.y }
  // Written down only where the connector alone would not tell.
  const usual = endDirections(placed)
  const leaves = atStart && !same(atStart.direction, usual.start) ? atStart.direction : undefined
  const arrives = atEnd && !same(atEnd.direction, usual.end) ? atEnd.direction : undefined
  const isSame = (a?: Point, b?: Point) => (a && b ? same(a, b) : a === b)
  const isInPlace = same(start, oldStart) && same(end, oldEnd)
  const oldBends = connector.routePoints?.length ? connector.routePoints : undefined
  const isUnmoved = isInPlace && isSame(leaves, startDirection) && isSame(arrives, endDirection)
  if (isUnmoved && oldBends) return connector

  const moved = { ...placed, ...(leaves && { startDirection: leaves }), ...(arrives && { endDirection: arrives }) }
  if (!oldBends) {
    const bends = bendsRound(moved, from, to)
    if (bends) return { ...moved, routePoints: bends }
    return isUnmoved ? connector : moved
  }
  const route = [oldStart, ...oldBends, oldEnd]
  const following = followEnd(route, start)
  const bends = followEnd([...route].reverse(), end, following.reverse()).reverse()
  return { ...moved, routePoints: bendsRound({ ...moved, routePoints: bends }, from, to) ?? bends }
}

/** The bends of an elbow line that would run through a shape that it holds on to. */
function bendsRound(connector: DrawingElement, from?: DrawingElement, to?: DrawingElement): Point[] | undefined {
  if (connector.connectorType !== 'elbow') return undefined
  const route = connectorRoutePoints(connector)
  const directions = endDirections(connector)
  const leaving = (point: Point, next: Point, away: Point, shape: DrawingElement | undefined): LeavingEnd =>
    shape
      ? { point, direction: away, box: outerBox(frameOf(shape)) }
      : { point, direction: alongAxis({ x: next.x - point.x, y: next.y - point.y }) }
  const start = leaving(route[0]!, route[1]!, directions.start, from)
  return detour(start, leaving(route.at(-1)!, route.at(-2)!, directions.end, to), route)
}

/**
 * The bends of a route after its first point has moved: those up to the first turn keep their segments straight.
 * `bends` are the bends so far, when the other end has moved them already.
 */
function followEnd(route: readonly Point[], start: Point, bends = route.slice(1, -1)): Point[] {
  const horizontal = isHorizontal(route[0]!, route[1]!)
  const next = [...bends]
  for (let i = 0; i < next.length && isHorizontal(route[i]!, route[i + 1]!) === horizontal; i++) {
    next[i] = horizontal ? { x: next[i]!.x, y: start.y } : { x: start.x, y: next[i]!.y }
  }
  return next
}

/**
 * The directions in which a line leaves its start and, seen from the end, its end: away from the side where it is
 * glued, else towards the other end.
 */
function endDirections(connector: DrawingElement): { start: Point; end: Point } {
  const dx = connector.width
  const dy = connector.height
  const facing: Point = Math.abs(dx) >= Math.abs(dy) ? { x: dx < 0 ? -1 : 1, y: 0 } : { x: 0, y: dy < 0 ? -1 : 1 }
  return {
    start:
      connector.startDirection ??
      sideDirection(connector.fromConnectionSite, connector.fromConnectionPosition) ??
      facing,
    end: connector.endDirection ??
      sideDirection(connector.toConnectionSite, connector.toConnectionPosition) ?? {
        x: -facing.x || 0,
        y: -facing.y || 0,
      },
  }
}

function sideDirection(site?: number, position?: Point): Point | undefined {
  const glue = gluePosition(undefined, site, position)
  return glue && sideOf(glue)
}

/** The side on which a place of a box lies; nothing for its middle. */
function sideOf({ x, y }: Point): Point | undefined {
  return x === 0.5 && y === 0.5 ? undefined : alongAxis({ x: x - 0.5, y: y - 0.5 })
}

/** Without repeated points and points in the middle of a straight run; both ends stay. */
function simplify(points: readonly Point[]): Point[] {
  const kept: Point[] = []
  for (const point of points) {
    if (kept.length && same(kept.at(-1)!, point)) continue
    const [before, last] = [kept.at(-2), kept.at(-1)]
    if (before && last && isBetween(before, last, point)) kept.pop()
    kept.push(point)
  }
  return kept.length === 1 && points.length > 1 ? [points[0]!, points.at(-1)!] : kept
}

function isBetween(a: Point, middle: Point, b: Point): boolean {
  return (
    (a.x === middle.x && middle.x === b.x && (middle.y - a.y) * (b.y - middle.y) > 0) ||
    (a.y === middle.y && middle.y === b.y && (middle.x - a.x) * (b.x - middle.x) > 0)
  )
}

/** Each end leaves straight towards the other. */
function faceEachOther(start: Point, end: Point, directions: { start: Point; end: Point }): boolean {
  const { x, y } = directions.start
  const isOpposite = x + directions.end.x === 0 && y + directions.end.y === 0
  return isOpposite && (end.x - start.x) * x + (end.y - start.y) * y > 0
}

/** Half-way, or beyond both when the line leaves and arrives on the same side. */
function turningPlace(a: number, b: number, leaves: number, arrives: number): number {
  if (leaves !== arrives) return (a + b) / 2
  return leaves > 0 ? Math.max(a, b) : Math.min(a, b)
}

/** In pixels. */
const LEAST_STEP = 1

/** The points that a connector passes, from start to end. */
export function connectorRoutePoints(connector: DrawingElement): Point[] {
  const start = startOf(connector)
  const end = endOf(connector)
  if (connector.connectorType !== 'elbow') return [start, end]
  if (connector.routePoints?.length) return [start, ...connector.routePoints, end]
  return elbowRoute(connector, clamp(12, distance(start, end) / 4, 28))
}

/** `stub` is how far the line leads straight away from a shape before it turns. */
function elbowRoute(connector: DrawingElement, stub: number): Point[] {
  const start = startOf(connector)
  const end = endOf(connector)
  const directions = endDirections(connector)
  if (faceEachOther(start, end, directions)) {
    // Nobody sees so small a step, but a label would stand before it instead of in the middle.
    if (Math.abs(directions.start.x ? end.y - start.y : end.x - start.x) < LEAST_STEP) return [start, end]
    // However near they are, the line turns half-way.
    const [x, y] = [(start.x + end.x) / 2, (start.y + end.y) / 2]
    const bends = directions.start.x
      ? [
          { x, y: start.y },
          { x, y: end.y },
        ]
      : [
          { x: start.x, y },
          { x: end.x, y },
        ]
    return simplify([start, ...bends, end])
  }
  const a = along(start, directions.start, stub)
  const b = along(end, directions.end, stub)
  const startsHorizontally = directions.start.x !== 0
  const endsHorizontally = directions.end.x !== 0
  const bends: Point[] = []
  if (startsHorizontally && endsHorizontally) {
    const x = turningPlace(a.x, b.x, directions.start.x, directions.end.x)
    bends.push({ x, y: a.y }, { x, y: b.y })
  } else if (!startsHorizontally && !endsHorizontally) {
    const y = turningPlace(a.y, b.y, directions.start.y, directions.end.y)
    bends.push({ x: a.x, y }, { x: b.x, y })
  } else {
    const corner = startsHorizontally ? { x: b.x, y: a.y } : { x: a.x, y: b.y }
    const isAhead = (from: Point, { x, y }: Point) => (corner.x - from.x) * x + (corner.y - from.y) * y > 0
    // An end that is near the other's line has no room to leave straight: it would go too far and come back.
    const leaving = isAhead(start, directions.start) ? [] : [a]
    const arriving = isAhead(end, directions.end) ? [] : [b]
    return simplify([start, ...leaving, corner, ...arriving, end])
  }
  return simplify([start, a, ...bends, b, end])
}

/** How far a curve leads straight away from its ends, and how far its control points stand from them. */
function curveReach(connector: DrawingElement): { readonly lead: number; readonly control: number } {
  const length = distance(startOf(connector), endOf(connector))
  const lead = clamp(10, 0.12 * length, 20)
  return { lead, control: Math.max(lead + 12, Math.min(120, 0.42 * length)) }
}

/** The bends of an elbow line that goes as far round as the curve does. Files describe curves by them. */
export function curveBends(connector: DrawingElement): Point[] {
  const { lead, control } = curveReach(connector)
  return elbowRoute(connector, 0.25 * lead + 0.75 * control).slice(1, -1)
}

/** SVG path data of a connector's line. */
export function connectorPath(connector: DrawingElement): string {
  if (connector.connectorType === 'elbow') return roundedPolylinePath(connectorRoutePoints(connector), CORNER_RADIUS)
  const start = startOf(connector)
  const end = endOf(connector)
  if (connector.connectorType !== 'curved') return `M ${start.x} ${start.y} L ${end.x} ${end.y}`

  const directions = endDirections(connector)
  const { lead, control } = curveReach(connector)
  const text = (point: Point) => `${point.x} ${point.y}`
  return [
    `M ${text(start)}`,
    `L ${text(along(start, directions.start, lead))}`,
    `C ${text(along(start, directions.start, control))}, ${text(along(end, directions.end, control))}, ${text(along(end, directions.end, lead))}`,
    `L ${text(end)}`,
  ].join(' ')
}

/** SVG path data of a line through the points, its inner corners rounded by `radius` or by what the segments allow. */
export function roundedPolylinePath(points: readonly Point[], radius = CORNER_RADIUS): string {
  const line = simplify(points)
  const first = line[0]
  if (!first) return ''
  const parts = [`M ${first.x} ${first.y}`]
  for (let i = 1; i < line.length - 1; i++) {
    const corner = line[i]!
    const [before, after] = [line[i - 1]!, line[i + 1]!]
    const [incoming, outgoing] = [distance(before, corner), distance(corner, after)]
    const cut = Math.min(radius, incoming / 2, outgoing / 2)
    const entry = between(corner, before, cut / incoming)
    const exit = between(corner, after, cut / outgoing)
    parts.push(`L ${entry.x} ${entry.y}`, `Q ${corner.x} ${corner.y} ${exit.x} ${exit.y}`)
  }
  const last = line.at(-1)!
  if (line.length > 1) parts.push(`L ${last.x} ${last.y}`)
  return parts.join(' ')
}

const between = (a: Point, b: Point, share: number): Point => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
})

/** How far a line at least leads straight out of a shape, in pixels, before it turns to a segment that was moved. */
const LEAST_LEAD = 16

/** The connector with one segment of its elbow route moved sideways. Ends stay where they are. */
export function moveElbowSegment(connector: DrawingElement, segment: number, offset: number): DrawingElement {
  const route = connectorRoutePoints(connector)
  const [from, to] = [route[segment], route[segment + 1]]
  if (connector.connectorType !== 'elbow' || !Number.isFinite(offset) || !from || !to) return { ...connector }

  const horizontal = isHorizontal(from, to)
  const shift = (point: Point): Point =>
    horizontal ? { x: point.x, y: point.y + offset } : { x: point.x + offset, y: point.y }
  // Else the line would run along the edge of its shape.
  const share = Math.min(LEAST_LEAD / (distance(from, to) || 1), 1 / 3)
  const next = [...route.slice(0, segment), shift(from), shift(to), ...route.slice(segment + 2)]
  if (segment === 0) {
    const lead = connector.fromElementId === undefined ? from : between(from, to, share)
    next.splice(0, 1, from, lead, shift(lead))
  }
  if (segment === route.length - 2) {
    const lead = connector.toElementId === undefined ? to : between(to, from, share)
    next.splice(-1, 1, shift(lead), lead, to)
  }
  return { ...connector, routePoints: simplify(next).slice(1, -1) }
}

/**
 * The offset that brings a dragged segment onto the line of another one of its route, if one lies within `tolerance`.
 * `coordinate` is that line's place across the segment, for a guide.
 */
export function snapElbowSegment(
  connector: DrawingElement,
  segment: number,
  offset: number,
  tolerance = SNAP_DISTANCE,
): { delta: number; coordinate?: number } {
  const route = connectorRoutePoints(connector)
  const [from, to] = [route[segment], route[segment + 1]]
  if (connector.connectorType !== 'elbow' || !Number.isFinite(offset) || !(tolerance >= 0) || !from || !to) {
    return { delta: offset }
  }
  const horizontal = isHorizontal(from, to)
  const own = horizontal ? from.y : from.x
  const target = own + offset
  let best: number | undefined
  for (let i = 0; i < route.length - 1; i++) {
    const [a, b] = [route[i]!, route[i + 1]!]
    if (i === segment || isHorizontal(a, b) !== horizontal) continue
    const line = horizontal ? a.y : a.x
    const gap = Math.abs(line - target)
    if (gap <= tolerance && (best === undefined || gap < Math.abs(best - target))) best = line
  }
  return best === undefined ? { delta: offset } : { delta: best - own, coordinate: best }
}
