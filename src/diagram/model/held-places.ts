import { type Box, outerBox, type Point, rotatePoint, roundLength, selectionBounds } from '@/graphics/shapes'
import type { VsdxElement, VsdxShape } from './element'
import { withMembers } from './element-sets'
import { middleOf, shiftElement } from './moving'
import { isBareGroup } from './preset-outline'
import { lineAxis, seenFrame } from './seen-frame'

/** A point of the page in fractions of an element's box, which may be turned. */
export function positionOn(element: VsdxElement, point: Point): Point {
  const { x, y } = rotatePoint(point, middleOf(element), -(element.rotation ?? 0))
  const share = (offset: number, side: number) => roundLength(side ? offset / side : 0.5)
  return { x: share(x - element.x, element.width), y: share(y - element.y, element.height) }
}

/** The point of the page that such fractions stand for. */
export function pointOn(element: VsdxElement, position: Point): Point {
  const { x, y, width, height, rotation = 0 } = element
  const point = { x: x + position.x * width, y: y + position.y * height }
  return rotation ? rotatePoint(point, middleOf(element), rotation) : point
}

/** Somebody placed it, and it isn't a part of something that is placed as a whole. */
export const isPlaced = (element: VsdxElement): boolean => {
  // Plain lines are mostly strokes of a picture.
  if (element.kind === 'connector') return element.edgeKind !== 'line'
  return (
    element.kind === 'shape' && (element.masterId ?? element.sourceMasterId ?? element.sourceStencilId) !== undefined
  )
}

/** Whether anything is seen of it but its words. */
export const isPainted = (element: VsdxElement): boolean =>
  element.kind !== 'shape' ||
  element.fill !== 'none' ||
  element.stroke !== 'none' ||
  Boolean(element.children?.some(isPainted))

/** Where people see the parts of a group: in its own box where one fills that. Beside it stick out photos, then. */
export function seenGroupBox(group: VsdxElement, parts: readonly Box[]): Box | undefined {
  const isNear = (a: number, b: number) => Math.abs(a - b) < 1
  const { x, y, width, height } = group
  const isFilling = (part: Box) =>
    isNear(part.x, x) && isNear(part.y, y) && isNear(part.width, width) && isNear(part.height, height)
  return parts.some(isFilling) ? { x, y, width, height } : selectionBounds(parts)
}

/** People and devices as the box that people see: files leave room around them, or give only the line they stand on. */
export function heldShape(shape: VsdxShape): VsdxShape {
  const { children = [], connectionPoints = [], rotation } = shape
  const isPicture = isBareGroup(shape) && !rotation && connectionPoints.every(isCentre)
  const seenParts = () =>
    children.filter(isPainted).map((child) => outerBox(seenFrame(child.kind === 'shape' ? heldShape(child) : child)))
  const box = lineAxis(shape) ? seenFrame(shape) : isPicture ? seenGroupBox(shape, seenParts()) : undefined
  return box ? { ...shape, ...box, geometry: undefined, connectionPoints: undefined } : shape
}

/** How far beside its place in a rack a device may stand that was put there by eye, and how much longer it may be. */
const [BY_EYE, LONGER] = [12, 2]

/**
 * The devices among the elements that stand in one of these racks: both ends of the line on which each stands are at
 * points of it.
 */
export function mountedIn(elements: readonly VsdxElement[], racks: readonly VsdxElement[]): readonly VsdxElement[] {
  const devices = elements.filter((one) => lineAxis(one) && !one.hidden && !racks.includes(one))
  if (!devices.length) return devices
  const pointsOf = (one: VsdxElement) =>
    one.kind === 'shape' ? (one.connectionPoints ?? []).map((point) => pointOn(one, point)) : []
  const holders = withMembers(racks).map(pointsOf)
  return devices.filter((device) => {
    const isFlat = lineAxis(device) === 'x'
    const start = pointOn(device, isFlat ? { x: 0, y: 0.5 } : { x: 0.5, y: 0 })
    const end = pointOn(device, isFlat ? { x: 1, y: 0.5 } : { x: 0.5, y: 1 })
    const isNear = (a: Point, b: Point, reach: number) => Math.hypot(a.x - b.x, a.y - b.y) < reach
    return holders.some((points) =>
      points.some((from) => {
        const to = { x: from.x + end.x - start.x, y: from.y + end.y - start.y }
        return isNear(from, start, BY_EYE) && points.some((point) => isNear(point, to, LONGER))
      }),
    )
  })
}

/** Devices of network plans have a connection point there: the shape as a whole is meant. */
export const isCentre = ({ x, y }: Point): boolean => Math.hypot(x - 0.5, y - 0.5) < 0.01

const known = new WeakMap<VsdxElement, readonly VsdxShape[]>()

/**
 * Members of a group that lines hold on to as to shapes of their own, the lowest first, where they are on the page:
 * whole plans are often one group. Parts of devices and letters without a box aren't among them.
 */
export function heldMembers(group: VsdxElement): readonly VsdxShape[] {
  if (group.kind !== 'shape' || !group.children?.length || isPlaced(group)) return []
  let members = known.get(group)
  if (!members) {
    members = group.children.flatMap((child) => {
      if (child.kind !== 'shape' || child.hidden) return []
      const isHeld = (isPlaced(child) || Boolean(child.text)) && isPainted(child)
      return [...(isHeld ? [heldShape(child)] : []), ...heldMembers(child)].map((member) => turnedWith(member, group))
    })
    known.set(group, members)
  }
  return members
}

/** The member where its group's turn brings it. */
function turnedWith(member: VsdxShape, group: VsdxShape): VsdxShape {
  const { rotation } = group
  if (!rotation) return member
  const [from, to] = [middleOf(member), rotatePoint(middleOf(member), middleOf(group), rotation)]
  return { ...shiftElement(member, to.x - from.x, to.y - from.y), rotation: ((member.rotation ?? 0) + rotation) % 360 }
}
