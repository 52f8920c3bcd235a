import { onScopeDispose } from 'vue'
import { gluedShape, type VsdxAction, type VsdxElement, type VsdxPage } from '../../model'
import { createVsdx, openVsdxEditing, type VsdxKernelEditorSession } from '../../session'

/** What elements would become by actions: those that differ, by their ids. */
export type Plan = (actions: readonly VsdxAction[]) => ReadonlyMap<string, VsdxElement>

/**
 * Tries out changes while a gesture goes on. It works on a drawing of its own that holds only what the gesture can
 * reach, so that large pages cost no more than small ones.
 */
export interface Sketch {
  /** For actions that change nothing but these elements of the page. */
  begin(page: VsdxPage, elementIds: Iterable<string>): Plan
}

export function useSketch(drawing: () => VsdxKernelEditorSession | undefined): Sketch {
  let session: VsdxKernelEditorSession | undefined
  let isGone = false
  const open = async () => {
    const opened = await openVsdxEditing(await createVsdx())
    if (isGone) opened.session.dispose()
    else session = opened.session
  }
  // Until it is there, and if it never comes, the drawing itself is asked.
  const opening = open().catch(() => undefined)
  onScopeDispose(() => {
    isGone = true
    void opening.then(() => session?.dispose())
  })

  return {
    begin(page, elementIds) {
      const live = session
      if (live) live.replacePages([{ ...page, elements: withinReach(page, new Set(elementIds)) }])
      const asked = live ?? drawing()
      const places = new Map(page.elements.map(({ id, zIndex }) => [id, zIndex]))
      const before = new Set(asked?.getPage(page.id)?.elements)
      return (actions) => {
        const after = asked?.probe(actions).pages.find(({ id }) => id === page.id)
        const changed = after?.elements.filter((element) => !before.has(element)) ?? []
        return new Map(
          changed.map((element) => [
            element.id,
            { ...element, zIndex: places.get(element.id) ?? page.elements.length },
          ]),
        )
      }
    },
  }
}

/**
 * The elements, the connectors that hang on them, and the shapes at the other ends of those with their connectors, which
 * may have to give way.
 */
function withinReach({ elements }: VsdxPage, ids: ReadonlySet<string>): VsdxElement[] {
  const found = new Set(elements.filter(({ id }) => ids.has(id)))
  let numbers = new Set(Array.from(found, ({ sourceShapeId }) => [sourceShapeId, -sourceShapeId]).flat())
  for (let step = 0; step < 2; step++) {
    const ends = new Set<number>()
    for (const element of elements) {
      if (element.kind !== 'connector') continue
      const { fromShapeId = NaN, toShapeId = NaN } = element
      if (!ids.has(element.id) && !numbers.has(fromShapeId) && !numbers.has(toShapeId)) continue
      found.add(element)
      ends.add(fromShapeId).add(toShapeId)
    }
    ends.delete(NaN)
    for (const end of ends) {
      const shape = gluedShape(elements, end)
      if (shape) found.add(shape)
    }
    numbers = new Set(Array.from(ends, (end) => [end, -end]).flat())
  }
  return elements.filter((element) => found.has(element))
}
