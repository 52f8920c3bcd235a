import { computed, type ComputedRef, onScopeDispose, type Ref, shallowReactive, shallowRef, watch } from 'vue'

/** How far above the window's lower edge the lowest notice stands, and how far apart two are. Pixels. */
const LOWEST = 48
const GAP = 8

/** The heights of the notices that are shown, in the order in which they came. */
const heights = shallowReactive(new Map<symbol, number>())
/** How far up the line reaches in which the workspace says something, below all notices; 0 without one. */
const ground = shallowRef(0)

type Shown = Readonly<Ref<HTMLElement | null | undefined>>

/** Tells the height of an element while it is on the page, then nothing. */
function watchHeight(element: Shown, tell: (element: HTMLElement | undefined) => void): void {
  const observer = new ResizeObserver(() => element.value && tell(element.value))
  watch(
    element,
    (now) => {
      observer.disconnect()
      if (now) observer.observe(now)
      tell(now ?? undefined)
    },
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(() => {
    observer.disconnect()
    tell(undefined)
  })
}

/** How far above the window's lower edge a notice stands, so that it covers none that was there before. */
export function useNoticePlace(element: Shown): ComputedRef<number> {
  const id = Symbol('notice')
  watchHeight(element, (now) => void (now ? heights.set(id, now.offsetHeight) : heights.delete(id)))
  return computed(() => {
    let place = Math.max(LOWEST, ground.value && ground.value + GAP)
    for (const [other, height] of heights) {
      if (other === id) break
      place += height + GAP
    }
    return place
  })
}

/** Notices stand above this element. There is one. */
export function holdNoticesAbove(element: Shown): void {
  watchHeight(
    element,
    (now) => (ground.value = now ? document.documentElement.clientHeight - now.getBoundingClientRect().top : 0),
  )
}
