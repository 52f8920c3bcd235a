/*
 * Turns the list of selected ids into elements and edits them on the page in view. Each edit goes
 * through commitPage, which makes one step of it and returns false when the notebook is readonly
 * or the work fails. Edits that make new elements hand their ids out of the commit's callback, to
 * be selected afterwards.
 */
import { computed } from 'vue'
import {
  type Box,
  clamp,
  type ConnectorSide,
  elementsBounds,
  type NotebookElement,
  type Point,
  scaleElementsToBox,
  type StrokeElement,
  translateElement,
  visibleElements,
} from '../model'
import { arrangeElements, type ArrangeMode, changeElements, connectShapes, duplicateElements } from './page-commands'
import type { OpenNotebook } from './use-notebook'

/** What can be done to the selected elements. */
export function useSelection({ page, selected, commitPage }: OpenNotebook) {
  // Follows the page's order, not the order of selecting; ids that are hidden or gone drop out.
  const selection = computed((): readonly NotebookElement[] => {
    const ids = new Set(selected.value)
    return page.value ? visibleElements(page.value).filter(({ id }) => ids.has(id)) : []
  })
  // An edit that returns undefined takes the element off the page.
  const change = (edit: (element: NotebookElement) => NotebookElement | undefined) =>
    commitPage((draft) => changeElements(draft, selected.value, edit))

  return {
    selection,
    selectAll() {
      selected.value = page.value ? visibleElements(page.value).map(({ id }) => id) : []
    },
    move(dx: number, dy: number) {
      // A drag that ends where it began, such as 0 and 0, commits nothing.
      if (dx || dy) change((element) => translateElement(element, dx, dy))
    },
    resize(box: Box) {
      const from = elementsBounds(selection.value)
      if (!from) return
      // Scaled together from their common bounds, then looked up by id while the draft is changed.
      const scaled = new Map(scaleElementsToBox(selection.value, from, box).map((element) => [element.id, element]))
      change(({ id }) => scaled.get(id))
    },
    /** What isn't given stays as it is. Pictures have no colour; only ink has an opacity of its own. */
    setInk({ color, opacity }: { readonly color?: string; readonly opacity?: number | undefined }) {
      if (!selected.value.length) return
      change((element) => {
        if (element.kind === 'image') return element
        // Compared with undefined, so that an opacity of 0 counts as given; 1.4 is stored as 1.
        const isInk = element.kind === 'stroke' && opacity !== undefined
        return { ...element, ...(color && { color }), ...(isInk && { opacity: clamp(opacity, 0, 1) }) }
      })
    },
    arrange: (mode: ArrangeMode, rotation: number) =>
      commitPage((draft) => arrangeElements(draft, selected.value, mode, rotation)),
    remove() {
      // Held before the selection is cleared, as the edit still needs the ids.
      const ids = selected.value
      selected.value = []
      commitPage((draft) => changeElements(draft, ids, () => undefined))
    },
    duplicate() {
      let copies: readonly string[] = []
      const isDone = commitPage((draft) => (copies = duplicateElements(draft, selected.value)))
      // After a refused commit the originals stay selected.
      if (isDone) selected.value = copies
    },
    connect(sourceId: string, side: ConnectorSide, end: Point, targetId?: string) {
      let target: string | undefined
      commitPage((draft) => (target = connectShapes(draft, { sourceId, side, end, targetId })))
      if (target) selected.value = [target]
    },
    erase: (ids: readonly string[]) => commitPage((draft) => changeElements(draft, ids, () => undefined)),
    erasePaths(strokes: readonly StrokeElement[], removed: readonly string[]) {
      // Strokes replace those with the same id. Ids in removed have no entry here, so the lookup
      // gives undefined and they go, all in one step.
      const updates = new Map(strokes.map((stroke) => [stroke.id, stroke]))
      commitPage((draft) => changeElements(draft, [...updates.keys(), ...removed], ({ id }) => updates.get(id)))
    },
  }
}
