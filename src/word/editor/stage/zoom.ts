import { nextTick, ref, type Ref } from 'vue'
import type { WordSection } from '@/word/model'

export type ZoomMode = 'auto' | 'fit-width' | 'manual'

/** How large the pages are shown. Factors: 1 is 100 percent. */
export interface DocxZoom {
  readonly localZoom: Readonly<Ref<number>>
  readonly zoomMode: Readonly<Ref<ZoomMode>>
  /** Fits the pages in the next frame, unless a person chose a size. */
  scheduleAutomaticZoom(reset?: boolean): void
  /** As after opening: no larger than wanted, and no wider than the window. */
  resetZoom(): void
  fitWidth(): void
  wholePage(): void
  /** Small enough for two pages side by side. */
  severalPages(): void
  setManualZoom(zoom: number): void
  /** Follows the size of the stage until the answer is called. */
  watchStage(stage: HTMLElement): () => void
}

export interface ZoomPorts {
  readonly wantedZoom: () => number
  /** Whether a page may become smaller than wanted, so that it fits the window. */
  readonly fits: () => boolean
  /** Room wanted at each side of a page that fits. Pixels. */
  readonly gutter?: () => number | undefined
  readonly view: () => 'print' | 'web'
  /** Another document stands beside this one. */
  readonly isShared: () => boolean
  readonly sections: () => readonly WordSection[]
  readonly activeSection: () => WordSection | undefined
}

export const MIN_ZOOM = 0.5
export const MAX_ZOOM = 2
/** Room beside a page: its margin to the window, and the scroll bar. */
const SIDE_ROOM = 84
const SCROLL_BAR = 16
/** The same on a phone, and where two documents stand side by side. */
const PHONE_ROOM = 16
const PANE_ROOM = 48
const END_ROOM = 72
/** Between pages that stand side by side. */
const PAGE_GAP = 48
const PAGE_WIDTH = 816
const PAGE_HEIGHT = 1056

const limited = (zoom: number, least = MIN_ZOOM) => Math.min(MAX_ZOOM, Math.max(least, zoom))
const sizeOr = (size: number | undefined, usual: number) =>
  size !== undefined && Number.isFinite(size) && size > 0 ? size : usual

export function useDocxZoom(ports: ZoomPorts): DocxZoom {
  const localZoom = ref(ports.wantedZoom())
  const zoomMode = ref<ZoomMode>('auto')
  let stage: HTMLElement | undefined
  let frame = 0
  let isSettled = false
  const isOneAboveOther = () => matchMedia('(max-width: 700px)').matches
  const stageWidth = () => (stage?.clientWidth ?? 0) / (ports.isShared() && !isOneAboveOther() ? 2 : 1)
  /** A phone's page may get smaller than anybody would choose, or it would never fit. */
  const leastFit = () => ((stageWidth() || PAGE_WIDTH) < 640 ? 0.25 : MIN_ZOOM)

  function applyAutomaticZoom() {
    if (zoomMode.value === 'manual') return
    if (ports.view() !== 'print' || (zoomMode.value === 'auto' && !ports.fits())) {
      if (zoomMode.value === 'auto') localZoom.value = ports.wantedZoom()
      return
    }
    const widest = Math.max(PAGE_WIDTH, ...ports.sections().map(({ pageSize }) => sizeOr(pageSize?.width, PAGE_WIDTH)))
    const width = stageWidth() || 900
    const gutter = ports.gutter?.()
    const usual = gutter === undefined ? SIDE_ROOM : 2 * gutter + SCROLL_BAR
    const isPane = ports.isShared() && !isOneAboveOther()
    const room = width >= 640 ? usual : isPane ? PANE_ROOM : PHONE_ROOM
    const fit = limited((width - room) / widest, leastFit())
    localZoom.value = zoomMode.value === 'fit-width' ? fit : Math.min(ports.wantedZoom(), fit)
    if (stage?.clientWidth) isSettled = true
  }

  function scheduleAutomaticZoom(reset = true) {
    if (reset) isSettled = false
    if (zoomMode.value === 'manual' || (isSettled && zoomMode.value === 'auto')) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(applyAutomaticZoom)
  }

  return {
    localZoom,
    zoomMode,
    scheduleAutomaticZoom,
    resetZoom() {
      zoomMode.value = 'auto'
      scheduleAutomaticZoom()
    },
    fitWidth() {
      zoomMode.value = 'fit-width'
      applyAutomaticZoom()
    },
    wholePage() {
      zoomMode.value = 'manual'
      const { pageSize } = ports.activeSection() ?? {}
      const across = ((stageWidth() || 900) - SIDE_ROOM) / sizeOr(pageSize?.width, PAGE_WIDTH)
      const down = ((stage?.clientHeight || 700) - END_ROOM) / sizeOr(pageSize?.height, PAGE_HEIGHT)
      localZoom.value = limited(Math.min(across, down), leastFit())
    },
    severalPages() {
      zoomMode.value = 'manual'
      const widest = Math.max(...ports.sections().map(({ pageSize }) => sizeOr(pageSize?.width, PAGE_WIDTH)))
      const two = ((stageWidth() || 900) - SIDE_ROOM) / (2 * widest + PAGE_GAP)
      localZoom.value = Math.min(localZoom.value, limited(two, leastFit()))
    },
    setManualZoom(zoom) {
      zoomMode.value = 'manual'
      localZoom.value = limited(zoom, leastFit())
    },
    watchStage(element) {
      stage = element
      const observer = new ResizeObserver(() => void nextTick(() => scheduleAutomaticZoom(false)))
      observer.observe(element)
      scheduleAutomaticZoom()
      return () => {
        observer.disconnect()
        cancelAnimationFrame(frame)
        stage = undefined
      }
    },
  }
}
