import { h, onScopeDispose, type Ref, shallowRef, type VNode, watch } from 'vue'
import { yieldToPage } from '@/core/artifacts'
import type { LayoutPage } from '@/word/layout'
import { wordAttributes, wordClasses } from '@/word/render'
import { type BesidePage, pageFrameStyle, pageSlotStyle } from './page-frame'

/**
 * An empty sheet in the place of a page that is far from view, with the marks of a page. It is as little as can be: there
 * may be thousands.
 */
export function farPage(page: LayoutPage, zoom: number, beside: BesidePage): VNode {
  const { backgroundColor } = pageFrameStyle(page, 'print')
  const sheet = h('div', { class: wordClasses.page, [wordAttributes.pageIndex]: page.index }, [
    h('div', { class: wordClasses.pagePlaceholder }),
  ])
  const style = { ...pageSlotStyle(page, zoom, beside), backgroundColor }
  return h('div', { key: page.id, class: 'qrn-kit-docx-word-page-slot is-far', contenteditable: 'false', style }, [
    sheet,
  ])
}

const PAGES_AT_ONCE = 1000

/** How many pages have their places in the window. The first ones get them at once, thousands more in turn. */
export function usePlacedPages(count: () => number): Readonly<Ref<number>> {
  const placed = shallowRef(PAGES_AT_ONCE)
  let isOver = false
  let isPlacing = false
  onScopeDispose(() => (isOver = true))
  watch(
    count,
    async () => {
      if (isPlacing) return
      isPlacing = true
      while (!isOver && placed.value < count()) {
        await yieldToPage()
        placed.value += PAGES_AT_ONCE
      }
      isPlacing = false
    },
    { immediate: true },
  )
  return placed
}
