import { type Ref, ref } from 'vue'
import type { StageView } from './stage-view'

/** Moving and enlarging what is seen: by wheel, with the space bar held, with the middle button, with fingers. */
export interface ViewGestures {
  /** The space bar is held: the next drag moves the page. */
  readonly isArmed: Ref<boolean>
  readonly isPanning: Readonly<Ref<boolean>>
  wheel(event: WheelEvent): void
  /** Moves the page along with this pointer; `tap` follows a press that went nowhere. */
  pan(event: PointerEvent, tap?: () => void): void
  /** True when a second finger took over: the first one's gesture is over then. */
  touchDown(event: PointerEvent): boolean
}

const SLACK = 8
const LINE = 40

export function useViewGestures(stage: StageView, cancel: () => void): ViewGestures {
  const isArmed = ref(false)
  const isPanning = ref(false)
  const fingers = new Map<number, PointerEvent>()
  let endPan = () => {}

  const pixels = (delta: number, { deltaMode }: WheelEvent, page: number) =>
    delta * (deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE : deltaMode === WheelEvent.DOM_DELTA_PAGE ? page : 1)

  function pinch() {
    cancel()
    endPan()
    const { value: scroller } = stage.scroller
    const [first, second] = [...fingers.keys()]
    if (!scroller || first === undefined || second === undefined) return
    const spread = () => {
      const [a, b] = [fingers.get(first)!, fingers.get(second)!]
      return {
        distance: Math.max(1, Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)),
        clientX: (a.clientX + b.clientX) / 2,
        clientY: (a.clientY + b.clientY) / 2,
      }
    }
    const begun = { ...spread(), zoom: stage.zoom.value }
    let last = begun as ReturnType<typeof spread>
    const ended = new AbortController()
    const { signal } = ended
    isPanning.value = true
    const move = (event: PointerEvent) => {
      if (!fingers.has(event.pointerId)) return
      fingers.set(event.pointerId, event)
      const now = spread()
      scroller.scrollBy(last.clientX - now.clientX, last.clientY - now.clientY)
      stage.setZoom((begun.zoom * now.distance) / begun.distance, now)
      last = now
    }
    const end = ({ pointerId }: PointerEvent) => {
      if (pointerId !== first && pointerId !== second) return
      ended.abort()
      isPanning.value = false
    }
    window.addEventListener('pointermove', move, { signal, capture: true })
    window.addEventListener('pointerup', end, { signal, capture: true })
    window.addEventListener('pointercancel', end, { signal, capture: true })
  }

  return {
    isArmed,
    isPanning,
    wheel(event) {
      const { value: scroller } = stage.scroller
      if (!scroller) return
      event.preventDefault()
      const { deltaX, deltaY, shiftKey } = event
      const across = shiftKey ? deltaX || deltaY : Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : 0
      if (across) {
        scroller.scrollLeft += pixels(across, event, scroller.clientWidth)
        return
      }
      const way = pixels(deltaY, event, scroller.clientHeight)
      // A notch of a wheel is 100 to 120 pixels, a touchpad sends many small steps; those of two fingers, which come with
      // Ctrl, are smaller still.
      const reach = event.ctrlKey && Math.abs(way) < 50 ? 100 : 600
      if (way) stage.setZoom(stage.zoom.value * Math.exp(-Math.max(-240, Math.min(240, way)) / reach), event)
    },
    pan(event, tap) {
      const { value: scroller } = stage.scroller
      if (!scroller) return
      event.preventDefault()
      const { pointerId, clientX, clientY } = event
      const { scrollLeft, scrollTop } = scroller
      const slack = event.pointerType === 'mouse' ? 0 : SLACK
      let hasMoved = false
      const ended = new AbortController()
      const { signal } = ended
      endPan = () => {
        ended.abort()
        isPanning.value = false
      }
      scroller.setPointerCapture(pointerId)
      scroller.addEventListener(
        'pointermove',
        (moved) => {
          if (moved.pointerId !== pointerId) return
          const [x, y] = [moved.clientX - clientX, moved.clientY - clientY]
          hasMoved ||= Math.hypot(x, y) > slack
          isPanning.value = hasMoved
          if (hasMoved) scroller.scrollTo(scrollLeft - x, scrollTop - y)
        },
        { signal },
      )
      const end = (last: PointerEvent) => {
        if (last.pointerId !== pointerId) return
        endPan()
        if (!hasMoved && last.type === 'pointerup') tap?.()
      }
      scroller.addEventListener('pointerup', end, { signal })
      scroller.addEventListener('pointercancel', end, { signal })
    },
    touchDown(event) {
      if (event.pointerType !== 'touch') return false
      const { pointerId } = event
      fingers.set(pointerId, event)
      const ended = new AbortController()
      const end = (last: Event) => {
        if ((last as PointerEvent).pointerId !== pointerId) return
        fingers.delete(pointerId)
        ended.abort()
      }
      // When it lets go, a menu that it opened may lie under it.
      for (const type of ['pointerup', 'pointercancel'])
        window.addEventListener(type, end, { signal: ended.signal, capture: true })
      if (fingers.size < 2) return false
      if (fingers.size === 2) pinch()
      return true
    },
  }
}
