import type { EpubChapterView } from './chapter-view'

export interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** What the renderer does with input from inside a chapter. */
export interface FrameInputPort {
  readonly isPaged: () => boolean
  readonly isFixed: boolean
  isRightToLeft(): boolean
  hostWidth(): number
  /** From a chapter's own coordinates to those of the reader. */
  toHost(view: EpubChapterView, box: Box): Box
  link(view: EpubChapterView, anchor: Element): void
  annotation(id: string, box: Box): void
  /** `isTouch` is false for a mouse or a pen, which also select text by a press. */
  tap(where: 'prev' | 'next' | 'menu', isTouch: boolean): void
  key(event: KeyboardEvent): void
  wheel(event: WheelEvent): void
  selectionChanged(view: EpubChapterView): void
  copy(event: ClipboardEvent): void
  /** Pictures or fonts have come after the chapter was laid out. */
  contentArrived(view: EpubChapterView): void
  /** The page follows the finger by so many pixels; without a number it goes back to its place. */
  drag(distance?: number): void
  turn(direction: 1 | -1): void
  /** A finger begins to scroll. */
  scroll(): void
}

interface Swipe {
  readonly x: number
  readonly y: number
  readonly time: number
  isMoved: boolean
}

const swallowedAfterSwipe = 400
/** A press between two highlighted lines is meant for them. */
const lineGap = 4

/** Where a press turns pages, by its distance from the left edge of the reader. */
function tapAt(left: number, event: MouseEvent, port: FrameInputPort): void {
  const isTouch = (event as Partial<PointerEvent>).pointerType === 'touch'
  if (!port.isPaged()) return port.tap('menu', isTouch)
  const share = left / Math.max(1, port.hostWidth())
  const [before, after] = port.isRightToLeft() ? (['next', 'prev'] as const) : (['prev', 'next'] as const)
  port.tap(share < 0.28 ? before : share > 0.72 ? after : 'menu', isTouch)
}

type Listen = <Name extends keyof DocumentEventMap>(
  name: Name,
  listener: (event: DocumentEventMap[Name]) => void,
  options?: AddEventListenerOptions,
) => void

const listenTo =
  (target: Document | HTMLElement, cleanup: (() => void)[]): Listen =>
  (name, listener, options) => {
    target.addEventListener(name, listener as EventListener, options)
    cleanup.push(() => target.removeEventListener(name, listener as EventListener, options))
  }

/** Fingers turn pages. The answer tells, once, whether a click only ends a swipe. */
function followFingers(listen: Listen, port: FrameInputPort, isSelecting = () => false): () => boolean {
  let swipe: Swipe | undefined
  let ignoresClicksUntil = 0

  function touchMove(event: TouchEvent) {
    const [finger] = event.touches
    if (!swipe || event.touches.length !== 1 || !finger) return
    if (isSelecting()) {
      swipe = undefined
      return
    }
    const across = finger.screenX - swipe.x
    const down = finger.screenY - swipe.y
    if (!swipe.isMoved) {
      if (Math.hypot(across, down) <= 8) return
      const isScrolling = !port.isPaged()
      if (isScrolling) port.scroll()
      if (isScrolling || Math.abs(across) <= Math.abs(down)) {
        swipe = undefined
        return
      }
      swipe.isMoved = true
    }
    event.preventDefault()
    if (!port.isFixed) port.drag(across)
  }

  function touchEnd(event: TouchEvent) {
    const ended = swipe
    swipe = undefined
    if (!ended?.isMoved) return
    ignoresClicksUntil = performance.now() + swallowedAfterSwipe
    const distance = event.changedTouches[0]!.screenX - ended.x
    const isFlick = Math.abs(distance) > 24 && performance.now() - ended.time < 250
    if (isFlick || Math.abs(distance) > Math.min(80, 0.18 * port.hostWidth())) {
      port.turn(distance < 0 !== port.isRightToLeft() ? 1 : -1)
    } else port.drag()
  }

  listen(
    'touchstart',
    ({ touches }) => {
      const [finger] = touches
      const start = finger && { x: finger.screenX, y: finger.screenY, time: performance.now(), isMoved: false }
      swipe = touches.length === 1 ? start : undefined
    },
    { passive: true },
  )
  listen('touchmove', touchMove, { passive: false })
  listen('touchend', touchEnd)
  return () => {
    const isEnd = performance.now() < ignoresClicksUntil
    if (isEnd) ignoresClicksUntil = 0
    return isEnd
  }
}

/** Beside the pages of a fixed layout, fingers and presses do what they do on them. */
export function attachMarginInput(viewport: HTMLElement, port: FrameInputPort): void {
  const listen = listenTo(viewport, [])
  const endsSwipe = followFingers(listen, port)
  listen('click', (event) => {
    if (!endsSwipe()) tapAt(event.clientX - viewport.getBoundingClientRect().left, event, port)
  })
}

export function attachFrameInput(view: EpubChapterView, port: FrameInputPort): void {
  const { document, frame, cleanup } = view
  const listen = listenTo(document, cleanup)
  const endsSwipe = followFingers(listen, port, () => document.getSelection()?.isCollapsed === false)

  listen('click', (event) => {
    if (endsSwipe()) return event.preventDefault()
    const anchor = (event.target as Element).closest?.('a[href]')
    if (anchor) {
      event.preventDefault()
      port.link(view, anchor)
      return
    }
    const selection = document.getSelection()
    if (selection && !selection.isCollapsed && selection.toString().trim()) return
    const { clientX: x, clientY: y } = event
    for (const [id, range] of view.ranges) {
      const isHit = [...range.getClientRects()].some(
        ({ left, right, top, bottom }) => x >= left && x <= right && y >= top - lineGap && y <= bottom + lineGap,
      )
      if (isHit) return port.annotation(id, port.toHost(view, range.getBoundingClientRect()))
    }
    tapAt(port.toHost(view, { left: x, right: x, top: y, bottom: y }).left, event, port)
  })
  listen('keydown', (event) => {
    port.key(event)
    // The page around the book can't hear what is pressed in its frame.
    if (!event.defaultPrevented && !frame.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
  })
  listen('wheel', (event) => port.wheel(event), { passive: false })
  listen('selectionchange', () => port.selectionChanged(view))
  listen('copy', (event) => port.copy(event))
  listen('load', () => port.contentArrived(view), { capture: true })
  const fontsArrived = () => port.contentArrived(view)
  document.fonts.addEventListener('loadingdone', fontsArrived)
  cleanup.push(() => document.fonts.removeEventListener('loadingdone', fontsArrived))
}
