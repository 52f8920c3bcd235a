/*
 * Pointer events enter through `down`, `move`, `up` and `lose`, and become a pan, a pinch or the
 * one running gesture. `down` registers a pointer and `start` or `grab` builds the gesture; `move`
 * feeds its samples to `follow`, and `up` hands the result to `report`, which emits the change for
 * the owner to apply. The page itself is not edited here. Pointer places are client pixels,
 * gestures hold page points, and distances meant for the screen are divided by the zoom. What
 * `begin` announces, `end` must close, and the same goes for `hold` and `release` of the view.
 */
import {
  type Box,
  clamp,
  connectorAnchor,
  connectorArrowPoints,
  type ConnectorSide,
  elementBounds,
  elementsBounds,
  growBox,
  isConnectableShape,
  isConnector,
  isInfiniteBoard,
  lassoSelect,
  nearestConnectorSide,
  newNotebookId,
  PathEraser,
  type Point,
  pointInRect,
  pointsBounds,
  rectsIntersect,
  shapeStrokePoints,
  snapSelectionMove,
  snapToGrid,
  strokeHitTest,
  type StrokePoint,
  type TextElement,
  visibleElements,
} from '../model'
import type { NoteCanvasEvents, NoteCanvasSettings, NoteTool } from './canvas-props'
import {
  type Corner,
  type DrawingKind,
  elementAt,
  eraserWidthOf,
  followingConnectors,
  type Gesture,
  newStroke,
  selectedElements,
  selectionBox,
  shapeAt,
} from './gesture'
import type { NoteView } from './note-view'
import { SimulatedPressure } from './simulated-pressure'

/**
 * The latest place in client pixels. `move` changes the object itself, so whoever needs an earlier
 * place has to copy it.
 */
interface Pointer {
  x: number
  y: number
  readonly type: string
}

/** A finger that moves the view, from where the view has followed it. */
interface Pan {
  readonly pointer: number
  x: number
  y: number
  hasLeft: boolean
}

/**
 * Apart from `hasLeft`, this is fixed when the two fingers meet. `movePinch` measures from there
 * and not from the last event, so rounding can't add up.
 */
interface Pinch {
  readonly ids: readonly [number, number]
  readonly from: readonly [Point, Point]
  hasLeft: boolean
  readonly distance: number
  readonly zoom: number
  readonly world: Point
}

type Emit = <Name extends keyof NoteCanvasEvents>(name: Name, ...values: NoteCanvasEvents[Name]) => void

/**
 * Ink that has this many points takes no more, but is still added when the pointer lifts.
 */
const MOST_POINTS = 50_000
/** Ink may reach so far beyond what an element measures. */
const REACH = 30
const NOTHING: ReadonlySet<string> = new Set()
/**
 * Milliseconds until a resting pointer opens the quick tools.
 */
const HOLD_TIME = 650
/** Pixels that a resting pointer may tremble. */
const HOLD_REACH = 5
/** Pixels that a finger may slip during a tap, and a hand that lies down to write. */
const SLIP = 10
/** Pixels by which an arrow's end may miss a shape. */
const AIM = 16
/**
 * The bit in `buttons` that tells of a pen's eraser end.
 */
const ERASER_BUTTON = 32

const isDrawing = (kind: string): kind is DrawingKind =>
  ['pen', 'highlighter', 'line', 'rectangle', 'ellipse'].includes(kind)
const isShape = (kind: string) => ['line', 'rectangle', 'ellipse'].includes(kind)
/**
 * Compares client pixels, so the allowance is the same at every zoom.
 */
const isSlip = (from: Point, to: Point) => Math.hypot(to.x - from.x, to.y - from.y) <= SLIP

/**
 * Turns what pens, fingers and mice do on a page into gestures, one at a time, and reports each when it ends. A finger
 * pans unless it is allowed to draw, and a text needs a tap of it; two fingers move and zoom the view; a pen on the
 * screen silences all fingers.
 */
export class InkInput {
  /**
   * While this is set, `grab` does nothing and `down` turns other pointers away, except that a
   * second finger or a pen takes back what a finger began.
   */
  gesture: Gesture | undefined
  /** Where a hovering pointer shows the eraser. */
  hover: Point | undefined
  /**
   * Pressed pointers that `down` or `grab` accepted. One that isn't in here can do no more than
   * hover, and its lifting is ignored.
   */
  private readonly pointers = new Map<number, Pointer>()
  private pinch: Pinch | undefined
  private pan: Pan | undefined
  private holdTimer: ReturnType<typeof setTimeout> | undefined
  /**
   * Client pixels of the press while a hold is armed or open, and undefined once the pointer has
   * left it.
   */
  private holdPlace: Point | undefined
  /** The quick tools are open, and the pointer is still where it went down. */
  private isResting = false
  /** A press that closed a panel, until it goes anywhere. */
  private closing: PointerEvent | undefined
  /** Where a finger pressed to write a text, until it moves the view instead. */
  private textTap: { readonly pointer: number; readonly at: Point } | undefined

  /**
   * The settings are read anew at each step, also in the middle of a gesture. The owner has to
   * keep this same object up to date, for instance after a `select` event.
   */
  constructor(
    private readonly settings: Readonly<NoteCanvasSettings>,
    private readonly view: NoteView,
    private readonly emit: Emit,
    private readonly viewport: () => HTMLElement | null,
  ) {}

  /** Ids that are hidden while the gesture shows them in another place, or has erased them. */
  omitted(): ReadonlySet<string> {
    const { gesture, settings } = this
    if (gesture?.kind === 'eraser') return gesture.erased
    // A move that still counts as a press leaves its elements where they are. A resize hides them
    // from the start.
    const isMoving = gesture?.kind === 'resize' || (gesture?.kind === 'move' && gesture.hasLeft)
    if (!isMoving) return NOTHING
    const selected = new Set(settings.selected)
    return new Set([...selected, ...followingConnectors(settings).map(({ id }) => id)])
  }

  /**
   * Asks for a redraw of the place that the selection and its arrows leave. Without it their old
   * picture could stay there, as later requests needn't cover that area.
   */
  private hideSelection(): void {
    const moving = elementsBounds([...selectedElements(this.settings), ...followingConnectors(this.settings)])
    if (moving) this.view.request(growBox(moving, REACH))
  }

  /** A press beside an open panel closes that. It writes and erases only what it does on its way. */
  closesPanel(press: PointerEvent): void {
    // Has to be called before `down` and with the same event object, since `down` forgets any
    // other press.
    this.closing = press
  }

  down(event: PointerEvent): void {
    const { settings, view } = this
    if (this.closing !== event) this.closing = undefined
    const { pointerId, pointerType, clientX, clientY } = event
    // Some events tell of the eraser end by `button`, others by the bit in `buttons`, so either
    // will do. It wins over the chosen tool.
    const isEraserEnd = event.button === 5 || (pointerType === 'pen' && (event.buttons & ERASER_BUTTON) !== 0)
    if (event.button !== 0 && !isEraserEnd && !(pointerType === 'mouse' && event.button === 1)) return
    // The finger isn't registered, so its later moves and its lifting are ignored too, even if the
    // pen lifts first.
    if (pointerType === 'touch' && [...this.pointers.values()].some(({ type }) => type === 'pen')) return
    // A finger's press may have changed the selection. What `dropTouches` returns is the selection
    // from before it, so the pen needn't wait until the settings have taken in the `select` event.
    const selected = pointerType === 'pen' ? this.dropTouches() : settings.selected
    this.viewport()?.focus({ preventScroll: true })
    const surface = event.currentTarget as Element
    // Keeps the moves and the lifting coming to this surface when the pointer leaves it.
    surface.setPointerCapture(pointerId)
    this.pointers.set(pointerId, { x: clientX, y: clientY, type: pointerType })

    if (pointerType === 'touch' && this.touches().length > 1) {
      this.textTap = undefined
      // A third finger is registered but leaves a running pinch as it is. For the second one,
      // whatever the first began is dropped before the pinch reads the view.
      if (!this.pinch) {
        this.takeBack()
        this.endPan()
        this.startPinch()
      }
      return
    }
    // Another pointer is already at work. This one is forgotten again, so that neither its moves
    // nor its lifting touch the gesture.
    if (this.gesture) {
      this.pointers.delete(pointerId)
      return
    }
    const tool: NoteTool = isEraserEnd ? 'eraser' : settings.tool
    const isFingerText = pointerType === 'touch' && tool === 'text' && !settings.readonly
    if (isFingerText) this.textTap = { pointer: pointerId, at: this.pointOf(event) }
    // A finger with the text tool starts as a pan as well. `up` opens the text if the finger
    // hasn't slipped too far by then.
    const isFingerPan = isFingerText || (pointerType === 'touch' && !settings.fingerDraw)
    if (settings.readonly || tool === 'hand' || isFingerPan || event.button === 1) {
      // A mouse or a pen moves the view from the first pixel. A finger must leave its slip first.
      this.pan = { pointer: pointerId, x: clientX, y: clientY, hasLeft: pointerType !== 'touch' }
      view.hold()
      return
    }
    this.start(event, tool, selected)
  }

  /**
   * Where there is no text, the event carries undefined in its place.
   */
  private openText(point: Point): void {
    const text = visibleElements(this.settings.page).find(
      (element): element is TextElement => element.kind === 'text' && pointInRect(point, elementBounds(element)),
    )
    this.emit('text', point, text)
  }

  /** A double click opens the text that its first press chose. */
  openChosen({ clientX: x, clientY: y }: MouseEvent): void {
    const { page, tool, zoom, readonly } = this.settings
    const point = this.view.toPage({ x, y })
    const found = elementAt(page, point, 5 / zoom)
    if (readonly || tool !== 'lasso' || found?.kind !== 'text') return
    // Clears the selection that the first press made, before the text opens.
    this.emit('select', [])
    this.emit('text', point, found)
  }

  private start(event: PointerEvent, tool: NoteTool, selected: readonly string[]): void {
    const { settings, emit } = this
    const { page, zoom } = settings
    const { pointerId: pointer, pointerType } = event
    let point = this.pointOf(event)
    if (isShape(tool) && settings.snapGrid && !event.altKey) point = { ...point, ...onGrid(point) }
    // A text opens at the press and has no gesture, so the pointer is forgotten at once.
    if (tool === 'text') {
      this.pointers.delete(pointer)
      this.openText(point)
      return
    }
    let kind: Gesture['kind'] = tool as Gesture['kind']
    let isBetween = false
    if (tool === 'lasso') {
      const found = elementAt(page, point, 5 / zoom)
      if (found && !selected.includes(found.id)) emit('select', [found.id])
      // An arrow can be selected but not dragged. The pointer stays registered without a gesture
      // until it lifts.
      if (found && isConnector(found)) return
      // Arrows don't count here, as their boxes would widen the frame beyond the elements that can
      // be dragged.
      const moving = selectedElements({ page, selected }).filter((element) => !isConnector(element))
      const isOn = !!found || moving.some((element) => pointInRect(point, elementBounds(element)))
      const box = elementsBounds(moving)
      // With elements at 0 to 10 and 90 to 100, a press at 50 is between them: dragged it moves
      // both, lifted in place it drops the selection.
      isBetween = !isOn && !!box && pointInRect(point, box)
      if (isOn || isBetween) kind = 'move'
    }
    // `selected` keeps what was selected before the press, so that `takeBack` can restore it after
    // the events above and below have changed it.
    const gesture: Gesture = {
      pointer,
      pointerType,
      kind,
      origin: point,
      last: point,
      points: [point],
      erased: new Set(),
      guides: [],
      selected,
      isBetween,
    }
    if (kind === 'eraser') {
      if (settings.eraserMode === 'path') {
        gesture.eraser = new PathEraser(visibleElements(page), eraserWidthOf(settings))
        // From the point to itself, so that a press without any move erases too.
        this.erasePath(gesture, point, point)
      } else this.eraseAt(gesture, point)
    } else if (isDrawing(kind)) {
      gesture.stroke = newStroke(settings, kind, pointerType, [point])
      // A finger has no pressure of its own here, so one is made up from its way and the time
      // stamps, if the stroke wants any.
      if (gesture.stroke.pressure && pointerType === 'touch') {
        gesture.simulated = new SimulatedPressure(point, event.timeStamp)
      }
    }
    if (kind !== 'move') emit('select', [])
    this.begin(gesture)
    this.armHold(event, kind)
  }

  /** Begins to size the selection by one of its corners, or to draw an arrow from one of its sides. */
  grab(event: PointerEvent, handle: { readonly corner: Corner } | { readonly side: ConnectorSide }): void {
    const { settings } = this
    const box = selectionBox(settings)
    if (settings.readonly || !box || this.gesture || event.button !== 0) return
    // If this press went on to `down`, that would find the new gesture, take the pointer for a
    // second one and forget it. The gesture would then get no more moves.
    event.stopPropagation()
    event.preventDefault()
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
    const { pointerId: pointer, pointerType, clientX, clientY } = event
    this.pointers.set(pointer, { x: clientX, y: clientY, type: pointerType })
    const point = this.pointOf(event)
    // `selected` is left out: a grab keeps the selection, so there is none to give back.
    const common = { pointer, pointerType, last: point, points: [point], erased: new Set<string>(), guides: [] }
    if ('corner' in handle) {
      this.begin({ ...common, kind: 'resize', origin: point, corner: handle.corner })
      return
    }
    const [source] = selectedElements(settings)
    // An arrow starts at the first selected element. If that can't hold one, the pointer is
    // released from the map, as no gesture will follow.
    if (!isConnectableShape(source)) {
      this.pointers.delete(pointer)
      return
    }
    // The arrow begins at the anchor of the side, not where the handle was pressed.
    const origin = connectorAnchor(source, handle.side)
    const { id, width, color } = source
    this.begin({
      ...common,
      kind: 'connect',
      origin,
      source: { id, side: handle.side },
      stroke: {
        id: newNotebookId(),
        kind: 'stroke',
        tool: 'pen',
        width,
        color,
        opacity: 1,
        pressure: false,
        points: connectorArrowPoints(origin, point),
      },
    })
  }

  move(event: PointerEvent): void {
    const { settings, view, gesture, pan } = this
    const { pointerId, clientX, clientY } = event
    const pointer = this.pointers.get(pointerId)
    if (!pointer) {
      // Of the pointers that aren't pressed, just a pen or mouse with the eraser tool needs a
      // preview.
      if (settings.tool !== 'eraser' || settings.readonly || event.pointerType === 'touch') return
      this.hover = this.pointOf(event)
      view.request()
      return
    }
    pointer.x = clientX
    pointer.y = clientY
    // Comes before the pan and the gesture, as two fingers take precedence over both.
    if (this.pinch && this.touches().length > 1) {
      this.movePinch()
      return
    }
    if (pan?.pointer === pointerId) {
      // `pan` keeps the place of the press meanwhile, so the first step that counts makes up for
      // the whole way.
      if (!pan.hasLeft && isSlip(pan, pointer)) return
      this.textTap = undefined
      const way = { x: pan.x - clientX, y: pan.y - clientY }
      Object.assign(pan, { x: clientX, y: clientY, hasLeft: true })
      // A board is moved by the view itself, other pages by scrolling their container.
      if (view.isBoard.value) view.pan(way)
      else this.viewport()?.scrollBy(way.x, way.y)
      return
    }
    if (gesture?.pointer !== pointerId) return
    // Browsers bundle several samples into one move. Where the method is missing or its list is
    // empty, the event itself is the one sample.
    const samples = event.getCoalescedEvents?.() ?? []
    for (const sample of samples.length ? samples : [event]) {
      this.leavePress(sample)
      this.follow(gesture, sample)
    }
    view.request()
  }

  /** Ink is more than a tap as soon as it has left where it began, also if all of a loop arrives at once. */
  private leavePress({ clientX, clientY }: PointerEvent): void {
    const { closing, holdPlace } = this
    // Once this is cleared, `up` reports the gesture instead of dropping it as a mere click beside
    // the panel.
    if (closing && Math.hypot(clientX - closing.clientX, clientY - closing.clientY) > HOLD_REACH) {
      this.closing = undefined
    }
    if (holdPlace && Math.hypot(clientX - holdPlace.x, clientY - holdPlace.y) > HOLD_REACH) this.disarmHold()
  }

  private follow(gesture: Gesture, event: PointerEvent): void {
    const { settings } = this
    const { kind, origin } = gesture
    let point = this.pointOf(event)
    // Must see each sample in order, since it goes by the points and times one after another.
    if (gesture.simulated) point = { ...point, pressure: gesture.simulated.sample(point, event.timeStamp) }
    // The Alt key suspends snapping for as long as it is held.
    const snaps = settings.snapGrid && !event.altKey
    if (kind === 'move') {
      this.followMove(gesture, point, event.altKey)
      return
    }
    if (kind === 'resize') {
      // No box yet means that this is the first step, when the old place has to be redrawn.
      if (!gesture.box) this.hideSelection()
      gesture.box = this.resizedBox(gesture.corner!, point, event.shiftKey)
      return
    }
    if (kind === 'connect') {
      // The aim is 16 pixels on the screen, which at zoom 2 are 8 page points. The shape where the
      // arrow starts is left out.
      const target = shapeAt(settings.page, point, AIM / settings.zoom, gesture.source!.id)
      const end = target
        ? connectorAnchor(target, nearestConnectorSide(target, point))
        : snaps
          ? onGrid(point)
          : { x: point.x, y: point.y }
      gesture.target = target?.id
      gesture.guides = target ? edgesOf(elementBounds(target)) : []
      // `report` takes the arrow's end from here, so it has to be the snapped end and not the
      // pointer's place.
      gesture.last = end
      gesture.stroke = { ...gesture.stroke!, points: connectorArrowPoints(origin, end) }
      return
    }
    if (isShape(kind) && snaps) point = { ...point, ...onGrid(point) }
    gesture.last = point
    // For an eraser this is its last place. For a shape it stays the first point, as its outline
    // is made from `origin`.
    const previous = gesture.points.at(-1)!
    const way = Math.hypot(point.x - previous.x, point.y - previous.y)
    if (kind === 'eraser') {
      if (gesture.eraser) this.erasePath(gesture, previous, point)
      else {
        // Steps no longer than the eraser is wide leave no gap on a fast stroke: a way of 30 with
        // a width of 12 gives 3 steps of 10. Without any way there are 0 steps and the point
        // itself is tried once.
        const steps = Math.ceil(way / Math.max(1, eraserWidthOf(settings)))
        for (let step = 0; step <= steps; step++) {
          const share = steps ? step / steps : 1
          const at = { x: previous.x + (point.x - previous.x) * share, y: previous.y + (point.y - previous.y) * share }
          this.eraseAt(gesture, at)
        }
      }
      // The eraser needs nothing but the place it goes on from.
      gesture.points = [point]
    } else if (kind === 'line' || kind === 'rectangle' || kind === 'ellipse') {
      gesture.stroke = { ...gesture.stroke!, points: shapeStrokePoints(kind, origin, point) }
    } else if (way >= 0.25 && gesture.points.length < MOST_POINTS) gesture.points.push(point)
  }

  private followMove(gesture: Gesture, point: Point, isFree: boolean): void {
    const { page, zoom, selected, snapGrid, alignGuides } = this.settings
    const { origin } = gesture
    // The whole way since the press, not since the last event, so snapping at one step doesn't
    // shift the next.
    const delta = { x: point.x - origin.x, y: point.y - origin.y }
    if (!gesture.hasLeft) {
      // Until then `last` stays at `origin`, so a press on an element reports a move of 0, 0.
      if (Math.hypot(delta.x, delta.y) <= 3 / zoom) return
      gesture.hasLeft = true
      this.hideSelection()
    }
    const rules = { threshold: 6 / zoom, grid: snapGrid && !isFree, guides: alignGuides && !isFree }
    const { dx, dy, guides } = snapSelectionMove(page, new Set(selected), delta, rules)
    // Holds the snapped way, which `report` gets back by subtracting `origin`.
    gesture.last = { x: origin.x + dx, y: origin.y + dy }
    gesture.guides = guides
  }

  private resizedBox(corner: Corner, point: Point, isUniform: boolean): Box {
    const { page } = this.settings
    const elements = selectedElements(this.settings)
    const box = selectionBox(this.settings)!
    const [toLeft, toTop] = [corner.endsWith('w'), corner.startsWith('n')]
    // The corner opposite the dragged one stays in place. With x 100 and width 50, dragging `nw`
    // to x 80 fixes 150 and gives a width of 70.
    const fixed = { x: toLeft ? box.x + box.width : box.x, y: toTop ? box.y + box.height : box.y }
    // The lower limit also keeps the box from turning over: at x 149 in that example the width is
    // 12, not 1.
    let width = Math.max(12, toLeft ? fixed.x - point.x : point.x - fixed.x)
    let height = Math.max(12, toTop ? fixed.y - point.y : point.y - fixed.y)
    const isPicture = elements.length === 1 && elements[0]!.kind === 'image'
    // Brings both sides to one factor of the old box. From 100 by 50 to 150 by 60 the factors are
    // 1.5 and 1.2, and the larger gives 150 by 75.
    const unify = (choose: (a: number, b: number) => number) => {
      const factor = choose(width / box.width, height / box.height)
      width = box.width * factor
      height = box.height * factor
    }
    if (isUniform || isPicture) unify(Math.max)
    if (!isInfiniteBoard(page)) {
      width = Math.min(width, toLeft ? fixed.x : page.width - fixed.x)
      height = Math.min(height, toTop ? fixed.y : page.height - fixed.y)
      // The page's edge may have cut one side alone. The smaller factor restores the picture's
      // proportions without crossing the edge again.
      if (isPicture) unify(Math.min)
    }
    return { x: toLeft ? fixed.x - width : fixed.x, y: toTop ? fixed.y - height : fixed.y, width, height }
  }

  up(event: PointerEvent): void {
    const { pointerId } = event
    this.hover = undefined
    if (!this.pointers.has(pointerId)) return
    // Read before it is cleared, as the text opens at the very end, after the pointer has been
    // lifted.
    const { gesture, textTap } = this
    this.textTap = undefined
    // A press that opened the quick tools or closed a panel leaves no dot and erases nothing.
    // Choosing and moving elements still count beside a panel.
    const isTap = this.isResting || (this.closing && (gesture?.stroke || gesture?.kind === 'eraser'))
    if (gesture?.pointer === pointerId && isTap) this.cancel()
    else if (gesture?.pointer === pointerId) {
      this.disarmHold()
      // Must run while `gesture` is still set: a pen that lifts tells no pressure, and `pointOf`
      // then looks up the last one there.
      this.follow(gesture, event)
      // Cleared before the report, so that `omitted` hides nothing any more when the changed page
      // is drawn.
      this.gesture = undefined
      this.report(gesture)
      this.end()
    }
    this.lift(pointerId)
    if (textTap?.pointer === pointerId) this.openText(textTap.at)
  }

  /** The system took the pointer away: what it was doing doesn't count. */
  lose({ pointerId }: PointerEvent): void {
    if (!this.pointers.has(pointerId)) return
    this.textTap = undefined
    if (this.gesture?.pointer === pointerId) this.takeBack()
    this.lift(pointerId)
  }

  /** Drops a gesture that was none, and gives back the selection that its press took away. Returns what is selected. */
  private takeBack(): readonly string[] {
    // Read first, because `cancel` clears the gesture.
    const selected = this.gesture?.selected
    this.cancel()
    if (selected) this.emit('select', selected)
    return selected ?? this.settings.selected
  }

  /** Drops the gesture without reporting it. */
  cancel(): void {
    // Comes before the check, so that no timer outlives its press.
    this.disarmHold()
    if (!this.gesture) return
    this.gesture = undefined
    this.end()
  }

  leave(): void {
    if (!this.hover) return
    this.hover = undefined
    this.view.request()
  }

  private begin(gesture: Gesture): void {
    this.gesture = gesture
    this.emit('gesture', true)
    this.view.request()
  }

  /**
   * `up` and `cancel` clear `gesture` before they call this, so listeners find none running.
   */
  private end(): void {
    this.emit('gesture', false)
    this.view.restore()
  }

  private report(gesture: Gesture): void {
    const { settings, emit } = this
    const { page, zoom } = settings
    const { kind, origin, last, eraser } = gesture
    if (kind === 'eraser') {
      // Has to come before `updates` and `removed` are read.
      eraser?.finish()
      if (eraser && eraser.updates.size + eraser.removed.size) {
        emit('erasePath', [...eraser.updates.values()], [...eraser.removed])
      } else if (gesture.erased.size) emit('erase', [...gesture.erased])
    } else if (kind === 'lasso') {
      // All points must lie near the first one. A loop that merely ends where it began is no tap.
      const isTap = gesture.points.every(({ x, y }) => Math.hypot(x - origin.x, y - origin.y) <= 4 / zoom)
      const found = isTap ? elementAt(page, origin, 5 / zoom) : undefined
      if (isTap) emit('select', found ? [found.id] : [])
      else emit('select', lassoSelect(visibleElements(page), gesture.points))
    } else if (kind === 'move' && gesture.isBetween && !gesture.hasLeft) emit('select', [])
    else if (kind === 'move') emit('move', last.x - origin.x, last.y - origin.y)
    else if (kind === 'resize') {
      if (gesture.box) emit('resize', gesture.box)
    } else if (kind === 'connect') {
      // A shorter arrow is dropped, so pressing a side's handle by itself draws none.
      if (Math.hypot(last.x - origin.x, last.y - origin.y) > 12) {
        emit('connect', gesture.source!.id, gesture.source!.side, last, gesture.target)
      }
    } else {
      // A click with a shape's tool draws none.
      const hasSize = !isShape(kind) || Math.hypot(last.x - origin.x, last.y - origin.y) > 2 / zoom
      const stroke = this.liveStroke(gesture)!
      const { width, height } = page
      // A stroke that lies wholly outside a sheet is dropped. A board has no outside.
      const isOnPaper = isInfiniteBoard(page) || rectsIntersect(elementBounds(stroke), { x: 0, y: 0, width, height })
      if (hasSize && isOnPaper) emit('add', stroke)
    }
  }

  /** The stroke as far as it is drawn. */
  liveStroke({ stroke, kind, points }: Gesture) {
    // The stroke of pen and highlighter was made with its first point alone, the rest gathers in
    // the gesture. The copy keeps later points out of what was handed on.
    return stroke && (kind === 'pen' || kind === 'highlighter') ? { ...stroke, points: [...points] } : stroke
  }

  /**
   * Just collects ids, which `omitted` hides at once. The page changes when `report` emits them,
   * so a cancelled gesture brings them back.
   */
  private eraseAt(gesture: Gesture, point: Point): void {
    const width = eraserWidthOf(this.settings)
    for (const element of visibleElements(this.settings.page)) {
      if (element.kind !== 'stroke' || gesture.erased.has(element.id)) continue
      if (!strokeHitTest(element, point, width)) continue
      gesture.erased.add(element.id)
      this.view.request(growBox(elementBounds(element), element.width + 4))
    }
  }

  private erasePath({ eraser }: Gesture, from: Point, to: Point): void {
    // Without a change there is nothing to redraw.
    if (!eraser!.add(from, to)) return
    this.view.request(growBox(pointsBounds([from, to]), eraserWidthOf(this.settings) / 2 + 2))
  }

  private pointOf(event: PointerEvent): StrokePoint {
    const { x, y } = this.view.toPage({ x: event.clientX, y: event.clientY })
    // Mice say 0.5 while a button is down, and some pens nothing at all. None says anything when it lifts.
    const pressure = event.pointerType === 'pen' ? event.pressure || this.gesture?.points.at(-1)?.pressure : undefined
    return { x, y, pressure: clamp(pressure ?? 0.5, 0, 1) }
  }

  /**
   * In the order in which the fingers went down, as a map keeps the order of insertion.
   */
  private touches(): [number, Pointer][] {
    return [...this.pointers].filter(([, { type }]) => type === 'touch')
  }

  /** Returns what is selected without them. */
  private dropTouches(): readonly string[] {
    let { selected } = this.settings
    this.textTap = undefined
    // `touches` returns a new list, so lifting may delete from the map during the loop.
    for (const [id] of this.touches()) {
      if (this.gesture?.pointer === id) selected = this.takeBack()
      this.lift(id)
    }
    return selected
  }

  private lift(pointerId: number): void {
    this.pointers.delete(pointerId)
    if (this.pan?.pointer === pointerId) this.endPan()
    const { pinch } = this
    if (!pinch) return
    const [rest, another] = this.touches()
    // Two fingers are still down. The pinch stays, and the next `movePinch` starts it anew if one
    // of its own has gone.
    if (another) return
    this.pinch = undefined
    if (rest) {
      const [pointer, { x, y }] = rest
      // The finger that stays goes on as a pan from its present place. After a real pinch it moves
      // the view at once, after a mere slip it has to leave its slip first.
      this.pan = { pointer, x, y, hasLeft: pinch.hasLeft }
      // Held for the pan before the release for the pinch, so the view isn't let go in between.
      this.view.hold()
    }
    this.view.release()
  }

  private endPan(): void {
    // Without a pan there was no `hold` for it, and so nothing to release.
    if (this.pan === undefined) return
    this.pan = undefined
    this.view.release()
  }

  private startPinch(): void {
    const [[first, a], [second, b]] = this.touches() as [[number, Pointer], [number, Pointer]]
    // A restart with other fingers goes on under the first `hold`, since `lift` releases it once.
    if (!this.pinch) this.view.hold()
    // The places are copied because `move` changes the pointers themselves. A distance of at least
    // 12 keeps fingers that start close together from making the zoom jump.
    this.pinch = {
      ids: [first, second],
      from: [{ ...a }, { ...b }],
      hasLeft: this.pinch?.hasLeft ?? false,
      distance: Math.max(12, Math.hypot(a.x - b.x, a.y - b.y)),
      zoom: this.settings.zoom,
      world: this.view.toPage({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }),
    }
  }

  private movePinch(): void {
    const pinch = this.pinch!
    const { ids, from, distance, zoom, world } = pinch
    const [a, b] = ids.map((id) => this.pointers.get(id))
    if (!a || !b) {
      this.startPinch()
      return
    }
    // Both fingers must have stayed within their slip. As soon as one leaves it, the pinch counts
    // until it ends.
    if (!pinch.hasLeft && isSlip(from[0], a) && isSlip(from[1], b)) return
    pinch.hasLeft = true
    const factor = Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)) / distance
    // Gets the present middle of the fingers and the page point that was there at the start, so
    // two fingers moving side by side shift the view at an unchanged zoom.
    this.view.zoomAt(zoom * factor, { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, world)
  }

  /** A pointer that rests where it went down opens the quick tools. Who only paused writes on when it leaves. */
  private armHold({ clientX: x, clientY: y }: PointerEvent, kind: Gesture['kind']): void {
    // Choosing, moving, resizing and drawing arrows have no hold.
    if (!this.settings.pencilMenuEnabled || !(isDrawing(kind) || kind === 'eraser')) return
    this.holdPlace = { x, y }
    this.holdTimer = setTimeout(() => {
      this.isResting = true
      this.emit('pencilMenu', { x, y })
    }, HOLD_TIME)
  }

  /**
   * Once the timer has fired, clearing `isResting` is what lets the stroke count again.
   */
  private disarmHold(): void {
    clearTimeout(this.holdTimer)
    this.holdPlace = undefined
    this.isResting = false
  }
}

/**
 * Returns x and y alone, so callers spread it over a point to keep its pressure.
 */
const onGrid = ({ x, y }: Point): Point => ({ x: snapToGrid(x), y: snapToGrid(y) })

/**
 * For a box at 10, 20 of 30 by 40 these are lines at x 10 and 40 from 20 to 60, and at y 20 and 60
 * from 10 to 40.
 */
const edgesOf = ({ x, y, width, height }: Box) => [
  ...[x, x + width].map((position) => ({ axis: 'x' as const, position, start: y, end: y + height })),
  ...[y, y + height].map((position) => ({ axis: 'y' as const, position, start: x, end: x + width })),
]
