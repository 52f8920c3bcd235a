/** What the gestures need of whoever owns the zoom. A maximum of 10 or less means a factor, more a percentage. */
export interface StageZoom {
  getZoom(): number
  getMin(): number
  getMax(): number
  isDisabled(): boolean
  setZoom(zoom: number): void
}

/** Safari's pinch events, which the platform's types lack. */
interface GestureEvent extends UIEvent {
  scale: number
}

const stageRegion = '[data-workspace-region="stage"]'

/** Pixels of one wheel event that count: a mouse tells 100 and more for a single notch, fingers on a pad a few. */
const LARGEST_STEP = 30

/** Where the browser may not scroll, or only that, the editor follows the fingers itself. */
function hasOwnPinch(target: EventTarget | null, stage: HTMLElement): boolean {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    if (/none|pan/.test(getComputedStyle(element).touchAction)) return true
    if (element === stage) return false
  }
  return false
}

/** Whether a single finger drags what it touches, as the browser is told not to scroll there. */
function isDragged(target: EventTarget | null, stage: HTMLElement): boolean {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    const { touchAction, overflowX, overflowY } = getComputedStyle(element)
    if (touchAction === 'none') return true
    if (element === stage || /auto|scroll/.test(overflowX + overflowY)) return false
  }
  return false
}

/**
 * Turns ctrl+wheel and pinching over a stage into zoom changes, until the answer is called. Fingers that drag something
 * on it aren't taken for a swipe.
 */
export function attachStageZoomGestures(stage: HTMLElement, zoom: StageZoom): () => void {
  /** Not rounded, so that many small steps do not drift. */
  let base = zoom.getZoom()
  let lastSet = base
  let pinching = false
  let lastScale = 1

  function apply(wanted: number) {
    if (!Number.isFinite(wanted)) return
    const max = zoom.getMax()
    base = Math.min(max, Math.max(zoom.getMin(), wanted))
    lastSet = max <= 10 ? Math.round(base * 100) / 100 : Math.round(base)
    zoom.setZoom(lastSet)
  }

  /** A stage may stand inside another; each takes its own events. */
  const isOurs = ({ target }: Event) => !(target instanceof Element) || target.closest(stageRegion) === stage

  function wheelFirst(event: WheelEvent) {
    if (!pinching || !event.ctrlKey || !isOurs(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  function wheel(event: WheelEvent) {
    if (!event.ctrlKey || event.defaultPrevented || zoom.isDisabled() || !isOurs(event)) return
    event.preventDefault()
    if (pinching) return
    if (zoom.getZoom() !== lastSet) base = zoom.getZoom()
    const unit =
      event.deltaMode === WheelEvent.DOM_DELTA_LINE
        ? 16
        : event.deltaMode === WheelEvent.DOM_DELTA_PAGE
          ? stage.clientHeight
          : 1
    const step = Math.min(LARGEST_STEP, Math.max(-LARGEST_STEP, event.deltaY * unit))
    apply(base * Math.exp(-0.01 * step))
  }

  function pinchStart(event: Event) {
    if (event.defaultPrevented || zoom.isDisabled() || !isOurs(event)) return
    event.preventDefault()
    pinching = true
    base = lastSet = zoom.getZoom()
    lastScale = 1
  }

  function pinchChange(event: Event) {
    if (!pinching || event.defaultPrevented || zoom.isDisabled()) return
    event.preventDefault()
    const { scale } = event as GestureEvent
    if (!Number.isFinite(scale) || scale <= 0) return
    apply((base * scale) / lastScale)
    lastScale = scale
  }

  function pinchEnd(event: Event) {
    if (!pinching) return
    event.preventDefault()
    pinching = false
  }

  /** Browsers without pinch events tell only where the fingers are. */
  let fingers: { readonly distance: number; readonly zoom: number } | undefined
  const distanceOf = ({ touches: [one, other] }: TouchEvent) =>
    Math.max(1, Math.hypot(one!.clientX - other!.clientX, one!.clientY - other!.clientY))

  /** Browsers take a fast drag for a swipe unless its moves are prevented, and swallow the tap after it. */
  let drags = false

  function touchStart(event: TouchEvent) {
    fingers = undefined
    drags = event.touches.length === 1 && isDragged(event.target, stage)
    if (event.touches.length !== 2 || event.defaultPrevented || zoom.isDisabled() || !isOurs(event)) return
    if (!pinching && !hasOwnPinch(event.target, stage)) fingers = { distance: distanceOf(event), zoom: zoom.getZoom() }
  }

  function touchMove(event: TouchEvent) {
    if (drags && event.cancelable) event.preventDefault()
    if (!fingers || pinching || event.touches.length !== 2 || event.defaultPrevented) return
    if (event.cancelable) event.preventDefault()
    apply((fingers.zoom * distanceOf(event)) / fingers.distance)
  }

  const ended = new AbortController()
  const { signal } = ended
  stage.addEventListener('touchstart', touchStart, { passive: true, signal })
  stage.addEventListener('touchmove', touchMove, { passive: false, signal })
  stage.addEventListener('touchend', touchStart, { passive: true, signal })
  stage.addEventListener('wheel', wheelFirst, { capture: true, passive: false, signal })
  stage.addEventListener('wheel', wheel, { passive: false, signal })
  stage.addEventListener('gesturestart', pinchStart, { passive: false, signal })
  stage.addEventListener('gesturechange', pinchChange, { passive: false, signal })
  stage.addEventListener('gestureend', pinchEnd, { passive: false, signal })
  return () => ended.abort()
}
