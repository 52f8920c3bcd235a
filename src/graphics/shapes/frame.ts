import { type Box, type HandleDirection, rotatePoint, selectionBounds } from './arrangement'
import type { Point } from './drawing-element'

/** A box with its rotation, clockwise in degrees. */
export interface Frame extends Box {
  readonly rotation: number
}

export const frameOf = ({ x, y, width, height, rotation = 0 }: Box & { readonly rotation?: number }): Frame => ({
  x,
  y,
  width,
  height,
  rotation,
})

const ORIGIN = { x: 0, y: 0 }
const middleOf = ({ x, y, width, height }: Box) => ({ x: x + width / 2, y: y + height / 2 })

/** The upright box around a turned one. */
export function outerBox(frame: Frame): Box {
  if (frame.rotation % 180 === 0) return frame
  const middle = middleOf(frame)
  const corners = [
    { x: frame.x, y: frame.y },
    { x: frame.x + frame.width, y: frame.y },
  ].map((corner) => rotatePoint(corner, middle, frame.rotation))
  const across = Math.max(...corners.map(({ x }) => Math.abs(x - middle.x)))
  const down = Math.max(...corners.map(({ y }) => Math.abs(y - middle.y)))
  return { x: middle.x - across, y: middle.y - down, width: 2 * across, height: 2 * down }
}

interface Drawn extends Box {
  readonly rotation?: number
  readonly routePoints?: readonly Point[]
}

/** The box around elements as they are seen: turned ones as they stand, and lines with their bends. */
export const drawnBounds = (elements: readonly Drawn[]): Box | undefined =>
  selectionBounds(
    elements.flatMap((element) => [
      outerBox(frameOf(element)),
      ...(element.routePoints ?? []).map((point) => ({ ...point, width: 0, height: 0 })),
    ]),
  )

export interface ResizeRules {
  readonly keepsAspect?: boolean
  /** The middle stays, instead of what lies opposite the handle. */
  readonly isCentred?: boolean
}

/** The frame after its handle went that far on the slide. */
export function resizeFrame(
  frame: Frame,
  direction: HandleDirection,
  dx: number,
  dy: number,
  { keepsAspect, isCentred }: ResizeRules = {},
): Frame {
  const { rotation } = frame
  const way = rotatePoint({ x: dx, y: dy }, ORIGIN, -rotation)
  const across = direction.includes('e') ? 1 : direction.includes('w') ? -1 : 0
  const down = direction.includes('s') ? 1 : direction.includes('n') ? -1 : 0
  const reach = isCentred ? 2 : 1
  // What lies flat stays so until it is pulled that way.
  let width = across ? Math.max(1, frame.width + across * way.x * reach) : frame.width
  let height = down ? Math.max(1, frame.height + down * way.y * reach) : frame.height
  if (keepsAspect && across && down && frame.width > 0 && frame.height > 0) {
    const [wide, high] = [width / frame.width, height / frame.height]
    const factor = Math.abs(wide - 1) >= Math.abs(high - 1) ? wide : high
    width = frame.width * factor
    height = frame.height * factor
  }
  const shift = isCentred
    ? ORIGIN
    : rotatePoint(
        { x: (across * (width - frame.width)) / 2, y: (down * (height - frame.height)) / 2 },
        ORIGIN,
        rotation,
      )
  const middle = middleOf(frame)
  return { x: middle.x + shift.x - width / 2, y: middle.y + shift.y - height / 2, width, height, rotation }
}

/** Where a member of a selection comes to lie when the box around it changes. */
export function scaledInto(frame: Frame, before: Box, after: Box): Frame {
  const [wide, high] = [before.width ? after.width / before.width : 1, before.height ? after.height / before.height : 1]
  // A member that lies on its side grows along the other axis.
  const isOnSide = Math.abs((((frame.rotation % 180) + 180) % 180) - 90) < 45
  const width = frame.width * (isOnSide ? high : wide)
  const height = frame.height * (isOnSide ? wide : high)
  const middle = middleOf(frame)
  const x = after.x + (middle.x - before.x) * wide - width / 2
  const y = after.y + (middle.y - before.y) * high - height / 2
  return { x, y, width, height, rotation: frame.rotation }
}

/** The member of a selection that is turned as a whole. */
export function turnedAround(frame: Frame, middle: { readonly x: number; readonly y: number }, degrees: number): Frame {
  const centre = rotatePoint(middleOf(frame), middle, degrees)
  const rotation = (((frame.rotation + degrees) % 360) + 360) % 360
  return { ...frame, x: centre.x - frame.width / 2, y: centre.y - frame.height / 2, rotation }
}

/** Turns that people mean: straight ones nearby, and steps of 15 degrees with Shift. */
export function snappedRotation(degrees: number, isStepped: boolean): number {
  const turned = ((degrees % 360) + 360) % 360
  if (isStepped) return (Math.round(turned / 15) * 15) % 360
  const straight = Math.round(turned / 90) * 90
  return Math.abs(turned - straight) <= 3 ? straight % 360 : Math.round(turned * 10) / 10
}
