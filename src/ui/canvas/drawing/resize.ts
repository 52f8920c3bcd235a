import { resizeKeepingAspect, rotatePoint } from '@/graphics/shapes'
import type { Box, DrawingElement, HandleDirection, Point } from '@/graphics/shapes'

/** A box whose handle has gone some way; never thinner than a unit. */
export function dragHandle({ x, y, width, height }: Box, direction: HandleDirection, { x: dx, y: dy }: Point): Box {
  const [west, east, north, south] = ['w', 'e', 'n', 's'].map((side) => direction.includes(side))
  return {
    x: west ? x + dx : x,
    y: north ? y + dy : y,
    width: Math.max(1, width + (east ? dx : west ? -dx : 0)),
    height: Math.max(1, height + (south ? dy : north ? -dy : 0)),
  }
}

/** A turned element is resized along its own sides, and what lies opposite the handle stays where it is on the page. */
export function resizeRotated(
  element: DrawingElement,
  direction: HandleDirection,
  delta: Point,
  keepsAspect: boolean,
): DrawingElement {
  const { rotation = 0 } = element
  const raw = dragHandle(element, direction, rotatePoint(delta, { x: 0, y: 0 }, -rotation))
  const box = keepsAspect ? resizeKeepingAspect(element, raw, direction) : raw
  // The new box turns about its own middle: bring that to where the old one's sides put it.
  const middle = rotatePoint(middleOf(box), middleOf(element), rotation)
  return { ...element, ...box, x: middle.x - box.width / 2, y: middle.y - box.height / 2 }
}

export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 })
