import { isContainer, standingOn, type VsdxElement, type VsdxPage } from '../../model'

/** What goes along when the elements are moved: all that stands on a lane or in a container among them. */
export function withLaneContents(
  page: Pick<VsdxPage, 'elements'>,
  moved: readonly VsdxElement[],
): readonly VsdxElement[] {
  const lanes = moved.filter(isContainer)
  if (!lanes.length) return moved
  const known = new Set(moved)
  const free = page.elements.filter((element) => !element.hidden && !element.locked && !known.has(element))
  return [...moved, ...standingOn(free, lanes)]
}
