import { isEqual } from '@/schema'
import type { VsdxAction, VsdxPage } from '../model'

/**
 * Copies of shapes have what these were when that was done, also when others have changed them since, or deleted them.
 * `before` and `after` are the pages around that step.
 */
export function withElementsCopied(
  actions: readonly VsdxAction[],
  before: readonly VsdxPage[],
  after: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxAction[] {
  const [copy, ...contents] = actions
  if (copy?.type !== 'elements.duplicate' || !copy.identities) return actions
  const { pageId, elementIds, identities } = copy
  const places = new Map(identities.map(({ id }, index) => [id, elementIds[index]!]))
  const isOfCopies = (action: VsdxAction) => action.type === 'element.update' && places.has(action.elementId)
  const [old, made, present] = [before, after, now].map((pages) => pages.find(({ id }) => id === pageId)?.elements)
  if (!contents.every(isOfCopies) || !old || !made || !present) return actions
  const isSame = (id: string) =>
    isEqual(...([old, present].map((all) => all.find((one) => one.id === id)) as [unknown, unknown]))
  if (elementIds.every(isSame)) return actions
  return made.flatMap((element) => {
    const elementId = places.get(element.id)
    return elementId === undefined ? [] : [{ type: 'element.add', pageId, element, copyOf: { pageId, elementId } }]
  })
}
