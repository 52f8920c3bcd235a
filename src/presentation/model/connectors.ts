import { type Box, connectorRoutePoints, detour, frameOf, type LeavingEnd, outerBox } from '@/graphics/shapes'
import { type Place, placeOfSite, SIDES, siteOfSide } from './connection-sites'
import type { PptxConnector, PptxConnectorEnd, PptxElement, PptxShapeElement } from './element'

interface Point {
  readonly x: number
  readonly y: number
}

const turned = (x: number, y: number, degrees = 0): Point => {
  const radians = (degrees / 180) * Math.PI
  const [sine, cosine] = [Math.sin(radians), Math.cos(radians)]
  return { x: x * cosine - y * sine, y: x * sine + y * cosine }
}

/** A point by its place in an element's box: −1 to 1 along both axes, before rotation. */
function pointIn({ x, y, width, height, rotation, flipH, flipV }: PptxElement, u: number, v: number): Point {
  const { x: dx, y: dy } = turned(((flipH ? -u : u) * width) / 2, ((flipV ? -v : v) * height) / 2, rotation)
  return { x: x + width / 2 + dx, y: y + height / 2 + dy }
}

function placeOf(
  { x, y, width, height, rotation = 0, flipH, flipV }: PptxElement,
  point: Point,
): readonly [number, number] {
  const { x: dx, y: dy } = turned(point.x - x - width / 2, point.y - y - height / 2, -rotation)
  const [u, v] = [width ? (dx * 2) / width : 0, height ? (dy * 2) / height : 0]
  return [flipH ? -u : u, flipV ? -v : v]
}

/** The end of a connector at one of the four sites of an element. */
export function gluedEnd(element: PptxElement, connectionIndex: number): PptxConnectorEnd {
  const index = connectionIndex % 4
  const { site, place } = siteOfSide(element, index)
  return { ...pointIn(element, ...place), elementId: element.id, side: SIDES[index]!, connectionIndex: index, site }
}

/** The side that looks towards a point. */
export function nearestSite(element: PptxElement, point: Point): number {
  const distances = SIDES.map((_, index) => {
    const site = pointIn(element, ...siteOfSide(element, index).place)
    return Math.hypot(site.x - point.x, site.y - point.y)
  })
  return distances.indexOf(Math.min(...distances))
}

const SIDEWAYS: Readonly<Record<string, Place>> = { top: [0, -1], right: [1, 0], bottom: [0, 1], left: [-1, 0] }
/** How far a line that comes back to the same side keeps away from it. */
const CLEARANCE = 24

/**
 * The side by which a free end is reached: straight from the other one, or, where the line would run back through what that
 * holds on to, the side that looks towards it.
 */
function reached(free: PptxConnectorEnd, held: PptxConnectorEnd): PptxConnectorEnd {
  const away = SIDEWAYS[held.side ?? '']
  if (free.elementId !== undefined || !away) return free
  const [dx, dy] = [held.x - free.x, held.y - free.y]
  const isAhead = away[0] * dx + away[1] * dy < 0
  const [x, y] = isAhead ? [-away[0], -away[1]] : Math.abs(dx) >= Math.abs(dy) ? [dx, 0] : [0, dy]
  return { ...free, side: x ? (x > 0 ? 'right' : 'left') : y > 0 ? 'bottom' : 'top' }
}

/** How a line with bends leaves one side and arrives at another. Nothing for the usual way with a bend in the middle. */
function routeOf(
  type: PptxConnector['type'],
  start: PptxConnectorEnd,
  end: PptxConnectorEnd,
): { readonly preset?: string; readonly adjustment?: number } {
  const [from, to] = [SIDEWAYS[start.side ?? ''], SIDEWAYS[end.side ?? '']]
  if (type === 'straight' || !from || !to) return {}
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const [ahead, behind] = [from[0] * dx + from[1] * dy, -(to[0] * dx + to[1] * dy)]
  const isCorner = from[0] * to[0] + from[1] * to[1] === 0
  if (isCorner) return ahead > 0 && behind > 0 ? { preset: `${type === 'elbow' ? 'bent' : 'curved'}Connector2` } : {}
  if (start.side !== end.side) return {}
  const length = Math.max(Math.abs(ahead), 1)
  // Ends side by side have no way between them: the box then opens to the right or down.
  const isAhead = ahead > 0 || (ahead === 0 && from[0] + from[1] > 0)
  return { adjustment: Math.round(((isAhead ? length + CLEARANCE : -CLEARANCE) / length) * 100_000) }
}

const isLine = (element: PptxElement) => element.type === 'shape' && (element.connector || element.shapeType === 'line')

const overlap = (a: Box, b: Box): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** How far beside the middle of its label a line may run. */
const BESIDE_LABEL = 4

/** Words without a frame in whose middle a line runs, such as "yes" behind a decision, belong to it. */
function isLabelOn(route: readonly Point[], element: PptxElement): boolean {
  if (element.type !== 'text' || element.border || element.line) return false
  const [x, y] = [element.x + element.width / 2, element.y + element.height / 2]
  const isBetween = (value: number, one: number, other: number) =>
    value > Math.min(one, other) - BESIDE_LABEL && value < Math.max(one, other) + BESIDE_LABEL
  return route.slice(1).some((to, index) => isBetween(x, route[index]!.x, to.x) && isBetween(y, route[index]!.y, to.y))
}

/**
 * The bends of a line that would run through the elements that it joins, or through others. Nothing where the usual
 * way is free.
 */
function bendsPast(
  type: PptxConnector['type'],
  start: PptxConnectorEnd,
  end: PptxConnectorEnd,
  around: readonly PptxElement[],
): readonly Point[] | undefined {
  const leaving = (one: PptxConnectorEnd): LeavingEnd | undefined => {
    const held = around.find(({ id }) => id === one.elementId)
    const side = SIDEWAYS[one.side ?? '']
    if (!side || (one.elementId !== undefined && !held)) return undefined
    return { point: one, direction: { x: side[0], y: side[1] }, ...(held && { box: outerBox(frameOf(held)) }) }
  }
  const [from, to] = [leaving(start), leaving(end)]
  if (type === 'straight' || !from || !to) return undefined
  const usual = connectorRoutePoints({
    id: '',
    kind: 'connector',
    connectorType: 'elbow',
    x: start.x,
    y: start.y,
    width: end.x - start.x,
    height: end.y - start.y,
    startDirection: from.direction,
    endDirection: to.direction,
  })
  const { box: a } = from
  const { box: b } = to
  // Whoever draws a line to free ground sees what lies there.
  if (!a || !b) return detour(from, to, usual)
  const others = around.flatMap((element) => {
    if (element.hidden || element.inheritedHidden || isLine(element) || isLabelOn(usual, element)) return []
    const box = outerBox(frameOf(element))
    return overlap(box, a) || overlap(box, b) ? [] : [box]
  })
  return detour(from, to, usual, others)
}

/**
 * The connector with other ends; its box, flips and bends follow.
 * @param around The slide's elements, as they stand: the line passes them by.
 */
export function withEnds(
  connector: PptxShapeElement,
  start: PptxConnectorEnd,
  end: PptxConnectorEnd,
  type = connector.connector?.type ?? 'straight',
  around: readonly PptxElement[] = [],
  /** The way that the line has already, with up to four of them. */
  known?: readonly Point[],
): PptxShapeElement {
  const [from, to] = [reached(start, end), reached(end, start)]
  const [w, h] = [Math.abs(end.x - start.x), Math.abs(end.y - start.y)]
  const middle = { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 }
  // Routes that leave upwards or downwards are those that leave sideways, turned.
  const isUpright = type !== 'straight' && (from.side === 'top' || from.side === 'bottom')
  const bends = known ?? bendsPast(type, from, to, around)
  // Two bends are usual, and need no name.
  const { preset, adjustment } = !bends
    ? routeOf(type, from, to)
    : { preset: bends.length === 2 ? undefined : `${type === 'elbow' ? 'bent' : 'curved'}Connector${bends.length + 1}` }
  // Bends are shares of the box, so it needs both sides.
  const least = bends || adjustment !== undefined ? 1 : 0
  const [width, height] = isUpright
    ? [Math.max(least, h), Math.max(least, w)]
    : [Math.max(least, w), Math.max(least, h)]
  const [flipH, flipV] = isUpright ? [end.y < start.y, end.x > start.x] : [end.x < start.x, end.y < start.y]
  const { rotation: _, flipH: __, flipV: ___, shapeAdjustments, ...rest } = connector
  const before = connector.connector
  const keepsBends = type === before?.type && !before.preset && !preset && from.side !== to.side
  /** Of the way from start to end, along the side that the line leaves by and across it. */
  const shareAlong = ({ x, y }: Point) => (isUpright ? y - start.y : x - start.x) / (flipH ? -width : width)
  const shareAcross = ({ x, y }: Point) => (isUpright ? start.x - x : y - start.y) / (flipV ? -height : height)
  const shares = bends?.slice(0, -1).map((bend, i) => (i % 2 ? shareAcross(bend) : shareAlong(bend)))
  const adjustments =
    shares?.map((share, i) => ({ name: `adj${i + 1}`, value: Math.round(share * 100_000) })) ??
    (adjustment === undefined ? undefined : [{ name: 'adj1', value: adjustment }])
  return {
    ...rest,
    ...(keepsBends && shapeAdjustments && { shapeAdjustments }),
    ...(adjustments && { shapeAdjustments: adjustments }),
    x: middle.x - width / 2,
    y: middle.y - height / 2,
    width,
    height,
    ...(isUpright && { rotation: 90 }),
    ...(flipH && { flipH }),
    ...(flipV && { flipV }),
    connector: { type, ...(preset && { preset }), start, end },
  }
}

/** Follows both ends: a connector that only moves stays as it is. */
function withMovedAnchors(
  element: PptxShapeElement,
  start: PptxConnectorEnd,
  end: PptxConnectorEnd,
  around: readonly PptxElement[],
): PptxShapeElement {
  const before = element.connector!
  const [dx, dy] = [start.x - before.start.x, start.y - before.start.y]
  const isSame = Math.abs(end.x - before.end.x - dx) < 0.01 && Math.abs(end.y - before.end.y - dy) < 0.01
  if (!isSame) return withEnds(element, start, end, before.type, around)
  return { ...element, x: element.x + dx, y: element.y + dy, connector: { ...before, start, end } }
}

/** Where a glued end goes when its element changes. */
function followed(end: PptxConnectorEnd, before: PptxElement, after: PptxElement): PptxConnectorEnd {
  if (outlineOf(before) !== outlineOf(after) && end.connectionIndex !== undefined) {
    return gluedEnd(after, end.connectionIndex)
  }
  const place = end.site === undefined ? undefined : placeOfSite(after, end.site)
  return { ...end, ...pointIn(after, ...(place ?? placeOf(before, end))) }
}

const outlineOf = (element: PptxElement) => ('shapeType' in element ? element.shapeType : undefined)

const BOX = ['x', 'y', 'width', 'height', 'rotation', 'flipH', 'flipV'] as const

const hasMoved = (one: PptxElement, other: PptxElement) =>
  outlineOf(one) !== outlineOf(other) || BOX.some((field) => one[field] !== other[field])

interface Turned {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rotation?: number
  readonly flipH?: boolean
  readonly flipV?: boolean
}

/** Where a connector begins and ends on the slide. */
export function connectorPoints({ x, y, width, height, rotation = 0, flipH, flipV }: Turned) {
  const radians = (rotation / 180) * Math.PI
  const [sine, cosine] = [Math.sin(radians), Math.cos(radians)]
  const point = (px: number, py: number) => {
    const [dx, dy] = [(flipH ? -px : px) * (width / 2), (flipV ? -py : py) * (height / 2)]
    return { x: x + width / 2 + dx * cosine - dy * sine, y: y + height / 2 + dx * sine + dy * cosine }
  }
  return [point(-1, -1), point(1, 1)] as const
}

/** A connector that was moved itself knows its ends by its box. */
export function withMovedEnds(element: PptxShapeElement): PptxShapeElement {
  if (!element.connector) return element
  const [start, end] = connectorPoints(element)
  const { connector } = element
  // Lines that would have no width are a pixel wide, so that they can be bent.
  const isSame = (one: PptxConnectorEnd, other: Point) =>
    Math.abs(one.x - other.x) < 0.51 && Math.abs(one.y - other.y) < 0.51
  const free = (one: PptxConnectorEnd, at: Point): PptxConnectorEnd => (isSame(one, at) ? one : at)
  return { ...element, connector: { ...connector, start: free(connector.start, start), end: free(connector.end, end) } }
}

/**
 * The connectors that follow when elements change, as they are then. Elements are given as they were, each with what
 * becomes of it.
 */
export function followingConnectors(
  elements: readonly PptxElement[],
  changes: readonly (readonly [before: PptxElement, after: PptxElement])[],
): ReadonlyMap<PptxElement, PptxElement> {
  const moved = new Map(changes.filter((one) => hasMoved(...one)).map((one) => [one[0].id, one]))
  const following = new Map<PptxElement, PptxElement>()
  if (moved.size === 0) return following
  const around = elements.map((element) => moved.get(element.id)?.[1] ?? element)
  for (const element of elements) {
    if (element.type !== 'shape' || !element.connector) continue
    const { start, end } = element.connector
    const follow = (one: PptxConnectorEnd) => {
      const found = one.elementId === undefined ? undefined : moved.get(one.elementId)
      return found ? followed(one, ...found) : one
    }
    const [nextStart, nextEnd] = [follow(start), follow(end)]
    if (nextStart !== start || nextEnd !== end)
      following.set(element, withMovedAnchors(element, nextStart, nextEnd, around))
  }
  return following
}
