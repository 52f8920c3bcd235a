import { nextTick, onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import type { VisiblePages } from './render-window'

export interface ViewportTracking {
  readonly visible: Readonly<ShallowRef<VisiblePages>>
  /** Looks again which pages and which block are in view. */
  trackViewport(): void
}

/** So far below the upper edge a page counts as the one being read. */
const READING_LINE = 12
const BLOCK_LINE = 24

/** The first element that ends below a line; they stand below one another, or in rows. */
function firstEndingBelow(elements: HTMLCollection, line: number): number {
  let [low, high] = [0, elements.length - 1]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (elements[middle]!.getBoundingClientRect().bottom > line) high = middle
    else low = middle + 1
  }
  return low
}

export function useViewportTracking({ root, host, emit }: CanvasPorts, pageCount: () => number): ViewportTracking {
  const visible = shallowRef<VisiblePages>({ first: 0, last: 0 })
  let frame = 0
  let reported = ''
  onScopeDispose(() => cancelAnimationFrame(frame))

  function reportBlock(page: Element, line: number) {
    let nearest: Element | undefined
    let least = Infinity
    for (const block of page.querySelectorAll(`.${classes.pageContent} .${classes.block}[${marks.blockId}]`)) {
      const distance = Math.abs(block.getBoundingClientRect().top - line)
      if (distance >= least) continue
      least = distance
      nearest = block
    }
    const id = nearest?.getAttribute(marks.blockId)
    if (id) emit('viewportBlockChange', id)
  }

  function trackViewport() {
    const slots = host()?.children
    const box = root()?.getBoundingClientRect()
    if (!slots?.length || !box) return
    const first = firstEndingBelow(slots, box.top)
    let last = first
    while (last + 1 < slots.length && slots[last + 1]!.getBoundingClientRect().top < box.bottom) last++
    if (first !== visible.value.first || last !== visible.value.last) visible.value = { first, last }

    const line = box.top + READING_LINE
    const distance = (index: number) => Math.abs(slots[index]!.getBoundingClientRect().top - line)
    const current = first < last && distance(first + 1) <= distance(first) ? first + 1 : first
    const state = `${current}/${pageCount()}`
    if (state !== reported) {
      reported = state
      emit('pageChange', current + 1, pageCount())
    }
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      void nextTick(() => {
        const page = host()?.children[current]
        if (page) reportBlock(page, box.top + BLOCK_LINE)
      })
    })
  }
  return { visible, trackViewport }
}
