/*
 * Rewrites actions so that shapes with a number of 0 or less get connection points from a lookup
 * that the caller supplies. Elements that an action carries are completed in place. Duplicates and
 * moves to another page aren't rewritten, so their outcome is probed and completed by updates at
 * the end.
 */
import type { Point, VsdxAction, VsdxElement, VsdxElementChanges, VsdxShape } from '../model'
import type { VsdxKernelEditorSession } from './session'

type PointsOf = (shape: VsdxShape) => readonly Point[] | undefined

/** The element with the connection points that shapes made here still lack; the same record when none do. */
function withPoints(element: VsdxElement, pointsOf: PointsOf): VsdxElement {
  // Members are completed first, at any depth. Unchanged ones come back as the same object, and
  // the comparison below and the one in the probe rely on that identity.
  if (element.kind !== 'shape') return element
  const children = element.children?.map((child) => withPoints(child, pointsOf))
  const hasNewChildren = children?.some((child, i) => child !== element.children![i]) ?? false
  // Points that a shape already has are never replaced, and shapes with a number above 0 are left
  // alone.
  const lacksPoints = element.sourceShapeId <= 0 && !element.connectionPoints?.length
  const connectionPoints = lacksPoints ? pointsOf(element) : undefined
  if (!connectionPoints?.length && !hasNewChildren) return element
  return {
    ...element,
    ...(hasNewChildren && { children }),
    ...(connectionPoints?.length && { connectionPoints }),
  }
}

/** Gives new shapes the connection points of the masters that they came from. */
export function normalizeVsdxConnectionPoints(
  session: Pick<VsdxKernelEditorSession, 'probe'>,
  actions: readonly VsdxAction[],
  pointsOf: PointsOf,
): readonly VsdxAction[] {
  const normalized = actions.map((action): VsdxAction => {
    if (action.type === 'element.add') return { ...action, element: withPoints(action.element, pointsOf) }
    if (action.type === 'text-box.insert') {
      return { ...action, textBox: withPoints(action.textBox, pointsOf) as VsdxShape }
    }
    if (action.type !== 'page.add') return action
    const elements = action.page.elements.map((element) => withPoints(element, pointsOf))
    return { ...action, page: { ...action.page, elements } }
  })
  // The probe is run only for these two types; other lists are done by now.
  if (!actions.some(({ type }) => type === 'elements.duplicate' || type === 'elements.move-to-page')) return normalized
  const updates = session.probe(normalized).pages.flatMap((page) =>
    page.elements.flatMap((element): VsdxAction[] => {
      const next = withPoints(element, pointsOf)
      if (next === element || next.kind !== 'shape') return []
      const { connectionPoints, children } = next
      // Children are sent as a whole list, since a member's new points are part of its group's
      // record.
      const changes: VsdxElementChanges = { connectionPoints, ...(children && { children }) }
      return [{ type: 'element.update', pageId: page.id, elementId: element.id, changes }]
    }),
  )
  // Updates stand last because the elements they name may exist only once the actions before them
  // have run.
  return [...normalized, ...updates]
}
