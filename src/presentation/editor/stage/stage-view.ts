import { computed, type ComputedRef, ref, type Ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { RenderedSlide } from '../../render'
import type { DeckBinding } from '../deck-binding'

export interface Point {
  readonly x: number
  readonly y: number
}

/** How the slide lies on the stage. */
export interface StageView {
  /** Percent. */
  readonly zoom: Ref<number>
  /** The slide always fills the room that there is. */
  readonly isFitted: Ref<boolean>
  readonly fittingZoom: ComputedRef<number>
  readonly scroller: ShallowRef<HTMLElement | undefined>
  /** Exactly as large as the drawn slide. */
  readonly sheet: ShallowRef<HTMLElement | undefined>
  readonly rendered: ShallowRef<RenderedSlide | undefined>
  setZoom(percent: number): void
  fit(): void
  /** The stage has this much room now. */
  setRoom(width: number, height: number): void
  /** A place on the screen in the slide's pixels. */
  toSlide(place: { readonly clientX: number; readonly clientY: number }): Point
}

export const ZOOM_RANGE = { min: 10, max: 400 }

export function useStageView(deck: DeckBinding, margin: () => number, onZoom: (percent: number) => void): StageView {
  const zoom = ref(100)
  const isFitted = ref(true)
  const room = shallowRef({ width: 0, height: 0 })
  const sheet = shallowRef<HTMLElement>()
  const clamped = (percent: number) => Math.min(ZOOM_RANGE.max, Math.max(ZOOM_RANGE.min, Math.round(percent)))
  const fittingZoom = computed(() => {
    const { width, height } = deck.document.value?.slideSize ?? { width: 960, height: 540 }
    const free = (length: number) => Math.max(1, length - 2 * margin())
    return clamped(100 * Math.min(free(room.value.width) / width, free(room.value.height) / height) - 0.5)
  })
  watch(
    [fittingZoom, isFitted, room],
    () => {
      if (isFitted.value && room.value.width > 0) zoom.value = fittingZoom.value
    },
    { immediate: true },
  )
  watch(zoom, onZoom)
  return {
    zoom,
    isFitted,
    fittingZoom,
    scroller: shallowRef<HTMLElement>(),
    sheet,
    rendered: shallowRef<RenderedSlide>(),
    setZoom(percent) {
      isFitted.value = false
      zoom.value = clamped(percent)
    },
    fit: () => (isFitted.value = true),
    setRoom: (width, height) => (room.value = { width, height }),
    toSlide({ clientX, clientY }) {
      const { left = 0, top = 0 } = sheet.value?.getBoundingClientRect() ?? {}
      const factor = zoom.value / 100
      return { x: (clientX - left) / factor, y: (clientY - top) / factor }
    },
  }
}
