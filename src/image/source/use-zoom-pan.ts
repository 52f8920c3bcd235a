/*
 * Zooms and moves a picture by changing a zoom in percent, which the caller owns, and the scroll
 * position of the stage. After a zoom the code waits for nextTick, measures the picture's frame in
 * its new size and scrolls so that the same point stays under the pointer or between the fingers.
 * Pointer events go through startPan, movePan and endPan, which share the touches and the running
 * pan or pinch; a pinch goes before a pan.
 */
import { nextTick, ref, type Ref, type ShallowRef } from 'vue'
import { PointedPlace } from '@/ui/base'
import type { ImageSize } from '../model'

/**
 * In percent, as is every zoom here. clampZoom goes lower when the whole picture fits only below
 * this.
 */
export const minZoom = 10
export const maxZoom = 400

interface Point {
  readonly x: number
  readonly y: number
}

/**
 * Everything as it was when the pinch began. Each move is worked out from here and not from the
 * move before, so rounding doesn't add up.
 */
interface Pinch {
  readonly ids: readonly [number, number]
  readonly middle: Point
  readonly distance: number
  readonly zoom: number
  readonly scroll: Point
  readonly frame: DOMRect
}

const isNarrow = ({ clientWidth }: HTMLElement) => clientWidth <= 600

/** Room around the picture, on both sides together; less on phones, as in the stage's style. */
const stageMargin = (stage: HTMLElement) => (isNarrow(stage) ? 24 : 96)

/** Where a point of the picture is after a zoom, along one axis. */
function pointAfter(point: number, start: number, length: number, newStart: number, newLength: number): number {
  // A point beside the picture counts as its nearest edge. Point 150 in a frame from 100 with
  // length 200 has share 0.25; in a frame from 60 with length 400 it is then at 160.
  const share = Math.min(1, Math.max(0, (point - start) / Math.max(1, length)))
  return newStart + newLength * share
}

/** Zooming and moving a picture on its stage by wheel, pointer and fingers. */
export function useZoomPan(
  stage: Readonly<ShallowRef<HTMLElement | null>>,
  imageFrame: Readonly<ShallowRef<HTMLElement | null>>,
  zoom: Ref<number>,
  size: Readonly<Ref<ImageSize>>,
) {
  const panning = ref(false)
  const touches = new Map<number, Point>()
  let pinch: Pinch | undefined
  let pan: { readonly id: number; readonly at: Point; readonly scroll: Point } | undefined

  /** At which the whole picture is seen; small pictures aren't enlarged. */
  function fittingZoom(): number {
    if (!stage.value) return minZoom
    const { width, height } = size.value
    const { clientWidth, clientHeight } = stage.value
    const margin = stageMargin(stage.value)
    // At least 80 pixels, so that a tiny stage gives no zero or negative zoom.
    const room = (length: number) => Math.max(80, length - margin)
    // A stage of 1280 by 800 leaves 1184 by 704. A picture of 4000 by 3000 is then bound by its
    // height: 704 / 3000, about 23.5 percent.
    return Math.min(1, room(clientWidth) / width, room(clientHeight) / height) * 100
  }
  /** Photos are so large that phones show them whole only far below the usual least zoom. */
  const clampZoom = (value: number) => Math.min(maxZoom, Math.max(Math.min(minZoom, fittingZoom()), value))
  // For wheel and pinch, whose small steps would be lost in whole percents.
  const tenths = (value: number) => Math.round(clampZoom(value) * 10) / 10
  // Below the usual least zoom the fraction is kept: 4.6 rounded to 5 would no longer fit the
  // stage.
  const setZoom = (value: number) => (zoom.value = value < minZoom ? clampZoom(value) : Math.round(clampZoom(value)))

  function fitImage() {
    if (!stage.value) return
    // A whole percent more of a photo is wider than what a phone has around it.
    if (isNarrow(stage.value)) zoom.value = clampZoom(fittingZoom())
    else setZoom(fittingZoom())
  }

  const scrollOf = ({ scrollLeft: x, scrollTop: y }: HTMLElement): Point => ({ x, y })

  function handleStageWheel(event: WheelEvent) {
    const element = stage.value
    if (!element) return
    const { deltaX, deltaY, deltaMode, shiftKey } = event
    event.preventDefault()
    // Shift turns the wheel sideways. Without it, only a movement that is more sideways than
    // upright scrolls; the others zoom.
    const across = shiftKey ? deltaX || deltaY : Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : 0
    // Wheels may count in lines or pages instead of pixels; a line is taken as 16 pixels, a page
    // as the stage's width.
    const unit = deltaMode === 1 ? 16 : deltaMode === 2 ? element.clientWidth : 1
    if (across) {
      element.scrollLeft += across * unit
      return
    }
    // The limit keeps one event from changing the zoom by more than a factor of about 1.43. A step
    // of 100 down takes 100 percent to 86.1.
    const down = Math.min(240, Math.max(-240, deltaY * unit))
    void zoomAround({ x: event.clientX, y: event.clientY }, tenths(zoom.value * Math.exp(-0.0015 * down)))
  }

  const pointed = new PointedPlace()
  /** The picture's point under the pointer stays there. */
  async function zoomAround(pointer: Point, next: number) {
    // Has to be measured before the zoom changes, as the old place can't be found afterwards.
    const before = imageFrame.value?.getBoundingClientRect()
    const { x, y } = stage.value ? pointed.find(pointer, stage.value) : pointer
    zoom.value = next
    await nextTick()
    const after = imageFrame.value?.getBoundingClientRect()
    if (!stage.value || !before || !after) return
    pointed.bringTo(pointer, stage.value, {
      x: pointAfter(x, before.left, before.width, after.left, after.width),
      y: pointAfter(y, before.top, before.height, after.top, after.height),
    })
  }

  // Both ids must still be in touches. endPan keeps this true by ending the pinch when either
  // finger is lifted.
  const fingers = ([first, second]: readonly [number, number]) => {
    const [a, b] = [touches.get(first)!, touches.get(second)!]
    return { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, distance: Math.hypot(a.x - b.x, a.y - b.y) }
  }

  function startPan(event: PointerEvent) {
    const element = stage.value
    if (!element || event.button !== 0) return
    const at = { x: event.clientX, y: event.clientY }
    // Noted even when the crop takes this finger, so that a second one can start a pinch.
    if (event.pointerType === 'touch') touches.set(event.pointerId, at)
    // One finger moves the crop, two the picture under it.
    if (touches.size < 2 && (event.target as Element).closest('[data-crop-control]')) return
    panning.value = true
    if (touches.size >= 2 && imageFrame.value) {
      // A map keeps the order of insertion, so the two fingers that came first count. A third only
      // starts the measuring anew.
      const ids = [...touches.keys()].slice(0, 2) as [number, number]
      const { middle, distance } = fingers(ids)
      const frame = imageFrame.value.getBoundingClientRect()
      // The distance is divided by later, hence at least 1.
      pinch = { ids, middle, distance: Math.max(1, distance), zoom: zoom.value, scroll: scrollOf(element), frame }
      pan = undefined
      for (const id of ids) element.setPointerCapture(id)
      event.preventDefault()
      return
    }
    pan = { id: event.pointerId, at, scroll: scrollOf(element) }
    element.setPointerCapture(event.pointerId)
  }

  async function movePan(event: PointerEvent) {
    const element = stage.value
    if (!element) return
    const at = { x: event.clientX, y: event.clientY }
    if (touches.has(event.pointerId)) touches.set(event.pointerId, at)
    const pinching = pinch
    if (pinching) {
      event.preventDefault()
      const { middle, distance } = fingers(pinching.ids)
      // Fingers that go from 100 to 150 pixels apart take a zoom of 40 to 60.
      zoom.value = distance > 0 ? tenths((pinching.zoom * distance) / pinching.distance) : clampZoom(pinching.zoom)
      await nextTick()
      const now = imageFrame.value?.getBoundingClientRect()
      // While waiting, a finger may have been lifted or another pinch begun; this move then
      // belongs to the past.
      if (pinch !== pinching || !now) return
      const { frame, scroll, middle: start } = pinching
      // Where the new frame would be if the stage were still scrolled as at the start, so that
      // earlier moves don't count twice.
      const left = now.left + element.scrollLeft - scroll.x
      const top = now.top + element.scrollTop - scroll.y
      // With scroll 0, a start at 200 in a frame from 100 with width 400 has share 0.25. At width
      // 800 from 100 that point lies at 300; fingers now at 220 need a scroll of 80.
      element.scrollLeft = scroll.x + pointAfter(start.x, frame.left, frame.width, left, now.width) - middle.x
      element.scrollTop = scroll.y + pointAfter(start.y, frame.top, frame.height, top, now.height) - middle.y
      return
    }
    if (pan?.id !== event.pointerId) return
    // Scrolling runs against the pointer, so the picture goes along with it.
    element.scrollLeft = pan.scroll.x - (at.x - pan.at.x)
    element.scrollTop = pan.scroll.y - (at.y - pan.at.y)
  }

  function endPan(event: PointerEvent) {
    touches.delete(event.pointerId)
    if (pinch?.ids.includes(event.pointerId)) {
      pinch = undefined
      const [rest] = touches
      // The finger that is left goes on as a pan from its latest place and the present scroll, so
      // the picture doesn't jump.
      pan = rest && stage.value ? { id: rest[0], at: rest[1], scroll: scrollOf(stage.value) } : undefined
    } else if (pan?.id === event.pointerId) pan = undefined
    panning.value = !!(pinch || pan)
  }

  return { panning, setZoom, fitImage, handleStageWheel, startPan, movePan, endPan }
}
