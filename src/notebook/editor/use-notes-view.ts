import { computed, nextTick, ref, type ShallowRef } from 'vue'
import { CLOSEST_ZOOM, turnSize, type VornNoteCanvas } from '../canvas'
import { boxCenter, clamp, isInfiniteBoard, pageContentBounds, type Point, visibleElements } from '../model'
import { fingerDraw, notePen } from './finger-use'
import type { OpenNotebook } from './use-notebook'

export type NoteCanvas = InstanceType<typeof VornNoteCanvas>

interface ViewSettings {
  readonly stage: Readonly<ShallowRef<HTMLElement | null>>
  readonly canvas: Readonly<ShallowRef<NoteCanvas | null>>
  isReadonly(): boolean
  isCompact(): boolean
}

/** Height at the foot of a page that the tray would cover. */
const TRAY_ROOM = 72

/** How near the page is, how it is turned, and the helps for drawing on it. */
export function useNotesView({ page }: OpenNotebook, { stage, canvas, isReadonly, isCompact }: ViewSettings) {
  const zoom = ref(1)
  const rotation = ref(0)
  const options = ref({ snapGrid: false, alignGuides: true, fingerDraw, holdMenu: true })
  const isBoard = computed(() => !!page.value && isInfiniteBoard(page.value))
  /** What sheets were last fitted to. */
  let fit: { readonly page: boolean; readonly width: boolean } | undefined
  /** Until somebody zooms by hand, or goes to a board. */
  let isFitted = false
  /** Whether a board opened behind another document, so that it is fitted once it shows. */
  let isUnseen = false
  /** Width and height of the sheet in view. */
  let sheet = ''
  let shownId: string | undefined

  /** A board's content in the middle, never larger than it is. */
  function fitBoard({ clientWidth, clientHeight }: HTMLElement) {
    isFitted = false
    isUnseen = clientWidth === 0
    const { value: board } = page
    if (isUnseen) return
    if (!board || !(visibleElements(board).length || board.background)) {
      zoom.value = 1
      return
    }
    const box = pageContentBounds(board)
    const [width, height] = [Math.max(box.width, clientWidth - 48), Math.max(box.height, clientHeight - 148)]
    const whole = { x: box.x - (width - box.width) / 2, y: box.y - (height - box.height) / 2, width, height }
    canvas.value?.focusView(whole, isReadonly() ? 0 : 100)
  }

  /** Shows the whole page, or its whole width. Phones begin with the width. */
  function fitNotebookZoom(wantsPage = fit?.page ?? !isCompact(), wantsWidth = fit?.width ?? false) {
    const { value: host } = stage
    if (!host || !page.value) return
    if (isBoard.value) {
      fitBoard(host)
      return
    }
    fit = { page: wantsPage, width: wantsWidth }
    isFitted = true
    const { width, height } = turnSize(page.value, rotation.value)
    const isCovering = isCompact() && wantsWidth && !wantsPage
    const across = isCovering
      ? Math.max(host.clientWidth / width, host.clientHeight / height)
      : (host.clientWidth - (isCompact() ? 16 : 48)) / width
    const room = host.clientHeight - (innerWidth < 760 ? 44 : 64) - (isReadonly() ? 0 : TRAY_ROOM)
    const down = wantsPage ? room / height : CLOSEST_ZOOM
    zoom.value = clamp(Math.min(across, down), 0.25, CLOSEST_ZOOM)
  }

  /** For another page, or another size of it. Whoever came near a sheet goes on as near at the top of the next one. */
  function showPage() {
    const before = sheet
    sheet = isBoard.value || !page.value ? '' : `${page.value.width} ${page.value.height}`
    if (isFitted || !sheet || sheet !== before) fitNotebookZoom()
    if (page.value?.id !== shownId) canvas.value?.toTop()
    shownId = page.value?.id
  }

  function forgetFit() {
    isFitted = false
    isUnseen = false
  }

  function setZoom(next: number) {
    forgetFit()
    zoom.value = isBoard.value ? next : clamp(next, 0.25, CLOSEST_ZOOM)
  }

  /** Zooms about the middle of the view, or brings a point of the page there. */
  function zoomBy(factor: number, point?: Point) {
    const { left, top, width, height } = stage.value!.getBoundingClientRect()
    canvas.value?.zoomAt(zoom.value * factor, { x: left + width / 2, y: top + height / 2 }, point)
  }

  return {
    zoom,
    rotation,
    options,
    notePen,
    isBoard,
    fitNotebookZoom,
    showPage,
    /** For another size of the window. A view that was chosen by hand stays. */
    fitAgain() {
      if (isFitted) fitNotebookZoom()
      // Only with the next frame does the canvas have its size.
      else if (isUnseen) requestAnimationFrame(() => isUnseen && fitNotebookZoom())
    },
    forgetFit,
    setZoom,
    zoomBy,
    async turnView() {
      const seen = canvas.value!.viewBounds()
      rotation.value = (rotation.value + 1) % 4
      await nextTick()
      if (isFitted) fitNotebookZoom()
      else zoomBy(1, boxCenter(seen))
    },
  }
}
