/** Where an element is to be scrolled to; a direction that is left out stays. */
export interface ScrollPosition {
  readonly top?: number
  readonly left?: number
}

export interface PaneScrollSyncOptions {
  /** The place in the other pane that goes with the place in the scrolled one. */
  readonly project: (scrolled: HTMLElement, other: HTMLElement) => ScrollPosition | undefined
  readonly enabled?: () => boolean
  /** So many frames long, the scroll events of a pane that was moved are its own echo. */
  readonly guardFrames?: number
}

export interface PaneScrollSync {
  /** Couples two elements in place of those before. */
  attach(one: HTMLElement, other: HTMLElement): void
  detach(): void
}

/** Scrolls one pane when the other is scrolled, without the two chasing each other. */
export function createPaneScrollSync({
  project,
  enabled = () => true,
  guardFrames = 3,
}: PaneScrollSyncOptions): PaneScrollSync {
  let pair: readonly [HTMLElement, HTMLElement] | undefined
  let pending: HTMLElement | undefined
  let frame = 0
  const guards = new Map<HTMLElement, number>()
  const guardRequests = new Set<number>()

  function guard(element: HTMLElement) {
    const token = (guards.get(element) ?? 0) + 1
    guards.set(element, token)
    let left = Math.max(1, guardFrames)
    const count = () => {
      const request = requestAnimationFrame(() => {
        guardRequests.delete(request)
        if (guards.get(element) !== token) return
        if (--left > 0) count()
        else guards.delete(element)
      })
      guardRequests.add(request)
    }
    count()
  }

  function follow() {
    frame = 0
    const scrolled = pending
    pending = undefined
    if (!scrolled || !pair || !enabled()) return
    const other = pair[0] === scrolled ? pair[1] : pair[0]
    const { top, left } = project(scrolled, other) ?? {}
    const within = (value: number, most: number) => Math.min(Math.max(0, most), Math.max(0, Math.round(value)))
    const nextTop = top === undefined ? other.scrollTop : within(top, other.scrollHeight - other.clientHeight)
    const nextLeft = left === undefined ? other.scrollLeft : within(left, other.scrollWidth - other.clientWidth)
    if (Math.abs(nextTop - other.scrollTop) <= 0.5 && Math.abs(nextLeft - other.scrollLeft) <= 0.5) return
    guard(other)
    other.scrollTo({ top: nextTop, left: nextLeft, behavior: 'instant' })
  }

  function onScroll({ currentTarget }: Event) {
    const element = currentTarget as HTMLElement
    if (guards.has(element) || !enabled()) return
    pending = element
    frame ||= requestAnimationFrame(follow)
  }

  function detach() {
    for (const element of pair ?? []) element.removeEventListener('scroll', onScroll)
    cancelAnimationFrame(frame)
    for (const request of guardRequests) cancelAnimationFrame(request)
    guardRequests.clear()
    guards.clear()
    frame = 0
    pair = pending = undefined
  }

  return {
    attach(one, other) {
      detach()
      pair = [one, other]
      for (const element of pair) element.addEventListener('scroll', onScroll, { passive: true })
    },
    detach,
  }
}
