import {
  heldMembers,
  heldShape,
  isCentre,
  isOnLaneFloor,
  middleOf,
  type Point,
  pointOn,
  positionOn,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxShape,
  withMembers,
} from '../../model'
import { vsdxElementAt, vsdxMemberWithText, vsdxOutlinePoint, vsdxPaintBounds } from '../../render'
import { nearestConnectionSite, nearestSide, SIDE_MIDDLES } from '../commands/glue'
import { SMALLEST_STEP } from './kinks'

/** Where an end of a connector comes to lie, and what it holds on to there. */
export interface ConnectorEnd extends Point {
  readonly element?: VsdxElement
  /** The member of it that people mean. */
  readonly member?: VsdxElement
  readonly isAnySide?: true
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
  return points.map((position, site) => ({ site, position })).filter(({ position }) => !isCentre(position))
}

/** A shape to hold on to: an element, or a member of it. */
interface Hold {
  readonly element: VsdxElement
  readonly shape: VsdxElement
}

const holdsOf = (element: VsdxElement): Hold[] =>
  [element, ...heldMembers(element)].map((shape) => ({ element, shape }))

/** An end at a place of the page on what it holds on to. */
const endOn = ({ element, shape }: Hold, place: Point, site?: number): ConnectorEnd => ({
  ...place,
  element,
  ...(shape === element ? site !== undefined && { site } : { member: shape }),
  position: positionOn(element, place),
})

function gluePointNear(holds: readonly Hold[], { x, y }: Point, reach: number): ConnectorEnd | undefined {
  let best: ConnectorEnd | undefined
  let distance = reach
  for (const hold of holds) {
    for (const { site, position } of gluePointsOf(hold.shape)) {
      const place = pointOn(hold.shape, position)
      const away = Math.hypot(place.x - x, place.y - y)
      if (away > distance) continue
      distance = away
      best = { ...endOn(hold, place, site), ...(hold.shape === hold.element && { position }) }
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
  const seen = elements.filter(({ kind, hidden }) => kind !== 'connector' && !hidden)
  const near = seen.filter(
    ({ x, y, width, height }) =>
      Math.hypot(x + width / 2 - point.x, y + height / 2 - point.y) <= Math.hypot(width, height) / 2 + reach,
  )
  const holds = near.flatMap(holdsOf)
  const pointed = vsdxElementAt(seen, point, 0)
  const named = pointed?.isPainted ? namedAt(pointed.element, point) : undefined
  if (named) return named
  const hit = vsdxElementAt(near, point, OUTLINE_REACH / zoom)
  const whole = hit?.isPainted ? wholeAt(hit.element, point) : undefined
  // Small members, such as the devices in a cabinet, have all their points near.
  if (whole?.member && isInMiddle(whole.member, point)) return whole
  const best = gluePointNear(holds, point, reach)
  const distance = (end: ConnectorEnd) => Math.hypot(end.x - point.x, end.y - point.y)
  const isWhole = best && whole?.element && isInMiddle(whole.element, point) && distance(whole) < distance(best)
  if (best) return isWhole ? whole : best
  // What lies on top is meant.
  for (const hold of holds.toReversed()) {
    if (isInMiddle(hold.shape, point)) continue
    const position = outlineNear(hold.shape, point, zoom)
    if (!position) continue
    const place = pointOn(hold.shape, position)
    return gluePointNear([hold], place, BESIDE_POINT / zoom) ?? endOn(hold, place)
  }
  return whole ?? point
}

/** The nearest place of a shape's outline. Who hardly misses the middle of a side means it: lines would get a step. */
function outlineNear(shape: VsdxElement, point: Point, zoom: number): Point | undefined {
  const near = vsdxOutlinePoint(shape, point, OUTLINE_REACH / zoom)
  if (!near || shape.rotation) return near
  const held = shape.kind === 'shape' ? heldShape(shape) : shape
  const [place, middle] = [pointOn(shape, near), middleOf(held)]
  const axis = nearestSide(positionOn(held, place)) % 2 ? 'y' : 'x'
  const isLevel = Math.abs(place[axis] - middle[axis]) * zoom <= SMALLEST_STEP
  return isLevel ? positionOn(shape, { ...place, [axis]: middle[axis] }) : near
}

/** The shape that is held by its name, where that stands beside it, as below people and devices. */
function namedAt(element: VsdxElement, point: Point): ConnectorEnd | undefined {
  const members = heldMembers(element)
  const letters = members.length > 0 ? vsdxMemberWithText(element, point, 0) : undefined
  const member = letters && members.findLast((one) => withMembers([one]).some(({ id }) => id === letters.id))
  const shape = member ?? element
  // The outer half of its line, and letters that reach it, are still the shape.
  const edge = ((shape.kind !== 'image' && shape.strokeWidth) || 1) / 2 + 2
  if (isWithin(shape, point, edge)) return undefined
  return member ? { ...middleOf(member), element, member, isAnySide: true } : { ...middleOf(element), element }
}

/** The shape that is held as a whole there, or the member of a plan; nothing on the ground on which others stand. */
function wholeAt(element: VsdxElement, point: Point): ConnectorEnd | undefined {
  // Whoever draws a line on a lane means the place there, not the lane.
  if (isOnLaneFloor(element, point, 0)) return undefined
  const members = heldMembers(element)
  const member = members.length > 1 ? smallestAt(members, point) : undefined
  if (!member) return { ...middleOf(element), element }
  const isGround = members.some((one) => one !== member && isWithin(member, middleOf(one)))
  return isGround ? undefined : { ...middleOf(member), element, member, isAnySide: true }
}

const isWithin = (shape: VsdxElement, point: Point, margin = 0): boolean => {
  const { x, y } = positionOn(shape, point)
  const [across, down] = [margin / Math.abs(shape.width || 1), margin / Math.abs(shape.height || 1)]
  return x >= -across && x <= 1 + across && y >= -down && y <= 1 + down
}

function smallestAt(members: readonly VsdxShape[], point: Point): VsdxShape | undefined {
  const area = ({ width, height }: VsdxElement) => Math.abs(width * height)
  return members.filter((one) => isWithin(one, point)).toSorted((a, b) => area(a) - area(b))[0]
}

/** An end that may hold on to any side of a member takes the one that faces the line's other end. */
export function facing(end: ConnectorEnd, other: Point): ConnectorEnd {
  const { element, member, isAnySide } = end
  if (!element || !member || !isAnySide) return end
  const at = positionOn(member, other)
  const [x, y] = [at.x - 0.5, at.y - 0.5]
  const isNamedThere = Math.abs(x) > 1 && hasWordsBeyond(element, member, y < 0 ? 'top' : 'bottom')
  const isBeside =
    isNamedThere || (Math.abs(x) - 0.5) * Math.abs(member.width) >= (Math.abs(y) - 0.5) * Math.abs(member.height)
  const side = isBeside ? (x < 0 ? 3 : 1) : y < 0 ? 0 : 2
  const hasPoints = member.kind === 'shape' && !member.connectionPoints?.every(isCentre)
  const place = pointOn(member, hasPoints ? nearestConnectionSite(member, side).position : SIDE_MIDDLES[side]!)
  return { ...end, ...endOn({ element, shape: member }, place) }
}

/** Whether a member's name stands above or below it, where a line would run through it. */
function hasWordsBeyond(element: VsdxElement, { id, y, height }: VsdxElement, side: 'top' | 'bottom'): boolean {
  const painted = withMembers([element]).find((one) => one.id === id)
  const bounds = painted && vsdxPaintBounds(painted)
  if (!bounds) return false
  return (side === 'top' ? y - bounds.y : bounds.y + bounds.height - y - height) > BESIDE_POINT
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
