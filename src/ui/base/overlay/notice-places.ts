import { computed, type ComputedRef, onScopeDispose, type Ref, shallowReactive, watch } from 'vue'

/** How far above the window's lower edge the lowest notice stands, and how far apart two are. Pixels. */
const LOWEST = 48
const GAP = 8

/** The heights of the notices that are shown, in the order in which they came. */
const heights = shallowReactive(new Map<symbol, number>())
/** Of the room above the lower edge, so much belongs to the lowest notice. What lies higher doesn't lie below it. */
const LOWEST_ROOM = 120
/** How far up the elements reach that no notice may cover; 0 for one that isn't there. */
const grounds = shallowReactive(new Map<symbol, number>())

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
    let place = Math.max(LOWEST, ...[...grounds.values()].map((top) => top && top + GAP))
    for (const [other, height] of heights) {
      if (other === id) break
      place += height + GAP
    }
    return place
  })
}

/** How far up an element reaches that lies at the window's lower edge; 0 for one that lies elsewhere, or isn't shown. */
function reachOf(element: HTMLElement): number {
  const { clientHeight } = document.documentElement
  const { top, bottom, height } = element.getBoundingClientRect()
  return height > 0 && clientHeight - bottom < LOWEST_ROOM ? clientHeight - top : 0
}

/**
 * Notices stand above this element as long as it lies at the lower edge. `moves` names what else puts it elsewhere. Gives how
 * far up the other such elements reach, for one that stands above them itself.
 */
export function holdNoticesAbove(element: Shown, moves: () => unknown = () => undefined): ComputedRef<number> {
  const id = Symbol('ground')
  const tell = (now: HTMLElement | undefined) => void (now ? grounds.set(id, reachOf(now)) : grounds.delete(id))
  const others = computed(() => Math.max(0, ...[...grounds].map(([other, top]) => (other === id ? 0 : top))))
  watchHeight(element, tell)
  watch([moves, others], () => tell(element.value ?? undefined), { flush: 'post' })
  return others
}
