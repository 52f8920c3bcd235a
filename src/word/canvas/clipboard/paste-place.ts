import { nextTick, type Ref, shallowRef, watch } from 'vue'
import type { CanvasPorts } from '../canvas-props'
import { caretRectInHost } from '../mapping/caret-geometry'

/** Where the options for the last paste stand: below its end, in pixels of the canvas's viewport. */
export function usePastePlace(
  { props, host }: CanvasPorts,
  viewport: () => HTMLElement | undefined,
  choice: Readonly<Ref<object | undefined>>,
) {
  const place = shallowRef<{ readonly left: number; readonly top: number }>()
  watch(
    choice,
    async (isOffered) => {
      place.value = undefined
      if (!isOffered) return
      await nextTick()
      // Large pastes are laid out over several frames.
      for (let frame = 0; frame < 300 && choice.value === isOffered; frame++) {
        const [pages, end] = [host(), props.selection?.focus]
        const caret = pages && end && caretRectInHost(pages, end)
        const box = viewport()?.getBoundingClientRect()
        if (caret && box) {
          place.value = { left: caret.right - box.left + 8, top: caret.bottom - box.top + 4 }
          return
        }
        await new Promise(requestAnimationFrame)
      }
    },
    { flush: 'post' },
  )
  return place
}
