import { type Box, elementBounds, frameOf, outerBox } from '@/graphics/shapes'
import type { VsdxElement, VsdxPage } from '../../model'

export const boxOf = (element: VsdxElement): Box =>
  element.kind === 'connector' ? elementBounds(element) : outerBox(frameOf(element))

/** The area has to take in the whole of it. */
export const isInside = (box: Box, area: Box): boolean =>
  box.x >= area.x &&
  box.y >= area.y &&
  box.x + box.width <= area.x + area.width &&
  box.y + box.height <= area.y + area.height

/** The lanes of the built-in stencil, and those of opened files by their master's name. */
const LANE = /^(crossFunctionalSwimlane|Swimlane\b|CFF Container)/

/** Shapes may stick out a little: their middle decides. Lines to other lanes belong to neither. */
function standsOn({ kind }: VsdxElement, box: Box, lane: Box): boolean {
  if (kind === 'connector') return isInside(box, lane)
  const middle = { x: box.x + box.width / 2, y: box.y + box.height / 2, width: 0, height: 0 }
  return box.width * box.height < lane.width * lane.height && isInside(middle, lane)
}

/** What goes along when the elements are moved: all that stands on a lane among them. */
export function withLaneContents(
  page: Pick<VsdxPage, 'elements'>,
  moved: readonly VsdxElement[],
): readonly VsdxElement[] {
  const lanes = moved.filter((element) => element.kind === 'shape' && LANE.test(element.shapeType)).map(boxOf)
  if (!lanes.length) return moved
  const known = new Set(moved)
  const contents = page.elements.filter((element) => {
    if (element.hidden || element.locked || known.has(element)) return false
    const box = boxOf(element)
    return lanes.some((lane) => standsOn(element, box, lane))
  })
  return [...moved, ...contents]
}
