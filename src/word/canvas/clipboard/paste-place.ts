import { nextTick, type Ref, shallowRef, watch } from 'vue'
import type { WordPosition } from '@/word/model'
import { wordClasses } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { caretRectInHost, paragraphSelector } from '../mapping/caret-geometry'

/** As wide as the button, with the room around it. */
const BUTTON = 46

/** The place of a button in the margin of a page beside a line, where it covers no words; nothing without room there. */
function besideLine(host: HTMLElement, caret: DOMRect): { readonly x: number; readonly y: number } | undefined {
  const holdsCaret = (element: Element) => {
    const { top, bottom, left, right } = element.getBoundingClientRect()
    return top <= caret.top && caret.bottom <= bottom && left <= caret.left && caret.left <= right
  }
  const page = [...host.querySelectorAll(`.${wordClasses.page}`)].find(holdsCaret)
  const lines = page && [...page.querySelectorAll(paragraphSelector)].map((element) => element.getBoundingClientRect())
  const { left = 0 } = page?.getBoundingClientRect() ?? {}
  const isFree = lines?.every(
    (line) => line.bottom < caret.top || line.top > caret.bottom || line.left >= left + BUTTON,
  )
  return isFree ? { x: left + 4, y: (caret.top + caret.bottom) / 2 - 14 } : undefined
}

/** Where the options for the last paste stand, in pixels of the canvas's viewport: beside its end, or else below it. */
export function usePastePlace(
  { props, host }: CanvasPorts,
  viewport: () => HTMLElement | undefined,
  choice: Readonly<Ref<object | undefined>>,
  drawn: () => unknown,
) {
  const place = shallowRef<{ readonly left: number; readonly top: number }>()
  let end: WordPosition | undefined
  let latest = 0
  watch(
    [choice, drawn, () => props.mode],
    async ([isOffered, , mode], [before]) => {
      const current = ++latest
      if (isOffered !== before) end = undefined
      if (isOffered !== before || mode === 'readonly') place.value = undefined
      if (!isOffered || mode === 'readonly') return
      await nextTick()
      end ??= props.selection?.focus
      // Large pastes are laid out over several frames.
      for (let frame = 0; frame < 300 && choice.value === isOffered && current === latest; frame++) {
        const pages = host()
        const caret = pages && end && caretRectInHost(pages, end)
        const box = viewport()?.getBoundingClientRect()
        if (caret && box) {
          const { x, y } = besideLine(pages, caret) ?? { x: caret.right + 8, y: caret.bottom + 4 }
          place.value = { left: x - box.left, top: y - box.top }
          return
        }
        await new Promise(requestAnimationFrame)
      }
    },
    { flush: 'post' },
  )
  return place
}
