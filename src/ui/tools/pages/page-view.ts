import { computed, nextTick, onBeforeUnmount, ref, watch, type Ref, type ShallowRef } from 'vue'
import { PointedPlace } from '@/ui/base'

/** In units of the document, such as points. */
export interface PageSize {
  readonly width: number
  readonly height: number
}

/** Pages below one another, or as many side by side as fit. */
export type PageLayout = 'single' | 'multiple'

export interface PageViewOptions {
  /** CSS pixels of a unit at 100 %. */
  readonly pixelsPerUnit?: number
  readonly minZoom?: number
  readonly maxZoom?: number
  /** The selector of the pages' frames. */
  readonly frames?: string
  /** How much of the view's width isn't for pages, in pixels. */
  readonly reserved?: (viewport: HTMLElement) => number
}

/** How far down the view they are. The list of found places covers a corner of the upper part. */
const partsOfView = { top: 0, upper: 1 / 3, middle: 1 / 2 }

/** Where a key leads from page to page. */
export const pageSteps: Readonly<Record<string, 1 | -1 | undefined>> = {
  PageDown: 1,
  ArrowRight: 1,
  PageUp: -1,
  ArrowLeft: -1,
}

/** How long a page that someone went to stays the active one, whatever else is in view. */
const chosenPageTime = 700

/**
 * Scrolling, zooming and going through the pages of a document. In the viewport each page is a frame with its number,
 * from 1, as `data-page-number`.
 */
export function usePageView(
  viewport: Readonly<ShallowRef<HTMLElement | null>>,
  sizes: Readonly<Ref<readonly PageSize[]>>,
  {
    pixelsPerUnit = 1,
    minZoom = 0.1,
    maxZoom = 5,
    frames: selector = '[data-page-number]',
    reserved = () => 0,
  }: PageViewOptions = {},
) {
  const clampZoom = (value: number) => Math.min(maxZoom, Math.max(minZoom, Math.round(value * 100) / 100))
  const zoom = ref(1)
  const activePage = ref(1)
  /** What of the active page is in view, from top to bottom, by shares of its height. */
  const seen = ref<readonly [top: number, bottom: number]>([0, 1])
  const layout = ref<PageLayout>('single')
  const scale = computed(() => zoom.value * pixelsPerUnit)
  let chosen: { readonly page: number; readonly until: number; top?: number } | undefined
  /** What the pages were made to fit; nothing once somebody chose a zoom. */
  let fitted: 'width' | 'page' | undefined
  /** The zoom that a page had before it was turned and no longer fitted in. */
  let zoomBeforeTurn: number | undefined
  let frame = 0

  const frameOf = (page: number) =>
    viewport.value?.querySelector<HTMLElement>(`${selector}[data-page-number="${page}"]`)

  // Pages are centred: a wider one elsewhere would push the one in view aside.
  watch(sizes, async () => {
    const middle = () => {
      const box = frameOf(activePage.value)?.getBoundingClientRect()
      return box && box.left + box.width / 2
    }
    const before = middle()
    await nextTick()
    const after = middle()
    if (before !== undefined && after !== undefined && viewport.value) viewport.value.scrollLeft += after - before
  })

  function scrolled() {
    if (!frame) frame = requestAnimationFrame(look)
  }
  onBeforeUnmount(() => cancelAnimationFrame(frame))

  function look() {
    frame = 0
    findActivePage()
    const { y = 0, height = 1 } = partInView() ?? {}
    seen.value = [y, y + height]
  }
  function findActivePage() {
    const view = viewport.value?.getBoundingClientRect()
    if (!view) return
    if (chosen && performance.now() < chosen.until) {
      const { scrollTop } = viewport.value!
      chosen.top ??= scrollTop
      // Whoever scrolls on from where they were led is elsewhere.
      if (Math.abs(scrollTop - chosen.top) < view.height / 2) return
    }
    chosen = undefined
    let largest = 0
    for (const element of framesInView(view)) {
      const { left, right, top, bottom } = element.getBoundingClientRect()
      const width = Math.min(right, view.right) - Math.max(left, view.left)
      const height = Math.min(bottom, view.bottom) - Math.max(top, view.top)
      const area = width > 0 && height > 0 ? width * height : 0
      if (area <= largest + 1) continue
      largest = area
      activePage.value = Number(element.dataset.pageNumber)
    }
  }

  /** Pages lie in order from top to bottom, so that the first in view is found by halving. */
  function* framesInView(view: DOMRect): Generator<HTMLElement> {
    const frames = viewport.value!.querySelectorAll<HTMLElement>(selector)
    let [low, high] = [0, frames.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (frames[middle]!.getBoundingClientRect().bottom <= view.top) low = middle + 1
      else high = middle
    }
    for (let index = low; index < frames.length && frames[index]!.getBoundingClientRect().top < view.bottom; index++) {
      yield frames[index]!
    }
  }

  /** What of the active page is in view, by shares of its size. */
  function partInView() {
    const view = viewport.value?.getBoundingClientRect()
    const page = frameOf(activePage.value)?.getBoundingClientRect()
    if (!view || !page) return undefined
    const x = Math.max(0, view.left - page.left) / page.width
    const y = Math.max(0, view.top - page.top) / page.height
    const right = Math.min(page.width, view.right - page.left) / page.width
    const bottom = Math.min(page.height, view.bottom - page.top) / page.height
    return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) }
  }

  /** Whether a place is in view, and below it some room for what is said of it beside the page. */
  function isSeen(page: number, { y, height }: { readonly y: number; readonly height: number } = { y: 0, height: 0 }) {
    const view = viewport.value?.getBoundingClientRect()
    const box = frameOf(page)?.getBoundingClientRect()
    if (!view || !box) return false
    const top = box.top + y * box.height
    return top > view.top && top + Math.max(height * box.height, view.height / 3) < view.bottom
  }

  /** Gives whether a place lies above what is seen now; its offset is a share of its page's height. */
  function passed() {
    const [active, top] = [activePage.value, partInView()?.y ?? 0]
    return (page: number, offset = 0) => page < active || (page === active && offset < top)
  }

  /** The offset is a share of the page's height. What stands there comes into that part of the view. */
  function goToPage(page: number, offset = 0, part: keyof typeof partsOfView = 'upper') {
    const target = Math.min(sizes.value.length, Math.max(1, page))
    const element = frameOf(target)
    if (!viewport.value || !element) return
    activePage.value = target
    chosen = { page: target, until: performance.now() + chosenPageTime }
    const { clientWidth, clientHeight, scrollLeft } = viewport.value
    // A page that is seen whole stays so.
    const isWhole = part === 'top' && element.offsetHeight <= clientHeight
    const top = element.offsetTop + (isWhole ? 0 : offset * element.offsetHeight)
    const { offsetLeft, offsetWidth } = element
    // What is read beside the pages stays in view, too.
    const isAside =
      !reserved(viewport.value) && (offsetLeft < scrollLeft || offsetLeft + offsetWidth > scrollLeft + clientWidth)
    viewport.value.scrollTo({
      top: Math.max(0, top - Math.max(12, offset && clientHeight * partsOfView[part])),
      ...(isAside && offsetWidth <= clientWidth && { left: offsetLeft - (clientWidth - offsetWidth) / 2 }),
    })
  }

  /** To the next page or the one before, past those in the same row, which are seen together. */
  function step(by: 1 | -1) {
    const rowOf = (page: number) => frameOf(page)?.offsetTop
    const row = rowOf(activePage.value)
    let page = activePage.value + by
    while (row !== undefined && rowOf(page) === row) page += by
    while (by < 0 && page > 1 && rowOf(page - 1) === rowOf(page)) page--
    goToPage(page)
  }

  /** The point of the view stays where it is. */
  function setZoom(next: number, point?: { readonly x: number; readonly y: number }) {
    fitted = undefined
    zoomBeforeTurn = undefined
    return zoomAt(next, point)
  }
  const pointed = new PointedPlace()
  async function zoomAt(next: number, point?: { readonly x: number; readonly y: number }) {
    const element = viewport.value
    const after = clampZoom(next)
    if (!element || after === zoom.value) return
    const view = element.getBoundingClientRect()
    const pointer = point ?? { x: view.left + view.width / 2, y: view.top + view.height / 2 }
    const { x, y } = pointed.find(pointer, element)
    // The gaps between pages don't grow with them: what counts is the place on the page.
    const inView = [...framesInView(view)]
    const page = inView.findLast((one) => one.getBoundingClientRect().top <= y) ?? inView[0]
    const before = page?.getBoundingClientRect()
    zoom.value = after
    await nextTick()
    if (!page || !before) return
    const now = page.getBoundingClientRect()
    pointed.bringTo(pointer, element, {
      x: now.left + ((x - before.left) / before.width) * now.width,
      y: now.top + ((y - before.top) / before.height) * now.height,
    })
  }

  function zoomToFit(kind: 'width' | 'page') {
    const element = viewport.value
    const size = sizes.value[activePage.value - 1]
    if (!element || !size) return undefined
    const across = Math.max(120, element.clientWidth - reserved(element) - 40) / (size.width * pixelsPerUnit)
    const down = (element.clientHeight - 24) / (size.height * pixelsPerUnit)
    return clampZoom(kind === 'width' ? across : Math.min(across, down))
  }
  /** A turned page that was fitted is so again. One that is too wide now is fitted, too, until it is turned back. */
  function fitTurned(above = 0) {
    const size = sizes.value[activePage.value - 1]
    if (!size || !viewport.value) return
    const isCutOff = (at: number) => size.width * at * pixelsPerUnit > viewport.value!.clientWidth
    const before = zoomBeforeTurn
    if (fitted && before !== undefined && !isCutOff(before)) void setZoom(before)
    else if (fitted || isCutOff(zoom.value)) {
      const own = fitted ? before : zoom.value
      fit(fitted ?? 'width', above)
      zoomBeforeTurn = own
    }
  }
  /** Who reads further down a page stays there: `above` is the share of it that is out of view. */
  function fit(kind: 'width' | 'page', above = kind === 'width' ? (partInView()?.y ?? 0) : 0) {
    const next = zoomToFit(kind)
    if (next === undefined) return
    fitted = kind
    zoomBeforeTurn = undefined
    const page = activePage.value
    zoom.value = next
    void nextTick(() => {
      goToPage(page)
      const element = frameOf(page)
      if (above && element) viewport.value!.scrollTop = element.offsetTop + above * element.offsetHeight
    })
  }

  /** A fitted page stands in the middle, also where others are wider. */
  function centre() {
    const [element, page] = [viewport.value, frameOf(activePage.value)]
    if (!element || !page) return
    const spare = element.clientWidth - reserved(element) - page.offsetWidth
    if (spare >= 0) element.scrollLeft = page.offsetLeft - spare / 2
  }

  /** The zoom before and after something beside the pages took some of their room. */
  let crowded: { readonly before: number; readonly after: number } | undefined
  const besideTop = () => {
    const { left, top } = viewport.value!.getBoundingClientRect()
    return { x: left, y: top }
  }
  /** Pages that were in view from side to side stay so beside what takes some of their room now. */
  function makeRoom() {
    const size = sizes.value[activePage.value - 1]
    const after = zoomToFit('width')
    if (!size || after === undefined || after >= zoom.value) return
    if (size.width * scale.value > viewport.value!.clientWidth) return
    crowded = { before: zoom.value, after }
    void zoomAt(after, besideTop())
  }
  /** They have the room again, unless somebody chose another zoom meanwhile. */
  function takeRoom() {
    if (crowded && crowded.after === zoom.value)
      void zoomAt((fitted && zoomToFit(fitted)) ?? crowded.before, besideTop()).then(centre)
    crowded = undefined
  }

  // Fitted pages stay so when a phone is turned or a window gets another width.
  watch(viewport, (element, _, onCleanup) => {
    if (!element) return
    let width = element.offsetWidth
    const isUpright = () => innerHeight > innerWidth
    let wasUpright = isUpright()
    const observer = new ResizeObserver(() => {
      // A hidden document has none. The scroll bar, which comes and goes with the zoom, doesn't count.
      if (!element.offsetWidth || element.offsetWidth === width) return
      width = element.offsetWidth
      const isTurned = wasUpright !== isUpright()
      wasUpright = isUpright()
      // Pages that a tablet showed whole stay so, and get their size back with it.
      if (isTurned && (!fitted || zoomBeforeTurn !== undefined)) return fitTurned(partInView()?.y)
      const { left, top } = element.getBoundingClientRect()
      const next = fitted && zoomToFit(fitted)
      if (!next) return
      // What takes some of their room may go right after it.
      if (reserved(element)) crowded = { before: zoom.value, after: next }
      void zoomAt(next, { x: left + width / 2, y: top }).then(centre)
    })
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  function wheel(event: WheelEvent) {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    event.stopPropagation()
    const step = Math.min(60, Math.max(-60, event.deltaY))
    void setZoom(zoom.value * Math.exp(-0.005 * step), { x: event.clientX, y: event.clientY })
  }

  const touches = new Map<number, { readonly x: number; readonly y: number }>()
  let pinch: { readonly distance: number; readonly zoom: number; middle?: { x: number; y: number } } | undefined
  const spread = () => {
    const [a, b] = [...touches.values()] as [{ x: number; y: number }, { x: number; y: number }]
    return { distance: Math.hypot(a.x - b.x, a.y - b.y), middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 } }
  }
  /** One finger scrolls by itself; two zoom, and scroll where the browser leaves all touches to a tool. */
  const touch = {
    down({ pointerType, pointerId, clientX: x, clientY: y, target }: PointerEvent) {
      if (pointerType !== 'touch') return
      touches.set(pointerId, { x, y })
      if (touches.size !== 2) return
      const { distance, middle } = spread()
      const isTools = getComputedStyle(target as Element).touchAction === 'none'
      pinch = { distance: Math.max(1, distance), zoom: zoom.value, ...(isTools && { middle }) }
    },
    move({ pointerId, clientX: x, clientY: y }: PointerEvent) {
      if (!touches.has(pointerId)) return
      touches.set(pointerId, { x, y })
      if (!pinch || touches.size < 2) return
      const { distance, middle } = spread()
      if (pinch.middle) {
        viewport.value!.scrollBy(pinch.middle.x - middle.x, pinch.middle.y - middle.y)
        pinch.middle = middle
      }
      void setZoom((pinch.zoom * distance) / pinch.distance, middle)
    },
    up({ pointerId }: PointerEvent) {
      touches.delete(pointerId)
      if (touches.size < 2) pinch = undefined
    },
  }

  /** How one column was shown, for when it comes back. */
  let column = { zoom: zoom.value, fitted }
  watch(layout, async (chosenLayout) => {
    const page = activePage.value
    const size = sizes.value[page - 1]
    if (chosenLayout === 'multiple') {
      column = { zoom: zoom.value, fitted }
      fitted = undefined
      if (size && viewport.value) {
        const ofTwo = (viewport.value.clientWidth - reserved(viewport.value) - 80) / (2 * size.width * pixelsPerUnit)
        zoom.value = clampZoom(Math.min(zoom.value, ofTwo))
      }
    } else {
      fitted = column.fitted
      zoom.value = (fitted && zoomToFit(fitted)) ?? column.zoom
    }
    await nextTick()
    goToPage(page)
  })

  return {
    zoom,
    scale,
    activePage,
    seen,
    layout,
    scrolled,
    partInView,
    passed,
    isSeen,
    goToPage,
    step,
    setZoom,
    fit,
    fitTurned,
    makeRoom,
    takeRoom,
    wheel,
    touch,
  }
}
