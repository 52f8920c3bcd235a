import { type Box, elementBounds, type Frame, frameOf, outerBox, rotatePoint, selectionBounds } from '@/graphics/shapes'
import type { VsdxElement } from './element'

/** In pixels; files give such shapes a height of a thousandth of their width. */
const FLAT = 1

/**
 * The only axis along which an element has a length of its own, though its members have both: devices of network plans
 * are lines on which the device stands.
 */
export function lineAxis(element: VsdxElement): 'x' | 'y' | undefined {
  if (element.kind !== 'shape' || !element.children?.length) return undefined
  const [isLow, isNarrow] = [Math.abs(element.height) < FLAT, Math.abs(element.width) < FLAT]
  return isLow === isNarrow ? undefined : isLow ? 'x' : 'y'
}

const isSeen = (member: VsdxElement): boolean =>
  !member.hidden &&
  (member.kind !== 'shape' || member.fill !== 'none' || member.stroke !== 'none' || Boolean(member.children?.length))

/** The frame around what people see of an element: its own, or that of its members when it is flat itself. */
export function seenFrame(element: VsdxElement): Frame {
  const own = frameOf(element)
  if (!lineAxis(element)) return own
  const members = (element as { readonly children: readonly VsdxElement[] }).children.filter(isSeen)
  const box = selectionBounds([own, ...members.map((member): Box => outerBox(seenFrame(member)))])!
  const middle = rotatePoint(
    { x: box.x + box.width / 2, y: box.y + box.height / 2 },
    { x: own.x + own.width / 2, y: own.y + own.height / 2 },
    own.rotation,
  )
  return { ...box, x: middle.x - box.width / 2, y: middle.y - box.height / 2, rotation: own.rotation }
}

/** The box in which people see it, turned ones with all their corners. */
export const seenBounds = (element: VsdxElement): Box =>
  element.kind === 'connector' ? elementBounds(element) : outerBox(seenFrame(element))

/** The box in which people see all of them. */
export const seenBoundsOf = (elements: readonly VsdxElement[]): Box | undefined =>
  selectionBounds(elements.map(seenBounds))
