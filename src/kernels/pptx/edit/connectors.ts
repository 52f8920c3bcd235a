import {
  followingConnectors,
  isConnector,
  type PptxConnectorEnd,
  type PptxElement,
  withEnds,
  withMovedEnds,
} from '@/presentation/model'
import type { DeckEdit } from './deck-edit'

/** A connector that was moved itself lets go of its elements, but for those that are changed with it. */
function moved(before: PptxElement, after: PptxElement, changed: ReadonlySet<string>): PptxElement {
  if (!isConnector(after) || after.type !== 'shape') return after
  const next = withMovedEnds(after)
  if (before.type !== 'shape' || !before.connector || !next.connector) return next
  const held = (old: PptxConnectorEnd, now: PptxConnectorEnd) =>
    now.elementId === undefined && old.elementId !== undefined && changed.has(old.elementId) ? old : now
  const { start, end } = next.connector
  const [from, to] = [held(before.connector.start, start), held(before.connector.end, end)]
  return from === start && to === end ? next : withEnds(next, from, to)
}

/** Changes elements and takes along the connectors that are glued to them. */
export function updateWithConnectors(
  edit: DeckEdit,
  slideId: string,
  changes: ReadonlyMap<PptxElement, PptxElement>,
): void {
  const changed = new Set([...changes.keys()].map(({ id }) => id))
  for (const [before, after] of changes) edit.updateElement(slideId, before, moved(before, after, changed))
  for (const [before, after] of followingConnectors(edit.slide(slideId).elements, [...changes])) {
    edit.updateElement(slideId, before, after)
  }
}
