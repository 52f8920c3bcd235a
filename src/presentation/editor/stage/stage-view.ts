import { computed, type ComputedRef, ref, type Ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { PptxTableElement } from '../../model'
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
  /** How high the tables of the slide are drawn, by their ids: text makes rows higher than their records say. */
  readonly tableHeights: ShallowRef<Readonly<Record<string, number>>>
  /** A table with its rows as they are drawn. */
  withDrawnRows(table: PptxTableElement): PptxTableElement
  setZoom(percent: number): void
  fit(): void
  /** The stage has this much room now. */
  setRoom(width: number, height: number): void
  /** A place on the screen in the slide's pixels. */
  toSlide(place: { readonly clientX: number; readonly clientY: number }): Point
}

export const ZOOM_RANGE = { min: 10, max: 200 }

/** Slides in rows: what stands beside and between their pictures, and the least that a picture may have. */
const SORTER = { beside: 54, gap: 4, least: 240, mostColumns: 6 }

/** How wide pictures are drawn in rows. */
export const sorterWidth = (slideWidth: number, zoom: number): number =>
  Math.round(slideWidth * Math.min(0.6, Math.max(0.18, zoom / 300)))

export function useStageView(deck: DeckBinding, isPhone: () => boolean, isSorting: () => boolean): StageView {
  const zoom = ref(100)
  const isFitted = ref(true)
  const room = shallowRef({ width: 0, height: 0 })
  const sheet = shallowRef<HTMLElement>()
  const clamped = (percent: number) => Math.min(ZOOM_RANGE.max, Math.max(ZOOM_RANGE.min, Math.round(percent)))
  const fittingZoom = computed(() => {
    const { width, height } = deck.document.value?.slideSize ?? { width: 960, height: 540 }
    if (isSorting()) {
      const { beside, gap, least, mostColumns } = SORTER
      const fitting = Math.floor((room.value.width + gap) / (least + beside + gap))
      const columns = isPhone() ? 1 : Math.min(mostColumns, Math.max(1, fitting))
      const picture = (room.value.width + gap) / columns - gap - beside
      return Math.min(180, Math.max(isPhone() ? 36 : 54, Math.floor((300 * picture) / width)))
    }
    const margin = isPhone() ? 12 : 24
    const free = (length: number) => Math.max(1, length - 2 * margin)
    const share = 100 * Math.min(free(room.value.width) / width, free(room.value.height) / height)
    // A phone has no room to give away.
    return clamped(isPhone() ? share - 0.5 : Math.min(100, 5 * Math.floor(share / 5)))
  })
  // One slide and rows of them each keep the size that they were given.
  let other = { zoom: 100, isFitted: true }
  watch(
    isSorting,
    () => {
      const next = other
      other = { zoom: zoom.value, isFitted: isFitted.value }
      isFitted.value = next.isFitted
      if (!next.isFitted) zoom.value = next.zoom
    },
    { flush: 'sync' },
  )
  watch(
    [fittingZoom, isFitted, room],
    () => {
      if (isFitted.value && room.value.width > 0) zoom.value = fittingZoom.value
    },
    { immediate: true },
  )
  const rendered = shallowRef<RenderedSlide>()
  return {
    zoom,
    isFitted,
    fittingZoom,
    scroller: shallowRef<HTMLElement>(),
    sheet,
    rendered,
    tableHeights: shallowRef({}),
    withDrawnRows(table) {
      const drawn = rendered.value?.elementNode(table.id)?.querySelectorAll('tr')
      const rows = table.rows.map((row, index) => {
        const height = drawn?.[index]?.offsetHeight ?? 0
        return height > row.height + 1 ? { ...row, height } : row
      })
      return { ...table, rows, height: rows.reduce((sum, { height }) => sum + height, 0) }
    },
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
