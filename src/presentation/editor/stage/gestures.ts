import { computed, type ComputedRef, type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type Box,
  type DrawingElement,
  type Frame,
  frameOf,
  type HandleDirection,
  outerBox,
  resizeFrame,
  scaledInto,
  selectionBounds,
  snappedRotation,
  turnedAround,
} from '@/graphics/shapes'
import {
  followPointer,
  isAlongLine,
  type JoiningLine,
  prepareMoveSnapping,
  resizeGuides,
  screenDistance,
  type SnapGuides,
  type SnapReferences,
  snapMoveTo,
  snapResize,
} from '@/ui/canvas'
import {
  type EditorAction,
  fittingSizes,
  followingConnectors,
  isConnector,
  type PptxDiagramElement,
  type PptxElement,
  type PptxRect,
  type PptxShapeElement,
  type PptxSlide,
  type PptxTableElement,
  withEnds,
} from '../../model'
import type { DeckBinding } from '../deck-binding'
import { type DeckSelection, groupOf, isSelectable } from '../deck-selection'
import type { TextEditing } from '../text/text-editing'
import { type ConnectorEnd, connectorAnchors, endNear } from './connector-ends'
import { cropped } from './crop'
import { diagramLineAt } from './diagram-lines'
import { hitAt, isBlank, isForText, isPicturePlace, type StageHit } from './hit'
import { followLink, isToSlide, linkAt } from './stage-links'
import type { Point, StageView } from './stage-view'
import type { ViewGuides } from './view-guides'

/** What the next drag on the slide draws. */
export type StageTool =
  | { readonly kind: 'text' }
  | { readonly kind: 'shape'; readonly shapeType: string }
  /** Gives the look of one element to the next that is pressed. */
  | {
      readonly kind: 'painter'
      readonly source: PptxElement
      /** The look of letters, for the letters that are drawn over next. */
      readonly letters?: Readonly<Record<string, unknown>>
      readonly isKept?: boolean
    }
  | { readonly kind: 'line'; readonly connectorType: 'straight' | 'elbow' | 'curved'; readonly hasArrow?: boolean }

/** What the pointer does on the slide. */
export interface StageGestures {
  readonly tool: ShallowRef<StageTool | undefined>
  /** So far the selection is being moved. */
  readonly offset: Readonly<ShallowRef<Point | undefined>>
  /** The slide as the gesture would leave it. */
  readonly shownSlide: ComputedRef<PptxSlide | undefined>
  readonly guides: Readonly<Ref<SnapGuides>>
  readonly marquee: Readonly<Ref<Box | undefined>>
  readonly highlight: Readonly<Ref<{ x: number; y: number } | undefined>>
  /** Where lines can hold on, while one is drawn. */
  readonly anchors: Readonly<ShallowRef<readonly Point[]>>
  readonly isSnapping: Ref<boolean>
  press(event: PointerEvent): void
  /** Gives up what is going on. */
  cancel(): void
}

export interface GesturePorts {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly text: TextEditing
  readonly view: StageView
  readonly viewGuides: ViewGuides
  readonly draw: (tool: Exclude<StageTool, { kind: 'painter' }>, box: Box | undefined, at: Point) => void
  /** Gives selected letters another look. */
  readonly styleLetters: (fields: Readonly<Record<string, unknown>>) => void
  /** Puts the caret between the letters there. False beside all words of the selected diagram. */
  readonly typeInDiagram: (at: PointerEvent) => boolean
  /** Fills the selected place. */
  readonly askForPicture: () => void
  readonly drawLine: (tool: Extract<StageTool, { kind: 'line' }>, start: ConnectorEnd, end: ConnectorEnd) => void
}

/** Less than this is a click with an unsteady hand, in pixels on the screen. */
const SLACK = 8
const TOUCH_SLACK = 14
/** So long a click on a link may still become a double click, which means its words. */
const SECOND_CLICK = 300
/** From here on a mouse shows what it would do. */
const SHOWN = 3

/** As snapping knows elements. */
const snapped = (element: PptxElement): DrawingElement =>
  ({
    id: element.id,
    kind: isConnector(element) ? 'connector' : 'shape',
    ...outerBox(frameOf(element)),
  }) as DrawingElement

/** The connectors of a slide, with the elements that they join. */
const joiningLines = ({ elements }: PptxSlide): readonly JoiningLine[] =>
  elements.flatMap((element) => {
    if (element.type !== 'shape' || !element.connector) return []
    const { start, end } = element.connector
    const ends = { ...(start.elementId && { from: start.elementId }), ...(end.elementId && { to: end.elementId }) }
    return [{ ...ends, width: end.x - start.x, height: end.y - start.y }]
  })

/** As a new connector looks until it is in the deck. */
const DRAFT: PptxShapeElement = {
  id: 'connector-draft',
  type: 'shape',
  shapeType: 'line',
  x: 0,
  y: 0,
  width: 0,
  height: 0,
  line: { color: '#172033', width: 2 },
}

function withLine(slide: PptxSlide | undefined, line: PptxShapeElement | undefined): PptxSlide | undefined {
  if (!slide || !line) return slide
  const isNew = line.id === DRAFT.id
  const elements = isNew ? [...slide.elements, line] : slide.elements.map((one) => (one.id === line.id ? line : one))
  return { ...slide, elements }
}

interface ShownFrame extends Frame {
  readonly crop?: PptxRect
  /** Of a table that is made higher or lower. */
  readonly rows?: PptxTableElement['rows']
}

interface Gesture {
  move(point: Point, event: PointerEvent): void
  end(point: Point, event: PointerEvent): void
  /** The pointer never went far. */
  click?(event: PointerEvent): void
  /** Small ways count too, such as those of a line that is drawn. */
  readonly isFine?: boolean
  cancel?(): void
}

export function useStageGestures(ports: GesturePorts): StageGestures {
  const { deck, selection, text, view, viewGuides, draw, drawLine, styleLetters, typeInDiagram, askForPicture } = ports
  const tool = shallowRef<StageTool>()
  const offset = shallowRef<Point>()
  const frames = shallowRef<ReadonlyMap<string, ShownFrame>>()
  const guides = ref<SnapGuides>({})
  const marquee = ref<Box>()
  const highlight = ref<{ x: number; y: number }>()
  /** The connector that is drawn, or whose end is moved. */
  const drawnLine = shallowRef<PptxShapeElement>()
  const anchors = shallowRef<readonly Point[]>([])
  const isSnapping = ref(true)
  let stop = () => {}
  let lastPress: PointerEvent | undefined
  let following: ReturnType<typeof setTimeout> | undefined

  const shownSlide = computed(() => {
    const slide = withLine(selection.slide.value, drawnLine.value)
    const { value: changed } = frames
    const { value: way } = offset
    if (!slide || !(changed || (way && hasConnectors.value))) return slide
    const moving = new Set(way ? free('noMove').map(({ id }) => id) : [])
    const changes = slide.elements.flatMap((element): [PptxElement, PptxElement][] => {
      const frame = changed?.get(element.id)
      if (frame) return [[element, { ...element, ...frame }]]
      return way && moving.has(element.id)
        ? [[element, { ...element, x: element.x + way.x, y: element.y + way.y }]]
        : []
    })
    // What moves is shifted in the page; it is drawn anew only where its size changes.
    const drawn = new Map(changed ? changes : [])
    for (const [before, after] of followingConnectors(slide.elements, changes)) {
      if (!moving.has(before.id) && !changed?.has(before.id)) drawn.set(before, after)
    }
    return drawn.size ? { ...slide, elements: slide.elements.map((element) => drawn.get(element) ?? element) } : slide
  })
  const hasConnectors = computed(
    () => selection.slide.value?.elements.some((one) => one.type === 'shape' && one.connector) === true,
  )
  watch([tool, selection.slide], ([now, slide]) => {
    anchors.value = now?.kind === 'line' && slide ? connectorAnchors(slide) : []
  })

  /** Locked elements stay where they are while the rest of the selection follows the pointer. */
  const free = (...names: readonly ('noMove' | 'noResize' | 'noRotation')[]) =>
    selection.elements.value.filter(({ locks }) => !names.some((name) => locks?.[name]))

  /** What is seen in the places of elements while these are dragged as copies. */
  let originals: readonly HTMLElement[] = []
  function shift(way: Point | undefined, isCopy = false) {
    offset.value = way
    const nodes = free('noMove').flatMap(({ id }) => view.rendered.value?.elementNode(id) ?? [])
    if (!isCopy) {
      for (const original of originals) original.remove()
      originals = []
    } else if (!originals.length) {
      originals = nodes.map((node) => {
        const original = node.cloneNode(true) as HTMLElement
        original.style.translate = ''
        original.inert = true
        node.before(original)
        return original
      })
    }
    for (const node of nodes) node.style.translate = way ? `${way.x}px ${way.y}px` : ''
  }

  function clear() {
    shift(undefined)
    frames.value = undefined
    guides.value = {}
    marquee.value = undefined
    highlight.value = undefined
    drawnLine.value = undefined
    if (tool.value?.kind !== 'line') anchors.value = []
  }

  const size = () => deck.document.value!.slideSize
  const others = () => [
    ...(isSnapping.value ? selection.slide.value!.elements.filter(isSelectable).map(snapped) : []),
    ...viewGuides.snapTargets(),
  ]
  const slideId = () => selection.slide.value!.id
  /** Lines end on the slide. */
  const lineEnd = (places: readonly ConnectorEnd[], { x, y }: Point) => {
    const { width, height } = size()
    const inside = { x: Math.min(width, Math.max(0, x)), y: Math.min(height, Math.max(0, y)) }
    return endNear(places, inside, view.zoom.value / 100)
  }
  /** A text whose frame is changed is typed on where its caret was. */
  let resumeTyping: (() => void) | undefined

  function begin(event: PointerEvent, gesture: Gesture) {
    resumeTyping = undefined
    stop()
    const start = view.toSlide(event)
    const isTouch = event.pointerType === 'touch'
    const finish = () => {
      clear()
      resumeTyping?.()
    }
    stop = followPointer(
      event,
      {
        move: (moved) => gesture.move(view.toSlide(moved), moved),
        release(last, isDrag) {
          if (isDrag && (isTouch || gesture.isFine || screenDistance(last, event) > SLACK)) {
            gesture.end(view.toSlide(last), last)
          } else {
            // What was shown on the way goes back.
            clear()
            gesture.click?.(last)
          }
          finish()
        },
        cancel() {
          gesture.cancel?.()
          finish()
        },
      },
      { surface: view.scroller.value!, slack: isTouch ? TOUCH_SLACK : SHOWN },
    )
    return start
  }

  function move(event: PointerEvent, click: (event: PointerEvent) => void) {
    const moved = free('noMove')
    const moving = new Set(moved.map(({ id }) => id))
    const bounds = selectionBounds(moved.map((element) => outerBox(frameOf(element))))
    const { width, height } = size()
    const isCopying = ({ altKey, ctrlKey, metaKey }: PointerEvent) => altKey || ctrlKey || metaKey
    const prepared: SnapReferences[] = []
    const references = (isCopy: boolean) =>
      (prepared[Number(isCopy)] ??= prepareMoveSnapping(others(), moving, width, height, isCopy))
    const canMove = deck.isEditable.value && bounds !== undefined
    let joins: readonly JoiningLine[] | undefined
    /** Somebody else may move them meanwhile: they stay with the pointer all the same. */
    const fromNow = (way: Point): Point => {
      const now = selection.elements.value.find(({ id }) => moving.has(id))
      const held = moved.find(({ id }) => id === now?.id)
      return held && now ? { x: way.x + held.x - now.x, y: way.y + held.y - now.y } : way
    }
    const start: Point = begin(event, {
      move(point, now) {
        if (!canMove) return
        let [dx, dy] = [point.x - start.x, point.y - start.y]
        joins ??= isSnapping.value ? joiningLines(selection.slide.value!) : []
        const isStraight = now.shiftKey || isAlongLine(joins, moving, dx, dy, view.zoom.value / 100)
        if (isStraight) [dx, dy] = Math.abs(dx) > Math.abs(dy) ? [dx, 0] : [0, dy]
        const snap = snapMoveTo(references(isCopying(now)), bounds, dx, dy, isStraight)
        shift(fromNow({ x: snap.dx, y: snap.dy }), isCopying(now))
        guides.value = {
          ...(!snap.verticalSpacing && snap.vertical !== undefined && { vertical: snap.vertical }),
          ...(!snap.horizontalSpacing && snap.horizontal !== undefined && { horizontal: snap.horizontal }),
          ...(snap.spacingGuides && { spacing: snap.spacingGuides }),
        }
      },
      end(_, last) {
        const { x: dx, y: dy } = offset.value ?? { x: 0, y: 0 }
        if (!dx && !dy) return
        // An empty text goes when the pointer leaves it.
        const elementIds = selection.slide.value!.elements.flatMap(({ id }) => (moving.has(id) ? [id] : []))
        const target = { slideId: slideId(), elementIds }
        if (isCopying(last)) {
          const before = new Set(selection.slide.value!.elements.map(({ id }) => id))
          shift(undefined)
          deck.run([{ type: 'duplicateElements', ...target, offsetX: dx, offsetY: dy }])
          selection.select(selection.slide.value!.elements.filter(({ id }) => !before.has(id)).map(({ id }) => id))
        } else deck.run([{ type: 'nudgeSelection', ...target, dx, dy }])
      },
      click,
    })
  }

  function writeFrames() {
    const { value: changed } = frames
    if (!changed) return
    const elements = Array.from(changed, ([elementId, { x, y, width, height, rotation }]) => ({
      elementId,
      x,
      y,
      width,
      height,
      rotation,
    }))
    const layouts = Array.from(changed).flatMap(([elementId, { rows }]): EditorAction[] => {
      const rowHeights = rows?.map(({ height }) => Math.max(1, height))
      return rowHeights ? [{ type: 'updateTableLayout', slideId: slideId(), elementId, rowHeights }] : []
    })
    const fits = fittingSizes(slideId(), selection.slide.value!.elements, changed)
    deck.run([...layouts, { type: 'updateElementGeometry', slideId: slideId(), elements }, ...fits])
  }

  function resize(event: PointerEvent, direction: HandleDirection) {
    const changesHeight = direction.includes('n') || direction.includes('s')
    const elements = free('noMove', 'noResize').map((element) =>
      changesHeight && element.type === 'table' ? view.withDrawnRows(element) : element,
    )
    if (!elements.length) return
    const before = elements.map((element) => [element.id, frameOf(element)] as const)
    const [only] = elements
    const isSingle = elements.length === 1
    const whole: Frame = isSingle
      ? before[0]![1]
      : { ...selectionBounds(before.map(([, frame]) => outerBox(frame)))!, rotation: 0 }
    const keepsByItself =
      !isSingle || only!.type === 'image' || only!.type === 'media' || only!.locks?.noChangeAspect === true
    const references = others()
    const moving = new Set(elements.map(({ id }) => id))
    const { width: canvasWidth, height: canvasHeight } = size()
    const start: Point = begin(event, {
      move(point, now) {
        const keepsAspect = now.shiftKey !== keepsByItself
        const rules = { keepsAspect, isCentred: now.ctrlKey || now.metaKey }
        let next = resizeFrame(whole, direction, point.x - start.x, point.y - start.y, rules)
        guides.value = {}
        // With Alt sides go exactly where the pointer takes them.
        if (!now.altKey && !rules.isCentred && whole.rotation % 360 === 0) {
          const snap = snapResize({
            bounds: next,
            direction,
            elements: references,
            movingIds: moving,
            canvasWidth,
            canvasHeight,
            snapEnabled: true,
            keepsAspect,
          })
          next = { ...snap.bounds, rotation: whole.rotation }
          guides.value = resizeGuides(snap, next, direction)
        }
        frames.value = new Map(
          elements.map((element, index) => {
            const frame = isSingle ? next : scaledInto(before[index]![1], whole, next)
            if (!changesHeight || element.type !== 'table') return [element.id, frame]
            const rows = element.rows.map((row) => ({ ...row, height: (row.height / element.height) * frame.height }))
            return [element.id, { ...frame, rows }]
          }),
        )
      },
      end: writeFrames,
      click: tapText,
    })
  }

  /** The frame moves over the whole picture, which stays where it is. */
  function crop(event: PointerEvent, direction: HandleDirection) {
    const [element] = selection.elements.value
    if (element?.type !== 'image') return
    let next = cropped(element, direction, 0, 0)
    const start: Point = begin(event, {
      isFine: true,
      move(point) {
        next = cropped(element, direction, point.x - start.x, point.y - start.y)
        frames.value = new Map([[element.id, next]])
      },
      end() {
        const target = { slideId: slideId(), elementId: element.id }
        const { crop: area, ...frame } = next
        deck.run([
          { type: 'updateImageCrop', ...target, crop: area, fillRect: null },
          { type: 'updateElementGeometry', slideId: target.slideId, elements: [{ elementId: element.id, ...frame }] },
        ])
      },
    })
  }

  function rotate(event: PointerEvent) {
    const elements = free('noRotation')
    if (!elements.length) return
    const before = elements.map((element) => [element.id, frameOf(element)] as const)
    const { x, y, width, height } = selectionBounds(
      before.map(([, frame]) => (before.length === 1 ? frame : outerBox(frame))),
    )!
    const middle = { x: x + width / 2, y: y + height / 2 }
    const angle = (point: Point) => (Math.atan2(point.y - middle.y, point.x - middle.x) * 180) / Math.PI
    const own = before.length === 1 ? before[0]![1].rotation : 0
    const start: Point = begin(event, {
      isFine: true,
      move(point, now) {
        const turned = snappedRotation(own + angle(point) - angle(start), now.shiftKey) - own
        frames.value = new Map(before.map(([id, frame]) => [id, turnedAround(frame, middle, turned)]))
      },
      end: writeFrames,
    })
  }

  function reconnect(event: PointerEvent, which: 'start' | 'end') {
    const [element] = selection.elements.value
    if (element?.type !== 'shape' || !element.connector) return
    const { start, end } = element.connector
    const fixed = which === 'start' ? end : start
    let found: ConnectorEnd = { x: fixed.x, y: fixed.y }
    const places = connectorAnchors(selection.slide.value!, element.id)
    begin(event, {
      isFine: true,
      move(point) {
        anchors.value = places
        found = lineEnd(places, point)
        highlight.value = found.elementId ? { x: found.x, y: found.y } : undefined
        const [from, to] = which === 'start' ? [found, fixed] : [fixed, found]
        drawnLine.value = withEnds(element, from, to, element.connector!.type, selection.slide.value!.elements)
      },
      end() {
        deck.run([{ type: 'updateConnector', slideId: slideId(), elementId: element.id, [which]: found }])
      },
    })
  }

  /** From letter to letter, or the word that is clicked. */
  function paintLetters(event: PointerEvent, { element, cell }: StageHit, fields: Readonly<Record<string, unknown>>) {
    selection.select([element.id])
    typeInto(element, event, cell)
    begin(event, {
      isFine: true,
      move: (_, moved) => text.extendTo(moved),
      end: () => finish(),
      click: () => finish(),
    })
    const finish = () => {
      text.selectWord()
      styleLetters(fields)
      // Kept at hand, it goes on to other letters of the same text.
      if (tool.value) text.end()
    }
  }

  function paint(event: PointerEvent, { source, letters, isKept }: Extract<StageTool, { kind: 'painter' }>) {
    const hit = hitAt(view.sheet.value!, selection.slide.value!, event)
    if (!isKept || !hit) tool.value = undefined
    if (!hit) return
    if (letters && (hit.cell || hit.element.type === 'text')) return paintLetters(event, hit, letters)
    selection.select([hit.element.id])
    const targetElementIds = selection.unlocked.value.map(({ id }) => id)
    if (!targetElementIds.length) return
    deck.run([{ type: 'applyElementFormat', slideId: slideId(), sourceElement: source, targetElementIds }])
  }

  function drawNew(event: PointerEvent, chosen: Exclude<StageTool, { kind: 'painter' }>) {
    if (chosen.kind === 'line') {
      const at = view.toSlide(event)
      const places = connectorAnchors(selection.slide.value!)
      const from = lineEnd(places, at)
      // Lines go to other shapes than the one that they come from.
      const others = places.filter(({ elementId }) => elementId !== from.elementId)
      let to: ConnectorEnd = from
      begin(event, {
        move(point, now) {
          to = lineEnd(others, point)
          if (now.shiftKey && !to.elementId) {
            const isFlat = Math.abs(to.x - from.x) > Math.abs(to.y - from.y)
            to = isFlat ? { x: to.x, y: from.y } : { x: from.x, y: to.y }
          }
          highlight.value = to.elementId ? { x: to.x, y: to.y } : undefined
          drawnLine.value = withEnds(DRAFT, from, to, chosen.connectorType, selection.slide.value!.elements)
        },
        end: () => drawLine(chosen, from, to),
        click: () => drawLine(chosen, { x: at.x, y: at.y }, { x: at.x + 160, y: at.y }),
      })
      return
    }
    const start: Point = begin(event, {
      move(point, now) {
        const [wide, high] = [point.x - start.x, point.y - start.y]
        const side = Math.max(Math.abs(wide), Math.abs(high))
        const [width, height] = now.shiftKey ? [side, side] : [Math.abs(wide), Math.abs(high)]
        marquee.value = {
          x: wide < 0 ? start.x - width : start.x,
          y: high < 0 ? start.y - height : start.y,
          width,
          height,
        }
      },
      end: () => draw(chosen, marquee.value, start),
      click: () => draw(chosen, undefined, start),
    })
  }

  function mark(event: PointerEvent) {
    const { value: atFirst } = selection.elementIds
    const before = event.shiftKey || event.ctrlKey || event.metaKey ? atFirst : []
    const choose = (ids: readonly string[]) => ids.join() !== selection.elementIds.value.join() && selection.select(ids)
    const start: Point = begin(event, {
      move(point) {
        const [x, y] = [Math.min(start.x, point.x), Math.min(start.y, point.y)]
        const [width, height] = [Math.abs(point.x - start.x), Math.abs(point.y - start.y)]
        marquee.value = { x, y, width, height }
        const inside = selection.slide.value!.elements.filter((element) => {
          const box = outerBox(frameOf(element))
          const isAcross = box.x >= x && box.x + box.width <= x + width
          return isSelectable(element) && isAcross && box.y >= y && box.y + box.height <= y + height
        })
        choose([...new Set([...before, ...inside.map(({ id }) => id)])])
      },
      end() {},
      click: () => (before.length ? choose(before) : selection.clear()),
      cancel: () => choose(atFirst),
    })
  }

  /** What a drag selects that begins in a cell: its words, by `selectWords`, and cells as soon as it leaves that one. */
  function selectFrom(
    elementId: string,
    { row, column }: NonNullable<StageHit['cell']>,
    { left, right, top, bottom }: DOMRect,
    selectWords: (now: PointerEvent) => void = () => {},
  ): (now: PointerEvent) => void {
    let isBeyond = false
    return (now) => {
      const { clientX: x, clientY: y } = now
      if (!isBeyond && x >= left && x <= right && y >= top && y <= bottom) return selectWords(now)
      if (!isBeyond) {
        text.end()
        text.focus()
        selection.selectCells(elementId, row, column)
        isBeyond = true
      }
      const hit = hitAt(view.sheet.value!, selection.slide.value!, now)
      if (hit?.element.id !== elementId || !hit.cell) return
      selection.selectCells(elementId, hit.cell.row, hit.cell.column, { extends: true })
    }
  }

  /** Over a table a drag selects words or cells, and a click types. */
  function choose(event: PointerEvent, { element, cell }: StageHit, follow: (() => void) | undefined) {
    const { row, column } = cell!
    const drawn = view.rendered.value?.elementNode(element.id)
    const box = drawn?.querySelector(`td[data-row="${row}"][data-column="${column}"]`)?.getBoundingClientRect()
    const select = selectFrom(element.id, cell!, box ?? new DOMRect(), (now) => {
      if (!text.place.value) typeInto(element, event, cell)
      text.extendTo(now)
    })
    begin(event, {
      isFine: true,
      move: (_, now) => select(now),
      end() {},
      click: follow ?? ((last) => typeInto(element, last, cell)),
    })
  }

  /** The same in the cell that is typed in, where the browser selects the words. */
  function chooseBeyond({ pointerId, pointerType }: PointerEvent, node: Element) {
    const { elementId = '', cell } = text.place.value ?? {}
    const box = node.closest('td')?.getBoundingClientRect()
    if (!cell || !box || pointerType === 'touch') return
    const ended = new AbortController()
    const { signal } = ended
    const select = selectFrom(elementId, cell, box)
    document.addEventListener('pointermove', (now) => now.pointerId === pointerId && select(now), { signal })
    for (const end of ['pointerup', 'pointercancel']) document.addEventListener(end, () => ended.abort(), { signal })
  }

  function typeInto(element: PptxElement, at: PointerEvent, cell?: StageHit['cell']) {
    if (isPicturePlace(element) && deck.isEditable.value) return askForPicture()
    if (cell) selection.selectCells(element.id, cell.row, cell.column)
    text.begin({ slideId: slideId(), elementId: element.id, ...(cell && { cell }) }, at)
  }

  /** On its letters one types, as in other texts; beside them the shape is chosen as a whole. */
  function chooseNode({ id, diagram }: PptxDiagramElement, at: PointerEvent) {
    if (typeInDiagram(at)) return
    const drawn = view.rendered.value?.elementNode(id)
    selection.selectDiagramNode(drawn && diagram && diagramLineAt(diagram, drawn, at)?.node.id)
  }

  /**
   * Close to the frame of something selected: there it is moved, even while its text has the caret. Beside the line itself,
   * letters and cells come first, and so do the words of another text just outside of the frame.
   */
  function isOnEdge(event: PointerEvent, point: Point, selected = selection.elements.value): boolean {
    const reach = 6 / (view.zoom.value / 100)
    const isWithin = ({ id, x, y, width, height }: PptxElement, margin: number) => {
      // Rows may be higher than their records say.
      const bottom = y + (view.rendered.value?.elementNode(id)?.querySelector('table')?.offsetHeight ?? height)
      return point.x > x - margin && point.x < x + width + margin && point.y > y - margin && point.y < bottom + margin
    }
    const near = selected.filter(
      (element) =>
        !element.rotation &&
        (element.type === 'text' || element.type === 'table') &&
        isWithin(element, reach) &&
        !isWithin(element, -reach),
    )
    if (!near.length) return false
    // A finger takes the frame, and its tap means the text all the same.
    const isTouch = event.pointerType === 'touch'
    if (!isTouch && near.some((element) => element.type === 'table' && isWithin(element, -reach / 3))) return false
    const isOnLine = near.some((element) => isWithin(element, reach / 3) && !isWithin(element, -reach / 3))
    const hit = hitAt(view.sheet.value!, selection.slide.value!, event)
    if (hit && selected.includes(hit.element)) return isTouch || isOnLine || !hit.isLetter || hit.cell !== undefined
    return isOnLine || near.some((element) => isWithin(element, 0)) || !hit?.isText || isBlank(hit.element)
  }

  /** On an object that lies over the text that is typed in, whose copy takes the pointer. */
  function isOverTyped(event: PointerEvent): boolean {
    const slide = selection.slide.value!
    const typed = slide.elements.findIndex(({ id }) => id === text.place.value?.elementId)
    return hitAt(view.sheet.value!, { ...slide, elements: slide.elements.slice(typed + 1) }, event)?.isSolid === true
  }

  /** Under a finger, frame and handles may cover a small text as a whole; a tap still means the text. */
  function tapText(event: PointerEvent) {
    const hit = event.pointerType === 'touch' && hitAt(view.sheet.value!, selection.slide.value!, event)
    if (hit && (hit.cell || hit.element.type === 'text')) typeInto(hit.element, event, hit.cell)
  }

  function press(event: PointerEvent) {
    const wasFollowing = following !== undefined
    clearTimeout(following)
    following = undefined
    const { value: slide } = selection.slide
    const node = event.target as Element
    if (event.button > 0 || !slide || slide.loadError || !view.sheet.value) return
    const handle = node.closest<HTMLElement>(
      '[data-editor-resize-handle], [data-editor-rotate-handle], [data-editor-connector-handle], [data-editor-crop-handle]',
    )
    const point = view.toSlide(event)
    const isTyping = node.closest('[data-editor-editing]') !== null && !isOverTyped(event)
    // The first press of a double click has put a frame around the text that the second one is about.
    const isSecond =
      lastPress && event.timeStamp - lastPress.timeStamp < 500 && screenDistance(event, lastPress) < SLACK
    lastPress = event
    const isAtEdge = !(isTyping && isSecond) && isOnEdge(event, point)
    if (!handle && !isAtEdge && isTyping) return chooseBeyond(event, node)
    event.preventDefault()
    if (deck.isEditable.value && handle) {
      const { editorResizeHandle, editorConnectorHandle, editorCropHandle } = handle.dataset
      const [{ value: place }, { value: caret }] = [text.place, text.range]
      text.end()
      // The next keys are for the slide, whatever had them before.
      view.scroller.value?.focus({ preventScroll: true })
      if (editorResizeHandle) resize(event, editorResizeHandle as HandleDirection)
      else if (editorCropHandle) crop(event, editorCropHandle as HandleDirection)
      else if (editorConnectorHandle) reconnect(event, editorConnectorHandle as 'start' | 'end')
      else rotate(event)
      if (place && caret) resumeTyping = () => text.begin(place, caret)
      return
    }
    const editedId = text.place.value?.elementId
    text.end()
    view.scroller.value?.focus({ preventScroll: true })
    if (tool.value?.kind === 'painter') return paint(event, tool.value)
    if (tool.value && deck.isEditable.value) return drawNew(event, tool.value)
    const hit = hitAt(view.sheet.value, slide, event)
    const { value: selected } = selection.elementIds
    // Of several selected objects a click means one, however small they are.
    if (isAtEdge && !(hit && selected.length > 1 && selected.includes(hit.element.id))) {
      // A table's frame means all of it.
      if (selection.cells.value) selection.select([selection.table.value!.id])
      return move(event, tapText)
    }
    if (!hit) return event.pointerType === 'touch' ? tapAway(event) : mark(event)
    const { element } = hit
    const wasSelected = selected.includes(element.id)
    const wasAlone = wasSelected && selected.length === 1
    // Shapes without text are typed into after a double click.
    const takesSecondClick = wasAlone && (event.pointerType === 'touch' || !isBlank(element) || isForText(element))
    // The room below a list is where it goes on.
    const isWriting = hit.isText || isForText(element)
    const hasControl = event.ctrlKey || event.metaKey
    const link = linkAt(view.sheet.value, event)
    // Who is at work on a text means its words, not where they lead. A first click on a cell selects nothing yet.
    const meansWords = wasSelected || (isSecond && wasFollowing)
    const isFollowed = link && (hasControl || !deck.isEditable.value || (isToSlide(link) && !meansWords))
    const go = isFollowed && (() => followLink(link, deck, selection))
    const goLater = () => {
      following = setTimeout(() => {
        following = undefined
        if (go) go()
      }, SECOND_CLICK)
    }
    const follow = go && (hasControl || !deck.isEditable.value ? go : goLater)
    if (hasControl && !event.shiftKey && !wasSelected) {
      // Dragged with Ctrl it is copied, without what happens to be selected; a click adds it to that.
      const drag = () => {
        selection.select([element.id])
        move(event, () => {})
      }
      return void begin(event, { move: drag, end() {}, click: follow || (() => selection.toggle(element.id)) })
    }
    if (event.shiftKey || hasControl) {
      if (!wasSelected) selection.toggle(element.id)
      return move(event, follow || (() => wasSelected && selection.toggle(element.id)))
    }
    if (event.pointerType === 'touch' && !wasSelected) {
      // The finger may scroll; only a tap selects. What asks for text gets it at once.
      const asksForText = deck.isEditable.value && isBlank(element) && isForText(element)
      const tap = (last: PointerEvent) => {
        selection.select([element.id])
        if (asksForText) typeInto(element, last)
      }
      begin(event, { move() {}, end() {}, click: follow || tap })
      return
    }
    // Around the words that are typed at, a drag selects them, too; the frame moves the text.
    if (editedId === element.id && !hit.cell && isForText(element) && event.pointerType !== 'touch') {
      const select = (now: PointerEvent) => {
        if (!text.place.value) typeInto(element, event)
        text.extendTo(now)
      }
      begin(event, {
        isFine: true,
        move: (_, now) => select(now),
        end() {},
        click: follow || ((last) => typeInto(element, last)),
      })
      return
    }
    // A finger moves a whole table, as it does other objects, and chooses cells from one that is chosen.
    const movesTable = event.pointerType === 'touch' && !selection.cells.value
    const isApart = !wasSelected && groupOf(element) === undefined && !isOnEdge(event, point, [element])
    if (hit.cell && (wasAlone || isApart) && !movesTable) return choose(event, hit, follow || undefined)
    const [chosen, ...others] = selection.elements.value
    const group = groupOf(element)
    // Who is at work inside a group stays there.
    const single = group !== undefined && chosen !== undefined && others.length === 0 && groupOf(chosen) === group
    if (!wasSelected) selection.select([element.id], { single })
    move(event, (last) => {
      if (follow) return follow()
      const isMember = groupOf(element) !== undefined && selection.elementIds.value.length > 1
      if (isMember && !wasSelected) return
      if (wasSelected && !wasAlone) selection.select([element.id], { single: isMember })
      // Beside its words, a member of a group is chosen as a whole.
      if (isMember && !hit.isText) return
      if (wasAlone && element.type === 'diagram') chooseNode(element, last)
      else if (hit.cell || (element.type === 'text' && (isWriting || editedId === element.id || takesSecondClick))) {
        typeInto(element, last, hit.cell)
      }
    })
  }

  const tapAway = (event: PointerEvent) => void begin(event, { move() {}, end() {}, click: () => selection.clear() })

  return {
    tool,
    offset,
    shownSlide,
    guides,
    marquee,
    highlight,
    anchors,
    isSnapping,
    press,
    cancel() {
      stop()
      tool.value = undefined
    },
  }
}
