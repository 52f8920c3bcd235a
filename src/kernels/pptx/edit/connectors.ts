import { followingConnectors, isConnector, type PptxElement, withMovedEnds } from '@/presentation/model'
import type { DeckEdit } from './deck-edit'

/** Changes elements and takes along the connectors that are glued to them. */
export function updateWithConnectors(
  edit: DeckEdit,
  slideId: string,
  changes: ReadonlyMap<PptxElement, PptxElement>,
): void {
  for (const [before, after] of changes) {
    edit.updateElement(slideId, before, isConnector(after) && after.type === 'shape' ? withMovedEnds(after) : after)
  }
  for (const [before, after] of followingConnectors(edit.slide(slideId).elements, [...changes])) {
    edit.updateElement(slideId, before, after)
  }
}
