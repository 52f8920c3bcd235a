import { computed, nextTick, onBeforeUnmount, onMounted, shallowRef, watch } from 'vue'
import type { Ref } from 'vue'

/** Up to here every row is drawn. */
const maxWhole = 300
/** Rows drawn beyond each edge of the screen. */
const margin = 30

/** Of a long list with rows of equal height only those near the screen are drawn. */
export function useRowWindow<Row>(list: Readonly<Ref<HTMLElement | null>>, rows: () => readonly Row[]) {
  const first = shallowRef(0)
  const rowHeight = shallowRef(28)
  const isWhole = computed(() => rows().length <= maxWhole)
  const count = () => Math.ceil(window.innerHeight / rowHeight.value) + 2 * margin

  function follow() {
    if (isWhole.value || !list.value) return
    rowHeight.value = list.value.firstElementChild?.getBoundingClientRect().height || rowHeight.value
    const passed = Math.floor(-list.value.getBoundingClientRect().top / rowHeight.value)
    first.value = Math.max(0, Math.min(passed - margin, rows().length - count()))
  }
  onMounted(() => {
    window.addEventListener('scroll', follow, { capture: true, passive: true })
    window.addEventListener('resize', follow)
  })
  onBeforeUnmount(() => {
    window.removeEventListener('scroll', follow, { capture: true })
    window.removeEventListener('resize', follow)
  })
  watch(() => rows().length, follow, { flush: 'post', immediate: true })

  return {
    rows: computed(() => (isWhole.value ? rows() : rows().slice(first.value, first.value + count()))),
    /** Keeps the place of the rows that aren't drawn. */
    margins: computed(() => {
      if (isWhole.value) return undefined
      const after = Math.max(0, rows().length - first.value - count())
      return { paddingBlock: `${first.value * rowHeight.value}px ${after * rowHeight.value}px` }
    }),
    /** Brings a row near the screen, so that it is drawn. */
    async approach(index: number) {
      if (isWhole.value || !list.value || index < 0) return
      const { top } = list.value.getBoundingClientRect()
      const scroller = scrollerOf(list.value)
      const { top: edge, height } = scroller.getBoundingClientRect()
      const place = top + index * rowHeight.value - edge
      if (place < 0 || place > height - rowHeight.value) scroller.scrollTop += place - height / 2
      follow()
      await nextTick()
    },
  }
}

function scrollerOf(element: Element): Element {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return document.documentElement
}
