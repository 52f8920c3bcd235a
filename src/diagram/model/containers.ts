import { type Box, elementBounds, frameOf, outerBox } from '@/graphics/shapes'
import type { VsdxElement } from './element'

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

/** Classes with their attributes, legends and the like: one thing with its members, as the file has it. */
export const isList = (element: VsdxElement): boolean => element.kind === 'shape' && element.semanticRole === 'list'

/** Whether other shapes are kept in it and move along: lanes, and what the file calls a container or a list. */
export const isContainer = (element: VsdxElement): boolean =>
  element.kind === 'shape' && (element.semanticRole === 'container' || isList(element) || LANE.test(element.shapeType))

/** Shapes may stick out a little: their middle decides. Lines to other containers belong to neither. */
function standsOn({ kind }: VsdxElement, box: Box, area: Box): boolean {
  if (kind === 'connector') return isInside(box, area)
  const middle = { x: box.x + box.width / 2, y: box.y + box.height / 2, width: 0, height: 0 }
  return box.width * box.height < area.width * area.height && isInside(middle, area)
}

/** Those of the elements that stand on one of the containers. */
export function standingOn(elements: readonly VsdxElement[], containers: readonly VsdxElement[]): VsdxElement[] {
  const areas = containers.map(boxOf)
  const known = new Set(containers)
  return elements.filter((element) => {
    if (known.has(element)) return false
    const box = boxOf(element)
    return areas.some((area) => standsOn(element, box, area))
  })
}

/** The chosen elements with the members of lists among them, which are copied and deleted with it; in the page's order. */
export function withListMembers(elements: readonly VsdxElement[], chosen: readonly VsdxElement[]) {
  const lists = chosen.filter(isList)
  if (!lists.length) return chosen
  const known = new Set(chosen)
  const standing = standingOn(
    elements.filter((element) => !element.hidden && !known.has(element)),
    lists,
  )
  // Lanes may be members. What stands on them is not.
  const apart = new Set(
    standingOn(
      standing,
      standing.filter((element) => isContainer(element) && !isList(element)),
    ),
  )
  for (const element of standing) if (!apart.has(element)) known.add(element)
  return elements.filter((element) => known.has(element))
}
