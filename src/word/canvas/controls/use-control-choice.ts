/*
 * Derives the list or date control at the caret from document, selection and mode, and its present
 * text from that control. A watcher then measures the rendered element whenever the control or the
 * result of `drawn` changes, so the place follows the control after a tick.
 */
import { computed, nextTick, shallowRef, watch } from 'vue'
import {
  type ContentControl,
  controlAt,
  fieldAround,
  formListAt,
  hasLockedContents,
  isFormOnly,
  selectionText,
} from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { isCollapsed, isSamePosition } from '../selection/document-ranges'

/** The list or date that the caret stands in, and where its button belongs, in pixels of the canvas's viewport. */
export function useControlChoice(
  { props, host }: CanvasPorts,
  viewport: () => HTMLElement | undefined,
  drawn: () => unknown,
) {
  const control = computed((): ContentControl | undefined => {
    const { document, selection, mode } = props
    if (mode === 'readonly' || !document || !selection) return undefined
    const list = isFormOnly(document) ? formListAt(document, selection) : undefined
    if (list) {
      const choices = list.formField!.choices!.map((text) => ({ text, value: text }))
      return { id: list.id, type: 'dropDownList', choices }
    }
    // Spares the search at each move of the caret when no control in the document has choices or a
    // date.
    if (!document.contentControls.some(({ choices, date }) => choices || date)) return undefined
    const found = controlAt(document, selection)
    return found && (found.choices || found.date) && !hasLockedContents(found) ? found : undefined
  })
  /** What it says now. */
  const chosen = computed(() => {
    const { document, selection } = props
    // A control exists only where document and selection do, which makes the assertions hold.
    const field = control.value && fieldAround(document!, selection!)
    return field && selectionText(document!, field)
  })
  /** Right before and behind a list one writes, unless only what is filled in may be changed. */
  const takesLetters = computed(() => {
    const { document, selection } = props
    if (!document || !selection || !isCollapsed(selection) || isFormOnly(document)) return true
    const field = fieldAround(document, selection)
    // Strictly inside the field the answer is false; at either edge it is true.
    return !field || ![field.anchor, field.focus].some((edge) => isSamePosition(edge, selection.focus))
  })
  const place = shallowRef<{ readonly left: number; readonly top: number; readonly height: number }>()
  watch(
    [control, drawn],
    async ([open], [before]) => {
      // Its list may be open while pages are drawn anew.
      if (open?.id !== before?.id) place.value = undefined
      if (!open) return
      await nextTick()
      const id = CSS.escape(open.id)
      const element = host()?.querySelector(`[${marks.contentControlId}="${id}"], [${marks.nodeId}="${id}"]`)
      const box = viewport()?.getBoundingClientRect()
      // A control that wraps has several boxes; the last one is where its text ends.
      const end = element && Array.from(element.getClientRects()).at(-1)
      // The control may have changed during the wait. That change has a run of its own, and a late
      // result here would overwrite its place.
      if (control.value !== open) return
      place.value =
        end && box ? { left: end.right - box.left + 1, top: end.top - box.top, height: end.height } : undefined
    },
    { flush: 'post' },
  )
  return { control, chosen, place, takesLetters }
}
