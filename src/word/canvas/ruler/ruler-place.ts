import { onMounted, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { CanvasPorts } from '../canvas-props'

/**
 * Where the place of a page begins, in pixels from the left edge of what holds the pages. Nothing while they stand below
 * each other: all are in the middle then.
 */
export function useRulerPlace(
  { props, host }: CanvasPorts,
  pageIndex: Readonly<Ref<number>>,
  drawn: () => unknown,
): Readonly<Ref<number | undefined>> {
  const left = shallowRef<number>()
  const measure = () => {
    const pages = host()
    const isInRow = props.view === 'print' && props.pageLayout === 'multiple' && !props.singlePage && props.showRuler
    const page = isInRow ? pages?.children[pageIndex.value] : undefined
    left.value = page && page.getBoundingClientRect().left - pages!.getBoundingClientRect().left
  }
  watch([pageIndex, () => props.pageLayout, () => props.showRuler, drawn], measure, { flush: 'post' })
  // Comments push the pages aside.
  const resized = new ResizeObserver(measure)
  onMounted(() => resized.observe(host()!))
  onScopeDispose(() => resized.disconnect())
  return left
}
