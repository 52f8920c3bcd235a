import { applyVsdxChanges, vsdxChangesBetween, vsdxDeepEqual, type VsdxElement, type VsdxPage } from '@/diagram/model'

/**
 * The pages `now` with what leads from one state to another, for changes that were made beside each other. Nothing when
 * they may rest on one another: only new texts and looks of things that stay where they are go with everything else.
 */
export function withChange(
  from: readonly VsdxPage[],
  to: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxPage[] | undefined {
  const changes = vsdxChangesBetween(from, to)
  if (!changes) return now
  const isApart = (changes.pages ?? []).every((change) => {
    const [old, present] = [from, now].map((pages) => pages.find(({ id }) => id === change.id))
    if (!old || !present || change.page || change.set || change.unset || change.elementIds) return false
    const [before, current] = [old, present].map(({ elements }) => new Map(elements.map((one) => [one.id, one])))
    return (change.elements ?? []).every((element) => {
      const [was, is] = [before!.get(element.id), current!.get(element.id)]
      return was !== undefined && is !== undefined && isSameElement(was, is) && isSamePlace(was, element)
    })
  })
  return isApart && !changes.pageIds ? applyVsdxChanges(now, changes) : undefined
}

/** Others may have come in front of it. */
const isSameElement = (one: VsdxElement, other: VsdxElement) =>
  one === other || vsdxDeepEqual({ ...one, zIndex: 0 }, { ...other, zIndex: 0 })

/** Connectors and containers follow from where things are. */
function isSamePlace(one: VsdxElement, other: VsdxElement): boolean {
  const placeOf = ({ kind, x, y, width, height, rotation, groupId }: VsdxElement) =>
    [kind, x, y, width, height, rotation, groupId].join()
  return one.kind !== 'connector' && placeOf(one) === placeOf(other)
}
