import { type Box, outerBox } from '@/graphics/shapes'
import {
  connectorMiddle,
  isDivider,
  isFloor,
  isInside,
  isTouching,
  type Point,
  seenFrame,
  type VsdxElement,
} from '../../model'
import { vsdxPaintBounds, vsdxTextBounds } from '../../render'
import type { GrowDirection } from '../commands/glue'

/** The buttons around a selected shape that add the next one. */
export interface GrowButton extends Point {
  readonly direction: GrowDirection
}

/** Pixels of the screen. */
const HALF = 11
/** From the shape; above it stands the handle for turning. */
const AWAY = 30
const ABOVE = 48
const NEAR = 20
const ASIDE = 24
/** How exactly people hit the middle of a line. */
const CLOSE = 4

const SIDES: readonly (readonly [GrowDirection, x: number, y: number])[] = [
  ['up', 0, -1],
  ['right', 1, 0],
  ['down', 0, 1],
  ['left', -1, 0],
]

/**
 * What people want to press, beside the shape itself: other shapes, the labels of lines, and where these will be. What lies under the shape, as
 * a frame or the title of the whole page, leaves room between its members and around its letters.
 */
function pressedAround(shape: VsdxElement, elements: readonly VsdxElement[], zoom: number): Box[] {
  const own = outerBox(seenFrame(shape))
  const reach = (ABOVE + HALF) / zoom
  const area = {
    x: own.x - reach,
    y: own.y - reach,
    width: own.width + 2 * reach,
    height: own.height + 2 * reach,
  }
  const pressed = (one: VsdxElement): readonly Box[] => {
    if (one === shape || one.hidden || isFloor(one)) return []
    const bounds = vsdxPaintBounds(one)
    if (!bounds || !isTouching(area, bounds)) return []
    const letters = () => vsdxTextBounds(one)?.content ?? []
    // A line between phases can be pressed above and below as well.
    if (isDivider(one)) return [letters()].flat()
    if (one.kind === 'connector') {
      if (one.text) return [letters()].flat()
      const [{ x, y }, around] = [connectorMiddle(one), CLOSE / zoom]
      return [{ x: x - around, y: y - around, width: 2 * around, height: 2 * around }]
    }
    const box = outerBox(seenFrame(one))
    const members = one.kind === 'shape' && isTouching(own, box) ? (one.children ?? []) : []
    return members.length || isInside(own, box) ? [letters(), members.flatMap(pressed)].flat() : [box]
  }
  return elements.flatMap(pressed)
}

/** Each beside the middle of its side, or where it hides nothing; none where that is nowhere. */
export function growButtons(shape: VsdxElement, elements: readonly VsdxElement[], zoom: number): GrowButton[] {
  const { x, y, width, height } = outerBox(seenFrame(shape))
  const taken = pressedAround(shape, elements, zoom)
  const isFree = (at: Point) => {
    const half = HALF / zoom
    const box = { x: at.x - half, y: at.y - half, width: 2 * half, height: 2 * half }
    return !taken.some((one) => isTouching(box, one))
  }
  return SIDES.flatMap(([direction, right, down]) => {
    const length = (right ? height : width) * zoom
    const places =
      direction === 'up'
        ? [[ABOVE, 0]]
        : [
            [AWAY, 0],
            [NEAR, 0],
          ]
    for (let aside = ASIDE; aside <= Math.max(ASIDE, length / 2); aside += ASIDE) {
      for (const away of [AWAY, NEAR]) places.push([away, aside], [away, -aside])
    }
    const free = places
      .map(([away, aside]) => ({
        x: x + width / 2 + (right * (width / 2 + away! / zoom) + Math.abs(down) * (aside! / zoom)),
        y: y + height / 2 + (down * (height / 2 + away! / zoom) + Math.abs(right) * (aside! / zoom)),
      }))
      .find(isFree)
    return free ? { direction, ...free } : []
  })
}
