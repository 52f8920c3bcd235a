import { computed, nextTick, onBeforeUnmount, onMounted, shallowRef, watch } from 'vue'
import { PointedPlace } from '@/ui/base'
import {
  type Box,
  clamp,
  elementBounds,
  growBox,
  isInfiniteBoard,
  type NotebookElement,
  type NotebookPage,
  type Point,
  pointsBounds,
  unionBoxes,
  visibleElements,
} from '../model'
import { drawNotebookStroke, type PagePainter, rulingPitch } from '../render'
import type { NoteCanvasSettings } from './canvas-props'
import { pageToView, turnSize, turnTransform, turnVector, viewToPage } from './rotation'

const LONGEST_SIDE = 4096
const MOST_PIXELS = 8_000_000
const FARTHEST_ZOOM = 1e-6
export const CLOSEST_ZOOM = 4
const SETTLE_TIME = 90

export interface ViewElements {
  viewport(): HTMLElement | null
  paper(): HTMLElement | null
  base(): HTMLCanvasElement | null
  overlay(): HTMLCanvasElement | null
}

export interface ViewOptions extends ViewElements {
  readonly settings: Readonly<NoteCanvasSettings>
  readonly painter: PagePainter
  /** The page as it is to be painted now, and what to leave out. */
  shownPage(): NotebookPage
  omitted(): ReadonlySet<string>
  drawOverlay(context: CanvasRenderingContext2D): void
  requestZoom(zoom: number): void
  /** Called after each change of place or size. */
  settled(): void
}

/**
 * How a page lies on the screen. The lower canvas holds the page as it was last painted. While the view moves it is only
 * shifted and scaled, and painted anew once the view rests. The upper canvas is drawn with every frame.
 */
export function useNoteView(options: ViewOptions) {
  const { settings, painter } = options
  const size = shallowRef({ width: 0, height: 0 })
  /** The page point at the paper's corner; boards only. */
  const origin = shallowRef<Point>({ x: 0, y: 0 })
  const isBoard = computed(() => isInfiniteBoard(settings.page))

  /** The paper before it is turned, in screen pixels. */
  const paper = computed(() => {
    const { page, zoom, rotation } = settings
    return isBoard.value ? turnSize(size.value, rotation) : { width: page.width * zoom, height: page.height * zoom }
  })
  const margin = computed(() =>
    isBoard.value ? { x: Math.ceil(paper.value.width / 4), y: Math.ceil(paper.value.height / 4) } : { x: 0, y: 0 },
  )

  /** What the lower canvas shows, and from where. Inside `stale` it shows something else for the time of a gesture. */
  let painted: { page: NotebookPage; zoom: number; origin: Point; stale: Box | undefined } | undefined
  const isMoving = shallowRef(false)
  let held = 0
  let settling: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  let needsPaint = false
  /** The part to paint anew. */
  let dirty: Box | undefined

  const pixelRatio = (width: number, height: number, wanted: number) =>
    Math.min(wanted, LONGEST_SIDE / Math.max(width, height), Math.sqrt(MOST_PIXELS / (width * height)))

  const setBitmap = (canvas: HTMLCanvasElement, width: number, height: number) => {
    const [across, down] = [Math.max(1, Math.ceil(width)), Math.max(1, Math.ceil(height))]
    if (canvas.width !== across) canvas.width = across
    if (canvas.height !== down) canvas.height = down
  }

  function paint(): void {
    const [base, overlay] = [options.base(), options.overlay()]
    if (!base || !overlay || !size.value.width) return
    const { page, zoom } = settings
    const { width, height } = paper.value
    const { x: left, y: top } = margin.value
    const [fullWidth, fullHeight] = [width + 2 * left, height + 2 * top]
    const scale = isBoard.value
      ? pixelRatio(fullWidth, fullHeight, devicePixelRatio || 1) * zoom
      : pixelRatio(page.width, page.height, (devicePixelRatio || 1) * zoom)
    const ratio = scale / zoom
    setBitmap(base, fullWidth * ratio, fullHeight * ratio)
    setBitmap(overlay, width * ratio, height * ratio)
    const from = { x: origin.value.x - left / zoom, y: origin.value.y - top / zoom }
    base.getContext('2d')?.setTransform(scale, 0, 0, scale, -from.x * scale, -from.y * scale)
    painted = { page, zoom, origin: origin.value, stale: undefined }
    paintPart()
    placeBase()
  }

  /** Paints with the transform that the canvas has: everything, or one part of the page. */
  function paintPart(region?: Box): void {
    const base = options.base()
    const context = base?.getContext('2d')
    if (!base || !context || !painted) return
    const { zoom, origin: corner } = painted
    const { x: left, y: top } = margin.value
    const whole = {
      x: corner.x - left / zoom,
      y: corner.y - top / zoom,
      width: (paper.value.width + 2 * left) / zoom,
      height: (paper.value.height + 2 * top) / zoom,
    }
    const shown = options.shownPage()
    const omitted = options.omitted()
    context.save()
    if (region) {
      // On whole pixels, or a seam would show at the edge of the part.
      const { a: scale, e, f } = context.getTransform()
      const at = (value: number, shift: number) => Math.floor(value * scale + shift)
      const [x, y] = [at(region.x, e), at(region.y, f)]
      const clip = new Path2D()
      clip.rect(x, y, at(region.x + region.width, e) + 1 - x, at(region.y + region.height, f) + 1 - y)
      const transform = context.getTransform()
      context.resetTransform()
      context.clip(clip)
      context.setTransform(transform)
    }
    if (!isBoard.value) {
      // A sheet may end within a pixel, where what was painted before would shine through.
      const transform = context.getTransform()
      context.resetTransform()
      context.fillStyle = shown.color
      context.fillRect(0, 0, base.width, base.height)
      context.setTransform(transform)
    }
    painter.page(context, shown, { omitted, scale: zoom, region, ...(isBoard.value && { viewport: whole }) })
    context.restore()
    const isTrue = !omitted.size && shown === settings.page
    painted = { ...painted, page: settings.page, stale: isTrue ? undefined : (region ?? whole) }
  }

  /** Moves the painted page to where it belongs now. */
  function placeBase(): void {
    const [base, sheet] = [options.base(), options.paper()]
    if (!base || !sheet || !painted) return
    const { zoom, page } = settings
    const { x: left, y: top } = margin.value
    const factor = zoom / painted.zoom
    const isPlaced = !isBoard.value || (factor === 1 && painted.origin === origin.value)
    const [dx, dy] = [(painted.origin.x - origin.value.x) * zoom, (painted.origin.y - origin.value.y) * zoom]
    base.style.transform = isPlaced
      ? ''
      : `translate(${dx + left * (1 - factor)}px, ${dy + top * (1 - factor)}px) scale(${factor})`
    Object.assign(sheet.style, isPlaced ? { backgroundImage: '' } : rulingBackground(page, zoom, origin.value))
  }

  function drawOverlay(): void {
    const overlay = options.overlay()
    const context = overlay?.getContext('2d')
    if (!overlay || !context) return
    context.setTransform(1, 0, 0, 1, 0, 0)
    context.clearRect(0, 0, overlay.width, overlay.height)
    const scale = (overlay.width / paper.value.width) * settings.zoom
    const { x, y } = origin.value
    context.setTransform(scale, 0, 0, scale, -x * scale, -y * scale)
    options.drawOverlay(context)
  }

  /** Draws with the next frame: the upper canvas always, the lower one wholly or where it is asked for. */
  function request(part: boolean | Box = false): void {
    if (part === true) needsPaint = true
    else if (part) dirty = unionBoxes([part, ...(dirty ? [dirty] : [])])
    frame ||= requestAnimationFrame(flush)
  }

  function flush(): void {
    cancelAnimationFrame(frame)
    frame = 0
    if (!isMoving.value && (needsPaint || (dirty && !painted))) {
      needsPaint = false
      dirty = undefined
      paint()
    } else if (!isMoving.value && dirty) {
      const part = unionBoxes([dirty, ...(painted?.stale ? [painted.stale] : [])])
      dirty = undefined
      paintPart(part)
    } else placeBase()
    drawOverlay()
  }

  /** After a gesture: shows again what was hidden and is still there. */
  function restore(): void {
    request(painted?.stale)
  }

  /** The view has moved. It is painted anew as soon as it rests and nobody holds it. */
  function moved(): void {
    isMoving.value = true
    needsPaint = true
    clearTimeout(settling)
    if (painted && held && isBoard.value && settings.zoom === painted.zoom) {
      const way = { x: painted.origin.x - origin.value.x, y: painted.origin.y - origin.value.y }
      const { x, y } = margin.value
      if (Math.abs(way.x * settings.zoom) > 0.8 * x || Math.abs(way.y * settings.zoom) > 0.8 * y) isMoving.value = false
    }
    if (!held) settling = setTimeout(rest, SETTLE_TIME)
    request()
  }

  function rest(): void {
    clearTimeout(settling)
    isMoving.value = false
    request(true)
    options.settled()
  }

  const hold = () => void held++
  function release(): void {
    held = Math.max(0, held - 1)
    if (!held && isMoving.value) rest()
    else if (!held) request(true)
  }

  const frameRect = () => options.paper()!.getBoundingClientRect()

  function toPage(client: Point): Point {
    const { left, top } = frameRect()
    const at = viewToPage({ x: client.x - left, y: client.y - top }, paper.value, settings.rotation)
    const { x, y } = origin.value
    return { x: x + at.x / settings.zoom, y: y + at.y / settings.zoom }
  }

  function toClient(point: Point): Point {
    const { left, top } = frameRect()
    const { x, y } = origin.value
    const at = { x: (point.x - x) * settings.zoom, y: (point.y - y) * settings.zoom }
    const view = pageToView(at, paper.value, settings.rotation)
    return { x: view.x + left, y: view.y + top }
  }

  /** Moves a board by a way on the screen. */
  function pan(way: Point): void {
    const { x, y } = turnVector(way, -settings.rotation)
    origin.value = { x: origin.value.x + x / settings.zoom, y: origin.value.y + y / settings.zoom }
    moved()
  }

  /** The browser scrolls a board's paper to show the caret or the focus past its edge. The view moves there instead. */
  function followScroll(): void {
    const sheet = options.paper()
    if (!sheet || !isBoard.value) return
    const { scrollLeft: x, scrollTop: y } = sheet
    if (!x && !y) return
    sheet.scrollTo(0, 0)
    pan(turnVector({ x, y }, settings.rotation))
  }

  let anchor: { world: Point; client: Point } | undefined
  let zoomRequests = 0

  const pointed = new PointedPlace()
  /** Zooms so that what lies under the point on the screen stays there, or `world` comes there. */
  function zoomAt(zoom: number, client: Point, world?: Point): void {
    if (isBoard.value) {
      const wanted = clamp(zoom, FARTHEST_ZOOM, CLOSEST_ZOOM)
      anchor = { world: world ?? toPage(client), client }
      if (Math.abs(wanted - settings.zoom) < 1e-9) applyAnchor()
      else options.requestZoom(wanted)
      return
    }
    const stage = options.viewport()
    const place = world ?? toPage(stage ? pointed.find(client, stage) : client)
    const request = ++zoomRequests
    options.requestZoom(zoom)
    void nextTick(() => {
      const viewport = options.viewport()
      if (request !== zoomRequests || !viewport) return
      pointed.bringTo(client, viewport, toClient(place))
    })
  }

  function applyAnchor(): void {
    if (!anchor) return
    const { world, client } = anchor
    anchor = undefined
    const there = toPage(client)
    origin.value = { x: origin.value.x + world.x - there.x, y: origin.value.y + world.y - there.y }
    moved()
  }

  interface Insets {
    readonly top?: number
    readonly right?: number
    readonly bottom?: number
  }

  /** Brings a part of the page into view. A number keeps that much free at the bottom. */
  function focusView(box: Box, insets: number | Insets = 0): void {
    const viewport = options.viewport()
    if (!viewport) return
    const { top = 0, right = 0, bottom = 0 } = typeof insets === 'number' ? { bottom: insets } : insets
    const { clientWidth, clientHeight } = viewport
    const area = { width: Math.max(80, clientWidth - right), height: Math.max(80, clientHeight - top - bottom) }
    const free = turnSize(area, settings.rotation)
    const fit = (space: number) => Math.min((free.width - space) / box.width, (free.height - space) / box.height)
    const rect = viewport.getBoundingClientRect()
    if (isBoard.value) {
      const center = { x: rect.left + area.width / 2, y: rect.top + top + area.height / 2 }
      zoomAt(fit(48), center, { x: box.x + box.width / 2, y: box.y + box.height / 2 })
      return
    }
    options.requestZoom(clamp(fit(32), 0.25, CLOSEST_ZOOM))
    void nextTick(() => {
      const corners = [toClient(box), toClient({ x: box.x + box.width, y: box.y + box.height })]
      const corner = pointsBounds(corners)
      viewport.scrollLeft += corner.x - rect.left - 16
      viewport.scrollTop += corner.y - rect.top - 16 - top
      options.settled()
    })
  }

  /** The part of the page that shows, in page points. */
  function viewBounds(): Box {
    const { page, zoom } = settings
    if (isBoard.value) {
      return { ...origin.value, width: paper.value.width / zoom, height: paper.value.height / zoom }
    }
    const { left, top, width, height } = options.viewport()!.getBoundingClientRect()
    const corners = [toPage({ x: left, y: top }), toPage({ x: left + width, y: top + height })]
    const seen = pointsBounds(corners)
    const [x, y] = [clamp(seen.x, 0, page.width - 1), clamp(seen.y, 0, page.height - 1)]
    return {
      x,
      y,
      width: Math.max(1, Math.min(page.width, seen.x + seen.width) - x),
      height: Math.max(1, Math.min(page.height, seen.y + seen.height) - y),
    }
  }

  /** Paints only what differs from the page before. Answers whether that was possible. */
  function paintChanges(page: NotebookPage, old: NotebookPage): boolean {
    const base = options.base()
    if (!painted || !base || isMoving.value || painted.page !== old || needsPaint) return false
    if (painted.zoom !== settings.zoom || painted.origin !== origin.value) return false
    const frameOf = ({ id, width, height, paper: ruling, color, infinite, tapes }: NotebookPage) =>
      JSON.stringify([id, width, height, ruling, color, infinite, tapes])
    if (page.background !== old.background || frameOf(page) !== frameOf(old)) return false
    const [before, after] = [visibleElements(old), visibleElements(page)]
    const [known, kept] = [new Set(before), new Set(after)]
    const gone = before.filter((element) => !kept.has(element))
    const added = after.filter((element) => !known.has(element))
    const [left, stayed] = [
      before.filter((element) => kept.has(element)),
      after.filter((element) => known.has(element)),
    ]
    if (left.some((element, index) => element !== stayed[index])) return false
    const [only] = added
    if (
      !gone.length &&
      added.length === 1 &&
      only?.kind === 'stroke' &&
      only === after.at(-1) &&
      !painted.stale &&
      !dirty
    ) {
      // The canvas still has the transform of its last painting.
      drawNotebookStroke(base.getContext('2d')!, only, painter.ink, page)
    } else if (gone.length + added.length) {
      const reach = (element: NotebookElement) =>
        growBox(elementBounds(element), element.kind === 'stroke' ? element.width + 4 : 8)
      request(unionBoxes([...gone, ...added].map(reach)))
    }
    painted = { ...painted, page }
    return true
  }

  watch(
    () => settings.page,
    (page, old) => {
      // Not for each change: a new record would count as another place, and the whole page would be painted.
      if (page.id !== old.id || isInfiniteBoard(page) !== isInfiniteBoard(old)) origin.value = { x: 0, y: 0 }
      request(!paintChanges(page, old))
    },
    { flush: 'post' },
  )
  watch(
    () => settings.zoom,
    () => {
      if (anchor) applyAnchor()
      else moved()
    },
    { flush: 'sync' },
  )
  watch([size, () => settings.rotation, () => settings.backgroundSampling], () => request(true), { flush: 'post' })

  let observer: ResizeObserver | undefined
  onMounted(() => {
    const viewport = options.viewport()!
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = viewport
      const { value: before } = size
      if (width === before.width && height === before.height) return
      const { width: across, height: down } = paper.value
      size.value = { width, height }
      // Once the device is turned, the middle of a board is still there. A keyboard only covers its foot.
      if (isBoard.value && width && before.width && width !== before.width && height !== before.height) {
        const { x, y } = origin.value
        const half = 2 * settings.zoom
        origin.value = { x: x + (across - paper.value.width) / half, y: y + (down - paper.value.height) / half }
      }
      options.settled()
    }
    observer = new ResizeObserver(measure)
    observer.observe(viewport)
    measure()
  })
  onBeforeUnmount(() => {
    observer?.disconnect()
    clearTimeout(settling)
    cancelAnimationFrame(frame)
  })

  return {
    size,
    origin,
    isBoard,
    paper,
    margin,
    turned: computed(() => turnSize(paper.value, settings.rotation)),
    transform: computed(() => turnTransform(paper.value, settings.rotation)),
    request,
    restore,
    hold,
    release,
    toPage,
    toClient,
    pan,
    followScroll,
    zoomAt,
    focusView,
    viewBounds,
  }
}

export type NoteView = ReturnType<typeof useNoteView>

/** The paper's lines as a background, for what the painted page doesn't reach while a board moves. */
function rulingBackground({ paper, color }: NotebookPage, zoom: number, origin: Point) {
  const cell = rulingPitch(zoom) * zoom
  const thickness = 0.5 * Math.max(1, zoom)
  const line = (angle: string) => `linear-gradient(${angle}, #cdd4df ${thickness}px, transparent ${thickness}px)`
  const radius = 0.8 * Math.max(1, zoom)
  const images = {
    plain: '',
    ruled: line('180deg'),
    grid: `${line('180deg')}, ${line('90deg')}`,
    dotted: `radial-gradient(circle, #c1c9d7 ${radius}px, transparent ${radius}px)`,
  }
  const shift = paper === 'dotted' ? -cell / 2 : 0
  return {
    backgroundColor: color,
    backgroundImage: images[paper],
    backgroundSize: `${cell}px ${cell}px`,
    backgroundPosition: `${-origin.x * zoom + shift}px ${-origin.y * zoom + shift}px`,
  }
}
