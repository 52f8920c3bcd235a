import { isContainer, isList, standingOn, type VsdxElement, type VsdxPage, withListMembers } from '../../model'

/** What goes along when the elements are moved: all that stands on a lane or in a container among them. */
export function withLaneContents(
  { elements }: Pick<VsdxPage, 'elements'>,
  moved: readonly VsdxElement[],
): readonly VsdxElement[] {
  const lanes = moved.filter(isContainer)
  if (!lanes.length) return moved
  const known = new Set(moved)
  // Members of lists are held fast only against being taken out.
  const members = new Set(withListMembers(elements, moved.filter(isList)))
  const isFree = (element: VsdxElement) =>
    !element.hidden && (!element.locked || members.has(element)) && !known.has(element)
  return [...moved, ...standingOn(elements, lanes).filter(isFree)]
}
