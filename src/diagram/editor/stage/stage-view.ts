import { computed, nextTick, ref, type Ref, type ShallowRef, shallowRef, watch } from 'vue'
import { PointedPlace } from '@/ui/base'
import { zoomAnchor } from '@/ui/canvas'
import type { Point, VsdxPage } from '../../model'

/** Whether the page follows the room that there is. */
export type Fitting = 'page' | 'width' | undefined

export interface ScreenPlace {
  readonly clientX: number
  readonly clientY: number
}

/** How the page lies on the stage. */
export interface StageView {
  /** 1 shows 96 pixels to the inch. */
  readonly zoom: Ref<number>
  readonly fitting: Ref<Fitting>
  readonly scroller: ShallowRef<HTMLElement | undefined>
  /** Exactly as large as the page on the screen. */
  readonly sheet: ShallowRef<HTMLElement | undefined>
  /** The point under `anchor` stays there; without one, what is chosen. */
  setZoom(zoom: number, anchor?: ScreenPlace): void
  fitPage(): void
  fitWidth(): void
  /** As a drawing that was just opened is shown: small pages aren't blown up, and those on phones fill the width. */
  fitOpened(): void
  /** The stage has this much room now. */
  setRoom(width: number, height: number): void
  /** A place on the screen in the page's pixels. */
  toPage(place: ScreenPlace): Point
  /** The middle of what people see of the page. */
  visibleMiddle(): Point
}

export const ZOOM_RANGE = { min: 0.1, max: 4 }

interface StageLook {
  readonly isPhone: () => boolean
  readonly hasRulers: () => boolean
}

export function useStageView(page: () => VsdxPage | undefined, { isPhone, hasRulers }: StageLook): StageView {
  const zoom = ref(1)
  const fitting = ref<Fitting>('page')
  /** The most that fitting enlarges. */
  const most = ref(ZOOM_RANGE.max)
  const room = shallowRef({ width: 0, height: 0 })
  const scroller = shallowRef<HTMLElement>()
  const sheet = shallowRef<HTMLElement>()
  const clamped = (factor: number) => Math.min(ZOOM_RANGE.max, Math.max(ZOOM_RANGE.min, factor))

  const fittingZoom = computed(() => {
    const { width = 0, height = 0 } = page() ?? {}
    if (!width || !height || !room.value.width) return undefined
    const margins = isPhone() ? 24 : hasRulers() ? 76 : 64
    const across = Math.max(1, room.value.width - margins) / width
    const down = Math.max(1, room.value.height - margins) / height
    return clamped(Math.min(across, fitting.value === 'width' ? Infinity : down, most.value))
  })
  watch(
    [fittingZoom, fitting],
    () => {
      if (fitting.value && fittingZoom.value !== undefined) zoom.value = fittingZoom.value
    },
    { immediate: true },
  )

  function fit(to: Fitting, limit = ZOOM_RANGE.max) {
    fitting.value = to
    most.value = limit
  }

  const middleOfStage = (): ScreenPlace => {
    const { left = 0, top = 0, width = 0, height = 0 } = scroller.value?.getBoundingClientRect() ?? {}
    return { clientX: left + width / 2, clientY: top + height / 2 }
  }
  const pointed = new PointedPlace()
  const view: StageView = {
    zoom,
    fitting,
    scroller,
    sheet,
    setZoom(factor, anchor = scroller.value ? zoomAnchor(scroller.value) : middleOfStage()) {
      const next = clamped(factor)
      fitting.value = undefined
      if (next === zoom.value) return
      const pointer = { x: anchor.clientX, y: anchor.clientY }
      const place = scroller.value ? pointed.find(pointer, scroller.value) : pointer
      const point = view.toPage({ clientX: place.x, clientY: place.y })
      zoom.value = next
      void nextTick(() => {
        const after = view.toPage(anchor)
        const { value: box } = scroller
        if (!box) return
        const now = { x: pointer.x + (point.x - after.x) * next, y: pointer.y + (point.y - after.y) * next }
        pointed.bringTo(pointer, box, now)
      })
    },
    fitPage: () => fit('page'),
    fitWidth: () => fit('width'),
    fitOpened: () => (isPhone() ? fit('width', 1) : fit('page', 1.5)),
    setRoom: (width, height) => (room.value = { width, height }),
    toPage({ clientX, clientY }) {
      const { left = 0, top = 0 } = sheet.value?.getBoundingClientRect() ?? {}
      return { x: (clientX - left) / zoom.value, y: (clientY - top) / zoom.value }
    },
    visibleMiddle() {
      const { width = 0, height = 0 } = page() ?? {}
      const { left = 0, top = 0, right = 0, bottom = 0 } = scroller.value?.getBoundingClientRect() ?? {}
      const within = (side: number, at: number) => Math.min(side, Math.max(0, at))
      const first = view.toPage({ clientX: left, clientY: top })
      const last = view.toPage({ clientX: right, clientY: bottom })
      return {
        x: (within(width, first.x) + within(width, last.x)) / 2,
        y: (within(height, first.y) + within(height, last.y)) / 2,
      }
    },
  }
  return view
}
