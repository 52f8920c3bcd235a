/*
 * Turns what the pointer does on the page into changes of the drawing: moving, copying, resizing,
 * turning, connecting, bending, placing text and selecting. A press picks one gesture by the
 * handle, the tool or the element that it meets, and begin then feeds that gesture with the
 * pointer's moves. On the way, actions are only planned on a sketch and shown through shared refs;
 * they are run in the editor when the pointer is released, and the refs are emptied after that.
 * Because the refs are shared, each new gesture first stops the one before.
 */
import { type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type Box,
  type DrawingElement,
  elementBounds,
  frameOf,
  type HandleDirection,
  moveElbowSegment,
  resizeFrame,
  scaledInto,
  selectionBounds,
  snapElbowSegment,
  snappedRotation,
} from '@/graphics/shapes'
import {
  followPointer,
  isAlongLine,
  type JoiningLine,
  prepareMoveSnapping,
  resizeGuides,
  type SnapGuides,
  type SnapReferences,
  snapMoveTo,
  snapResize,
} from '@/ui/canvas'
import {
  boxOf,
  connectorLine,
  isFloor,
  isInside,
  isOnLaneFloor,
  parsePathData,
  type Point,
  type ShapePreset,
  type VsdxAction,
  type VsdxConnector,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxPage,
} from '../../model'
import { vsdxElementAt, vsdxMemberWithText } from '../../render'
import { addConnectorFromGesture, connectorFromGesture, dressedLine, type DrawnConnector } from '../commands/connectors'
import { applyFormatPainter, carriedFormat } from '../commands/formats'
import { applyLayoutPreview } from '../commands/layout'
import type { DiagramEditor } from '../editor-context'
import { heightAtWidth } from '../new-elements'
import { type ConnectorEnd, endNear, facing, glueChanges } from './connector-ends'
import { type HangingLines, hangingLines, kinksIn, wayIntoLine } from './kinks'
import {
  laneCopyActions,
  laneJoinActions,
  laneOrderActions,
  laneWithContents,
  phaseWay,
  roomAround,
  snapPartners,
  withLaneContents,
} from './lanes'
import { resizedNameActions } from './lane-names'
import { deepenLaneBeneath, roomForMoved } from './moving-room'
import { scrollAlong } from './page-growth'
import { levelLineActions } from './level-lines'
import { rowDropActions, rowMoveActions } from './row-moves'
import { joiningLines, passedLines } from './passed-lines'
import { type Plan, useSketch } from './sketch'

/** What the pointer does on the page. */
export interface StageGestures {
  /** Elements as the gesture would leave them. */
  readonly changes: Readonly<ShallowRef<ReadonlyMap<string, VsdxElement> | undefined>>
  /** So far a selection is moved that is too large to be drawn on the way. */
  readonly offset: Readonly<ShallowRef<Point | undefined>>
  /**
   * Lines and gaps to which the gesture has snapped, empty while nothing fits or guides are
   * switched off.
   */
  readonly guides: Readonly<Ref<SnapGuides>>
  /**
   * The box that is pulled up to select elements or to place a text, in units of the page.
   */
  readonly marquee: Readonly<Ref<Box | undefined>>
  /**
   * Where exactly an end would be glued; empty for a free end and for one that holds its shape as
   * a whole.
   */
  readonly highlight: Readonly<Ref<Point | undefined>>
  /** What the end of a connector would hold on to. */
  readonly target: Readonly<ShallowRef<VsdxElement | undefined>>
  /**
   * Set by the first move that is followed, not by the press.
   */
  readonly isUnderWay: Readonly<Ref<boolean>>
  press(event: PointerEvent): void
  /** Draws a connector that begins at a connection point. */
  connectFrom(event: PointerEvent, start: ConnectorEnd): void
  elementAt(place: { readonly clientX: number; readonly clientY: number }): VsdxElement | undefined
  /** The member of a group whose text is meant there. */
  memberAt(
    group: VsdxElement,
    place: { readonly clientX: number; readonly clientY: number; readonly pointerType?: string },
  ): VsdxElement | undefined
  /** Where the middle of a new shape goes that is dropped here: it lines up with others as if it had been moved. */
  placeOf(shape: Pick<ShapePreset, 'shapeType' | 'width' | 'height'>, event: DragEvent): Point
  /** Gives up what is going on. */
  cancel(): void
}

/** Less than this is a click with an unsteady hand, in pixels on the screen. */
const SLACK = 3
const TOUCH_SLACK = 8
/** More elements than this are drawn when they have arrived. */
const MOST_LIVE = 500
/**
 * Counted from the page's origin in units of the page, so moved elements land on common lines and
 * not just at steps from where they were.
 */
const GRID = 24

/**
 * How far beside an element a press still meets it, in pixels of the screen. reachOf divides by
 * the zoom: at zoom 2 this is 2 units of the page.
 */
const LINE_REACH = 4
const TOUCH_REACH = 10

/** As snapping knows elements. */
const snapped = (element: VsdxElement): DrawingElement =>
  ({ id: element.id, kind: element.kind, ...boxOf(element) }) as DrawingElement

const shifted = (box: Box, { x, y }: Point): Box => ({ ...box, x: box.x + x, y: box.y + y })

/**
 * On release of a drag, move is called once more with the last point and then end, so end may rely
 * on what move has left behind. A click comes in place of end.
 */
interface Gesture {
  move(point: Point, event: PointerEvent): void
  end(point: Point, event: PointerEvent): void
  /** The pointer never went far. */
  click?(event: PointerEvent): void
}

/**
 * Has to be called where Vue can tie effects to a scope, as the watcher below is to end together
 * with the stage.
 */
export function useStageGestures(
  editor: DiagramEditor,
  /** Opens the text of an element for typing; `isNew` selects all of it. */
  type: (elementId: string, event?: PointerEvent) => void,
): StageGestures {
  const { selection, stage, view, tool, page, isReadOnly } = editor
  const changes = shallowRef<ReadonlyMap<string, VsdxElement>>()
  const offset = shallowRef<Point>()
  const guides = ref<SnapGuides>({})
  const marquee = ref<Box>()
  const highlight = ref<Point>()
  const target = shallowRef<VsdxElement>()
  const isUnderWay = ref(false)
  const sketch = useSketch(() => editor.session.value)
  // Ends the gesture under way. begin puts another function here each time, so it has to be looked
  // up at the moment of the call.
  let stop = () => {}

  function clear() {
    changes.value = undefined
    offset.value = undefined
    guides.value = {}
    marquee.value = undefined
    highlight.value = undefined
    target.value = undefined
    isUnderWay.value = false
  }

  /** Follows one pointer. What it did is written while the preview still shows it, so that nothing flickers. */
  function begin(event: PointerEvent, gesture: Gesture): Point {
    stop()
    const start = stage.toPage(event)
    let frame = 0
    let latest = event
    const { value: before } = page
    // Callers that select something at the press do so before begin, so it is already among these.
    const chosen = selection.elementIds.value
    /** An undo, or somebody else, may take away what is being moved. */
    const isThere = () => {
      const { value: now } = page
      // The same page object counts as unchanged, which spares gathering the ids on each frame.
      if (now === before) return true
      const known = new Set(now?.elements.map(({ id }) => id))
      // Other changes to the page don't matter, as long as it is still the same page and has kept
      // each chosen element. With nothing chosen, only the page counts.
      return now?.id === before?.id && chosen.every((id) => known.has(id))
    }
    const follow = () => {
      frame = 0
      if (isThere()) gesture.move(stage.toPage(latest), latest)
      else stop()
    }
    const finish = () => {
      cancelAnimationFrame(frame)
      clear()
    }
    stop = followPointer(
      event,
      {
        move(moved) {
          isUnderWay.value = true
          latest = moved
          // At most one move is worked out in a frame: while one is waiting, later events merely
          // replace the latest.
          frame ||= requestAnimationFrame(follow)
        },
        release(last, isDrag) {
          cancelAnimationFrame(frame)
          const point = stage.toPage(last)
          if (!isThere()) return finish()
          if (isDrag) {
            // The waiting frame was cancelled above, so the gesture is brought to the last place
            // here before it is written.
            gesture.move(point, last)
            gesture.end(point, last)
          } else gesture.click?.(last)
          finish()
        },
        cancel: finish,
      },
      { surface: stage.scroller.value!, slack: event.pointerType === 'touch' ? TOUCH_SLACK : SLACK },
    )
    // Callers use this start inside their own move and end, so neither may be called before begin
    // has returned.
    return start
  }

  // Needs an open page: press checks for one, and a gesture is stopped when its page is gone.
  const current = (): VsdxPage => page.value!
  const shownElements = () => current().elements.filter(({ hidden }) => !hidden)
  // Locked elements can be selected, but they are neither moved nor resized nor turned with the
  // others.
  const movable = () => selection.elements.value.filter(({ locked }) => !locked)

  /** Writes the actions, and room for what left the page: copies are made when their originals have their new places. */
  function commit(actions: readonly VsdxAction[], moved: readonly VsdxElement[], areCopies = false) {
    const before = current()
    // Worked out on the page as it was before the actions, with the elements as they will be after
    // them.
    const room = roomForMoved(before, moved, view.autoSizePage.value)
    const done = editor.run(areCopies ? [...room, ...actions] : [...actions, ...room])
    // Scrolls only when the actions were accepted and the same page is still open, or the view of
    // another page would shift.
    if (done && before.id === page.value?.id) scrollAlong(stage, room)
    return done
  }
  // Empty if nothing was shown, and also for a selection so large that only its offset was.
  const lastShown = () => [...(changes.value?.values() ?? [])]

  const stepped = (place: number) => Math.round(place / GRID) * GRID

  function referencesFor(moved: readonly VsdxElement[], movingIds: ReadonlySet<string>, isCopying = false) {
    // Lines that hang on what is moved go along with it.
    const lines = isCopying ? undefined : hangingLines(current(), movingIds)
    const elements = shownElements().filter(({ id }) => !lines?.has(id))
    // When the very same array comes back, no partners were singled out and the page takes part in
    // snapping with its own size.
    const partners = snapPartners(elements, moved)
    // Lanes keep their line, also where the middle of the page is nearer.
    const { width, height } = partners === elements ? current() : { width: Infinity, height: Infinity }
    return prepareMoveSnapping(partners.map(snapped), movingIds, width, height, isCopying)
  }

  /** The way to go, with what the selection comes to rest at. A straight one, across the page or down it, stays so. */
  function snapMove(
    references: SnapReferences,
    bounds: Box,
    way: Point,
    { altKey }: MouseEvent,
    isStraight = false,
  ): Point {
    // Emptied first, so that a move without snapping doesn't keep the guides of the one before.
    guides.value = {}
    if (!view.snapAndGlue.value || altKey) return way
    const snap = snapMoveTo(references, bounds, way.x, way.y, isStraight)
    // An axis is settled if it has met a line or an equal gap, or if a straight move holds it at
    // zero. The grid must not pull at it then.
    const hasX = snap.vertical !== undefined || snap.verticalSpacing || (isStraight && !way.x)
    const hasY = snap.horizontal !== undefined || snap.horizontalSpacing || (isStraight && !way.y)
    if (view.showGuides.value) {
      // Where equal gaps decide an axis, their guides stand for it and the line is left out.
      guides.value = {
        ...(!snap.verticalSpacing && snap.vertical !== undefined && { vertical: snap.vertical }),
        ...(!snap.horizontalSpacing && snap.horizontal !== undefined && { horizontal: snap.horizontal }),
        ...(snap.spacingGuides && { spacing: snap.spacingGuides }),
      }
    }
    if (!view.showGrid.value) return { x: snap.dx, y: snap.dy }
    // An axis that isn't settled goes to the grid: a box at x 10 that is moved by 20 would be at
    // 30, comes to 24 and so gets a way of 14.
    return {
      x: hasX ? snap.dx : stepped(bounds.x + way.x) - bounds.x,
      y: hasY ? snap.dy : stepped(bounds.y + way.y) - bounds.y,
    }
  }

  function move(event: PointerEvent, click: (event: PointerEvent) => void, chosen = movable()) {
    // Snapping measures only what was chosen, while the contents of lanes just go along.
    const bounds = selectionBounds(chosen.map(boxOf))
    const elements = withLaneContents(current(), chosen)
    const elementIds = elements.map(({ id }) => id)
    const { id: pageId } = current()
    // The gesture is begun even if nothing can be moved, since its click has to work for readers
    // and on locked elements too.
    const canMove = !isReadOnly.value && bounds !== undefined
    const isLive = elements.length <= MOST_LIVE
    let plan: Plan | undefined
    const isCopying = ({ ctrlKey, metaKey }: PointerEvent) => ctrlKey || metaKey
    const prepared: SnapReferences[] = []
    const references = (isCopy: boolean) =>
      (prepared[Number(isCopy)] ??= referencesFor(chosen, new Set(elementIds), isCopy))
    // The way of the latest move, shared by all that follows: the planned actions read it, and so
    // does the end.
    let way: Point = { x: 0, y: 0 }
    const movedIds = new Set(elementIds)
    /** Somebody else may move them meanwhile: they come to lie where the pointer leaves them all the same. */
    const fromNow = (way: Point): Point => {
      const [held] = chosen
      const now = selection.elements.value.find(({ id }) => id === held?.id)
      // If the drag began with the element at x 100 and somebody else has brought it to 130, a way
      // of 50 becomes 20, and it still ends at 150. Without that element in the selection the way
      // stays.
      return held && now ? { x: way.x + held.x - now.x, y: way.y + held.y - now.y } : way
    }
    // A function and not a value, because the way is corrected between two plans and once more at
    // the end.
    const moving = (): readonly VsdxAction[] => [
      { type: 'elements.move', pageId, elementIds, dx: way.x, dy: way.y },
      ...passedLines(current(), (id) => (movedIds.has(id) ? way : undefined)),
    ]
    const copying = (): VsdxAction => ({
      type: 'elements.duplicate',
      pageId,
      elementIds,
      offsetX: way.x,
      offsetY: way.y,
    })
    let lines: HangingLines | undefined
    /** What there is shown, after the last few pixels to where the lines to other elements run straight. */
    const shown = (now: PointerEvent, isStraight: boolean) => {
      // The originals stay where they are.
      if (isCopying(now)) return plan!([copying()])
      // Planned once without correction, as the kinks can only be found in lines that already
      // follow the moved shapes.
      const plain = plan!(moving())
      if (now.altKey || !view.snapAndGlue.value) return plain
      lines ??= hangingLines(current(), movedIds)
      const { x, y } = kinksIn(plain, lines, stage.zoom.value)
      // A straight move must stay straight: the axis that rests isn't corrected, even where a line
      // would lose its kink by it.
      const [across, down] = [isStraight && !way.x ? undefined : x, isStraight && !way.y ? undefined : y]
      if (!across && !down) return plain
      // The way itself is changed, so that the end writes the place that was shown; the plan has
      // to be made again for it.
      way = { x: way.x + (across?.way ?? 0), y: way.y + (down?.way ?? 0) }
      if (view.showGuides.value) {
        // The gaps were measured before this correction, so their guides are dropped.
        const { spacing: _, ...kept } = guides.value
        guides.value = { ...kept, ...(across && { vertical: across.level }), ...(down && { horizontal: down.level }) }
      }
      return plan!(moving())
    }
    const phase = phaseWay(current(), chosen)
    let joins: readonly JoiningLine[] | undefined
    const isAlongLines = ({ x, y }: Point, { altKey }: PointerEvent): boolean => {
      if (altKey || !view.snapAndGlue.value) return false
      // Gathered once for the gesture, and only when snapping is on.
      joins ??= joiningLines(current())
      return isAlongLine(joins, movedIds, x, y, stage.zoom.value)
    }
    const start = begin(event, {
      move(point, now) {
        if (!canMove) return
        // With Ctrl, an element that isn't selected is pressed without being selected, so that a
        // click can still add it. Only now that it is dragged does it replace the selection.
        if (!selection.elementIds.value.includes(chosen[0]!.id)) {
          selection.select(
            chosen.map(({ id }) => id),
            { single: true },
          )
        }
        const raw = { x: point.x - start.x, y: point.y - start.y }
        // While the pointer strays sideways by less than the reach, the move keeps to the
        // direction of the phase. Alt sets it free.
        const isInLanes = phase && !now.altKey && Math.abs(phase.isAcross ? raw.y : raw.x) < phase.reach
        const isAcross = isInLanes ? phase.isAcross : Math.abs(raw.x) > Math.abs(raw.y)
        const isStraight = now.shiftKey || isInLanes || isAlongLines(raw, now)
        // With Shift, a way of 30, 8 becomes 30, 0, since the larger part wins. A phase prescribes
        // the direction instead.
        const straight = !isStraight ? raw : isAcross ? { x: raw.x, y: 0 } : { x: 0, y: raw.y }
        way = snapMove(references(isCopying(now)), bounds, straight, now, isStraight)
        if (isCopying(now) && view.snapAndGlue.value && !now.altKey && chosen.length === 1 && !isFloor(chosen[0]!)) {
          // Asked with the box where snapping has put it, so what comes back is added to the way.
          const { x = 0, y = 0 } = wayIntoLine(shownElements(), shifted(bounds, way), stage.zoom.value)
          way = { x: way.x + x, y: way.y + y }
        }
        // Too many elements for a plan on each frame: only the offset is shown, and lines aren't
        // looked at for kinks.
        if (!isLive) offset.value = way
        else {
          // Begun with the first real move, so that a mere click doesn't pay for a sketch.
          plan ??= sketch.begin(current(), elementIds)
          // Back at its beginning there is nothing to show, and for the same reason end writes
          // nothing.
          changes.value = way.x || way.y ? shown(now, isStraight) : undefined
        }
      },
      end(_, last) {
        if (!canMove || (!way.x && !way.y)) return
        // Only the written way is corrected like this, which is why it happens once and after the
        // last move.
        way = fromNow(way)
        const atPlace = () => elements.map((one) => ({ ...one, x: one.x + way.x, y: one.y + way.y }))
        const lane = laneWithContents(current(), chosen)
        if (isCopying(last)) {
          const grows = view.autoSizePage.value
          // Special kinds of copies go first: a lane with its contents, or a single element
          // dropped into a row. If neither gives actions, a plain copy is made below.
          const beside = lane
            ? laneCopyActions(current(), lane, grows, way)
            : chosen.length === 1 && rowDropActions(current(), chosen[0]!, way, editor.nextIdentity('shape'), grows)
          if (beside) {
            const copies = editor.run(beside)
            if (copies) selection.select(copies.createdIds, { single: true })
            return
          }
          const copies = commit([copying()], atPlace(), true)
          // The copies become the selection, so the next drag takes them and not their originals.
          if (copies) selection.select(copies.createdIds, { single: true })
          return
        }
        const grows = view.autoSizePage.value
        // The first answer counts: a lane gets another place among its neighbours, a lane joins
        // others, or elements move within rows. Without an answer it is an ordinary move.
        const order =
          (lane && (laneOrderActions(current(), lane, way) ?? laneJoinActions(current(), lane, way, grows))) ??
          rowMoveActions(current(), chosen, way, grows)
        if (order) {
          // These actions can move elements by different ways, so each id is given its own before
          // the lines are asked about.
          const ways = new Map(
            order.flatMap((one) =>
              one.type === 'elements.move' ? one.elementIds.map((id) => [id, { x: one.dx, y: one.dy }] as const) : [],
            ),
          )
          return void editor.run([...order, ...passedLines(current(), (id) => ways.get(id))])
        }
        const before = current()
        // A selection that was too large for a preview has its new places reckoned from the way.
        const isMoved = commit(moving(), isLive ? lastShown() : atPlace())
        if (isMoved && chosen.length === 1) deepenLaneBeneath(editor, before, chosen[0]!.id)
      },
      click,
    })
  }

  /** Handles are larger for fingers, and may cover a small shape: a tap there means the shape. */
  function tapped({ pointerType }: PointerEvent) {
    // With several elements selected it would be open whose text is meant, so typing begins for a
    // single one only.
    const [only, another] = selection.elements.value
    if (pointerType === 'touch' && only && !another && only.kind !== 'image') type(only.id)
  }

  /** The end of a line covers a part of the shape that it holds: a tap there means that one. */
  function tappedEnd(event: PointerEvent) {
    const { clientX, clientY, pointerType } = event
    // The type of pointer isn't handed on, so hitAt uses the short reach of 4 and not the 10 for
    // fingers, with which the line's own end would be met more easily than the shape.
    const hit = pointerType === 'touch' ? hitAt({ clientX, clientY }) : undefined
    const isShape = hit?.isPainted && hit.element.kind !== 'connector'
    // On the bare floor of a lane, or where nothing is painted, the tap counts as one on the
    // handle.
    if (isShape && !isOnLaneFloor(hit.element, stage.toPage(event), 0)) selection.select([hit.element.id])
    else tapped(event)
  }

  function resize(event: PointerEvent, direction: HandleDirection) {
    const all = movable()
    const elements = all.filter(({ kind }) => kind !== 'connector')
    const lines = all.filter((element) => element.kind === 'connector')
    // Lines on their own aren't resized by handles; together with shapes they are stretched along.
    if (!elements.length || isReadOnly.value) return
    const [only] = elements
    const isSingle = elements.length === 1 && !lines.length
    // A single shape is resized in its own turned frame. Several, or shapes with lines, share an
    // upright box around them all.
    const whole = isSingle ? frameOf(only!) : { ...selectionBounds(all.map(boxOf))!, rotation: 0 }
    const keepsByItself = elements.every(({ kind }) => kind === 'image')
    const { id: pageId, width: canvasWidth, height: canvasHeight } = current()
    const room = lines.length ? undefined : roomAround(current(), elements)
    // What makes room moves as well, so it belongs to the sketch and must not serve as something
    // to snap to.
    const movingIds = new Set([...all.map(({ id }) => id), ...(room?.elementIds ?? [])])
    const references = shownElements().map(snapped)
    const plan = sketch.begin(current(), movingIds)
    let actions: VsdxAction[] = []
    const start = begin(event, {
      move(point, now) {
        // For images alone Shift works the other way round: they keep their proportions unless it
        // is held.
        const rules = { keepsAspect: now.shiftKey !== keepsByItself, isCentred: now.ctrlKey || now.metaKey }
        let next = resizeFrame(whole, direction, point.x - start.x, point.y - start.y, rules)
        guides.value = {}
        // Only an upright frame that grows from one side is snapped; a turned or centred one
        // follows the pointer freely.
        const isFree = !rules.isCentred && whole.rotation % 360 === 0
        if (view.snapAndGlue.value && !now.altKey && isFree) {
          const snap = snapResize({
            bounds: next,
            direction,
            elements: references,
            movingIds,
            canvasWidth,
            canvasHeight,
            snapEnabled: true,
            keepsAspect: rules.keepsAspect,
          })
          next = { ...snap.bounds, rotation: whole.rotation }
          if (view.showGuides.value) guides.value = resizeGuides(snap, next, direction)
        }
        const boxes = elements.map((element): Box => {
          const { x, y, width, height } = isSingle ? next : scaledInto(frameOf(element), whole, next)
          // Pulled by its left or right side, a single shape may need another height for its text.
          // Where heightAtWidth gives none, the height of the frame stays.
          const isSideways = isSingle && !rules.keepsAspect && (direction === 'e' || direction === 'w')
          return { x, y, width, height: (isSideways && heightAtWidth(element, width)) || height }
        })
        // Built anew at each move and never added to, since each frame is measured from the one at
        // the press.
        actions = elements.map(({ id }, index) => {
          return { type: 'element.update', pageId, elementId: id, changes: boxes[index]! }
        })
        for (const line of lines) {
          actions.push({
            type: 'element.update',
            pageId,
            elementId: line.id,
            changes: stretchedLine(line, whole, next),
          })
        }
        // Elements around the shape are moved if there are any to consider; otherwise lines of a
        // single shape are looked at. Both need the final boxes and therefore come last.
        if (room) actions.push(...room.actions(boxes))
        else if (isSingle) actions.push(...levelLineActions(current(), [{ ...only!, ...boxes[0]! }]))
        changes.value = plan(actions)
      },
      // The names are fitted to the last preview, so this has to be worked out before begin
      // empties it.
      end: () => void commit([...actions, ...resizedNameActions(current(), lastShown())], lastShown()),
      click: tapped,
    })
  }

  function rotate(event: PointerEvent) {
    const elements = movable().filter(({ kind }) => kind !== 'connector')
    if (!elements.length || isReadOnly.value) return
    const elementIds = elements.map(({ id }) => id)
    const bounds = elements.length === 1 ? elements[0]! : selectionBounds(elements.map(boxOf))!
    const middle = { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2 }
    const angle = (point: Point) => (Math.atan2(point.y - middle.y, point.x - middle.x) * 180) / Math.PI
    // Several elements have no angle in common, so their turn is snapped as counted from zero.
    const own = elements.length === 1 ? (elements[0]!.rotation ?? 0) : 0
    const { id: pageId } = current()
    const plan = sketch.begin(current(), elementIds)
    let degrees = 0
    const turning = (): VsdxAction => ({ type: 'elements.rotate', pageId, elementIds, degrees })
    const start = begin(event, {
      move(point, now) {
        // The difference between two angles is used, so the shape doesn't jump to the pointer at
        // the first move. Snapping applies to the angle it will have: from 10, a turn by 33 makes
        // 43; if that snaps to 45, the action gets 35.
        degrees = snappedRotation(own + angle(point) - angle(start), now.shiftKey) - own
        changes.value = plan([turning()])
      },
      // A turn that comes back to zero writes nothing.
      end: () => void (degrees && commit([turning()], lastShown())),
      click: tapped,
    })
  }

  /** With Shift, the free end lies straight or halfway between. */
  function straightened(fixed: Point, point: Point): Point {
    // The pointer is projected onto the nearest of eight directions: from 0, 0 a pointer at 100,
    // 80 is nearest to the diagonal and gives 90, 90.
    const angle = (Math.round(Math.atan2(point.y - fixed.y, point.x - fixed.x) / (Math.PI / 4)) * Math.PI) / 4
    const length = (point.x - fixed.x) * Math.cos(angle) + (point.y - fixed.y) * Math.sin(angle)
    return { x: fixed.x + Math.cos(angle) * length, y: fixed.y + Math.sin(angle) * length }
  }

  function findEnd(fixed: Point, point: Point, { altKey, shiftKey }: PointerEvent): ConnectorEnd {
    const free = shiftKey ? straightened(fixed, point) : point
    const isGluing = !altKey && view.snapAndGlue.value
    // Looks from the pointer itself even with Shift, so a shape that is found wins over the
    // straight direction.
    const found: ConnectorEnd = isGluing ? facing(endNear(shownElements(), point, stage.zoom.value), fixed) : free
    // Marking is part of the search: both refs are set again each time, so they are emptied as
    // soon as the end comes free.
    highlight.value = found.position && { x: found.x, y: found.y }
    target.value = found.member ?? found.element
    return found.element ? found : free
  }

  /** Plans with one more element, which changes as the pointer finds others. */
  function reaching(elementIds: readonly string[]) {
    let found: string | undefined
    let plan: Plan | undefined
    return (element: VsdxElement | undefined): Plan => {
      // A plan covers the elements it was begun with. It is kept while the end stays on the same
      // element, or on none, and begun again when that changes.
      if (!plan || element?.id !== found)
        plan = sketch.begin(current(), element ? [...elementIds, element.id] : elementIds)
      found = element?.id
      return plan
    }
  }

  /** A free end where the line runs straight, if that is only a few pixels away. */
  function levelledEnd(
    end: ConnectorEnd,
    drawn: ReadonlyMap<string, VsdxElement>,
    lineId: string,
    which: 'from' | 'to',
    { altKey }: PointerEvent,
  ): ConnectorEnd | undefined {
    if (altKey || !view.snapAndGlue.value) return undefined
    // Looks at the line as it was just drawn, so the caller has to plan it once with the plain end
    // first. Nothing comes back when there is no kink to remove.
    const { x, y } = kinksIn(drawn, new Map([[lineId, which]]), stage.zoom.value)
    return x || y ? { ...end, x: end.x + (x?.way ?? 0), y: end.y + (y?.way ?? 0) } : undefined
  }

  function reconnect(event: PointerEvent, connector: VsdxConnector, which: 'from' | 'to') {
    const start = { x: connector.x, y: connector.y }
    // Width and height of a connector carry a sign: its box leads from the beginning to the end,
    // which may lie further left or higher up.
    const end = { x: connector.x + connector.width, y: connector.y + connector.height }
    const fixed = which === 'from' ? end : start
    const { id: pageId } = current()
    const planWith = reaching([connector.id])
    let action: VsdxAction | undefined
    const lead = (found: ConnectorEnd) => {
      const [from, to] = which === 'from' ? [found, fixed] : [fixed, found]
      const box = { x: from.x, y: from.y, width: to.x - from.x, height: to.y - from.y }
      action = {
        type: 'element.update',
        pageId,
        elementId: connector.id,
        // The old bends lead to the old place.
        changes: { ...box, ...glueChanges(which, found), routePoints: undefined },
      }
      return planWith(found.element)([action])
    }
    begin(event, {
      move(point, now) {
        const found = findEnd(fixed, point, now)
        const plain = lead(found)
        const levelled = found.element ? undefined : levelledEnd(found, plain, connector.id, which, now)
        // lead also replaces the action, so its second call makes the end write the levelled place
        // and not the plain one.
        changes.value = levelled ? lead(levelled) : plain
      },
      end: () => void (action && commit([action], lastShown())),
      click: tappedEnd,
    })
  }

  function drawConnector(event: PointerEvent, from?: ConnectorEnd) {
    if (isReadOnly.value) return
    const isLine = tool.value === 'line'
    const press = stage.toPage(event)
    // There is no other end yet, so the press stands for both. This also marks the shape beneath
    // it at once.
    const start = from ?? findEnd(press, press, event)
    const drawnPage = current()
    const planWith = reaching(start.element ? [start.element.id] : [])
    // All previews share one identity, so each shows the same line, and levelledEnd can find it in
    // the plan.
    const identity = editor.nextIdentity('connector')
    let drawn: DrawnConnector | undefined
    // A drawn line names its elements by their ids, unlike glueChanges, which writes the fields of
    // a finished connector.
    const glue = (name: 'from' | 'to', { element, site, position }: ConnectorEnd) => ({
      [`${name}ElementId`]: element?.id,
      [`${name}ConnectionSite`]: site,
      [`${name}ConnectionPosition`]: position,
    })
    const draw = (first: ConnectorEnd, end: ConnectorEnd) => {
      const box = { x: first.x, y: first.y, width: end.x - first.x, height: end.y - first.y }
      drawn = { ...box, ...glue('from', first), ...glue('to', end), fromMemberId: first.member?.id, isLine }
      const element = dressedLine(editor, connectorFromGesture(drawnPage, drawn, identity))
      return planWith(end.element)([{ type: 'element.add', pageId: drawnPage.id, element }])
    }
    begin(event, {
      move(point, now) {
        const end = findEnd(start, point, now)
        // The start picks its side again as the pointer goes round its shape: facing keeps
        // isAnySide, so the side found at the press isn't final.
        const first = facing(start, end)
        const plain = draw(first, end)
        // A glued end stays where it is and only a free one can give way. This is used when just
        // one of the two is free.
        const [to, from] = [
          end.element ? undefined : levelledEnd(end, plain, identity.id, 'to', now),
          first.element ? undefined : levelledEnd(first, plain, identity.id, 'from', now),
        ]
        // Between two places of the page a line runs as it was drawn.
        changes.value = !first.element === !end.element || !(to ?? from) ? plain : draw(from ?? first, to ?? end)
      },
      end() {
        // What is shorter than 4 units of the page, or never moved at all, leaves no line behind.
        if (drawn && Math.hypot(drawn.width, drawn.height) >= 4) addConnectorFromGesture(editor, drawn)
      },
      // Who only clicks on a connection point means its shape.
      click({ shiftKey, ctrlKey, metaKey }) {
        // A press on the page itself passes no start, so a click with one of the drawing tools
        // does nothing.
        if (!from?.element || tool.value !== 'pointer') return
        if (shiftKey || ctrlKey || metaKey) selection.toggle(from.element.id)
        else selection.select([from.element.id])
      },
    })
  }

  /** The piece of an elbow under the pointer moves sideways. */
  function bend(event: PointerEvent, connector: VsdxConnector, click: (event: PointerEvent) => void): boolean {
    // The corners come from the line as it is drawn, because one that finds its own way need not
    // have stored bends. Parts of the path with more or less than one point are left out.
    const corners = parsePathData(connectorLine(connector)).flatMap(({ points }) =>
      points.length === 2 ? [{ x: points[0]!, y: points[1]! }] : [],
    )
    const press = stage.toPage(event)
    const between = (a: number, b: number, value: number) => value >= Math.min(a, b) - 4 && value <= Math.max(a, b) + 4
    // Where two pieces meet, both may fit the press; the one nearer to the line's beginning is
    // taken.
    const segment = corners.findIndex((a, index) => {
      const b = corners[index + 1]
      if (!b) return false
      const isNear =
        Math.abs(b.x - a.x) > Math.abs(b.y - a.y) ? Math.abs(press.y - a.y) < 8 : Math.abs(press.x - a.x) < 8
      return isNear && between(a.x, b.x, press.x) && between(a.y, b.y, press.y)
    })
    // False tells the caller to treat the press as an ordinary move. A line with two corners has
    // no bend that could be shifted.
    if (connector.connectorType !== 'elbow' || corners.length < 3 || segment < 0 || isReadOnly.value) return false
    const [a, b] = [corners[segment]!, corners[segment + 1]!]
    const isHorizontal = Math.abs(b.x - a.x) > Math.abs(b.y - a.y)
    const { id, x, y, width, height, fromShapeId, toShapeId } = connector
    // Only the inner corners are bends, so four corners give two of them, while the pieces are
    // still counted from the line's beginning.
    const line: DrawingElement = {
      id,
      x,
      y,
      width,
      height,
      kind: 'connector',
      connectorType: 'elbow',
      fromElementId: fromShapeId?.toString(),
      toElementId: toShapeId?.toString(),
      routePoints: corners.slice(1, -1),
    }
    const { id: pageId } = current()
    const plan = sketch.begin(current(), [id])
    let action: VsdxAction | undefined
    const start = begin(event, {
      move(point) {
        // Only the way across the piece counts: a level one goes up or down, an upright one left
        // or right.
        const way = isHorizontal ? point.y - start.y : point.x - start.x
        const { delta, coordinate } = snapElbowSegment(line, segment, way)
        guides.value =
          coordinate === undefined ? {} : isHorizontal ? { horizontal: coordinate } : { vertical: coordinate }
        const { routePoints } = moveElbowSegment(line, segment, delta)
        const changed = { routePoints, routeMode: 'manual' } as const
        // Dragged along itself, as if its label could be moved, the line goes on finding its way.
        const isMoved = delta !== 0 && Math.abs(way) * stage.zoom.value > SLACK
        // Brought back to where it was, the piece loses its action again, so letting go there
        // writes nothing.
        action = isMoved ? { type: 'element.update', pageId, elementId: id, changes: changed } : undefined
        changes.value = action && plan([action])
      },
      end: () => void (action && editor.run([action])),
      click,
    })
    return true
  }

  function drawText(event: PointerEvent) {
    if (isReadOnly.value) return
    const start = begin(event, {
      move: (point) => void (marquee.value = boxBetween(start, point)),
      end(point) {
        const { x, y, width, height } = boxBetween(start, point)
        // A box that was pulled up gets a least size of 48 by 28. After a click no size is given
        // at all.
        insert({ x, y, width: Math.max(48, width), height: Math.max(28, height) })
      },
      click: () => insert({ x: start.x, y: start.y }),
    })
    const insert = (place: { x: number; y: number; width?: number; height?: number }) => {
      // One text for each choice of the tool: the pointer is back before typing begins.
      tool.value = 'pointer'
      const id = editor.insertTextBox({ ...place, text: '' })
      if (id !== undefined) type(id)
    }
  }

  // The clicked element is the frame or lane in whose empty middle the press came. A drag passes
  // over it and selects what is in the area; a click chooses it.
  function selectWithin(event: PointerEvent, clicked?: VsdxElement) {
    const isAdding = event.shiftKey || event.ctrlKey || event.metaKey
    // Kept from the press on, so that what the area meets is added to it; without a modifier key
    // the area replaces the selection.
    const before = isAdding ? selection.elementIds.value : []
    const start = begin(event, {
      move: (point) => void (marquee.value = boxBetween(start, point)),
      end() {
        const { value: area } = marquee
        const hits = area ? shownElements().filter((element) => isInside(boxOf(element), area)) : []
        selection.select([...before, ...hits.map(({ id }) => id)])
      },
      click() {
        if (clicked && isAdding) selection.toggle(clicked.id)
        else if (clicked) selection.select([clicked.id])
        else if (!isAdding) selection.clear()
      },
    })
  }

  const reachOf = ({ pointerType }: { readonly pointerType?: string }) =>
    (pointerType === 'touch' ? TOUCH_REACH : LINE_REACH) / stage.zoom.value

  function hitAt(place: { readonly clientX: number; readonly clientY: number; readonly pointerType?: string }) {
    const { value: shown } = page
    const reach = reachOf(place)
    return shown && vsdxElementAt(shown.elements, stage.toPage(place), reach)
  }

  /** What was chosen by reading: the next click on it is the first one of who works on it. */
  let chosenByReading: readonly string[] | undefined
  let chosenByWork: readonly string[] = []
  // Runs at once when the mode changes, so that the ids are those of this very moment and a press
  // that follows already finds them.
  watch(
    isReadOnly,
    (isReading) => {
      const { value: ids } = selection.elementIds
      if (isReading) chosenByWork = ids
      else chosenByReading = ids.every((id) => chosenByWork.includes(id)) ? undefined : ids
    },
    { flush: 'sync' },
  )

  function pressElement(event: PointerEvent, element: VsdxElement) {
    if (event.shiftKey || event.ctrlKey || event.metaKey) {
      const wasSelected = selection.elementIds.value.includes(element.id)
      if (!wasSelected && !event.shiftKey) {
        // Dragged with Ctrl it is copied, without what happens to be selected; a click adds it to that.
        const isAlong = ({ groupId, hidden }: VsdxElement) => !hidden && groupId && groupId === element.groupId
        // Hidden members of the group stay behind, and so do locked ones.
        const whole = current().elements.filter((one) => !one.locked && (one === element || isAlong(one)))
        return move(event, () => selection.toggle(element.id), whole)
      }
      // With Shift the element is selected by the press already; wasSelected then keeps the click
      // from taking it out again.
      if (!wasSelected) selection.toggle(element.id)
      // Something that is selected may be on its way to be copied.
      return move(event, () => wasSelected && selection.toggle(element.id))
    }
    const wasSelected = selection.elementIds.value.includes(element.id)
    // Compared by identity, so the memory counts only while the selection is still the very array
    // that reading left.
    const isFirstClick = !wasSelected || selection.elementIds.value === chosenByReading
    chosenByReading = undefined
    // Has to be read before the selection changes below.
    const [chosen, ...others] = selection.elements.value
    // Who is at work inside a group stays there.
    const single = element.groupId !== undefined && others.length === 0 && chosen?.groupId === element.groupId
    if (!wasSelected) selection.select([element.id], { single })
    const isTouch = event.pointerType === 'touch'
    const click = () => {
      if (isFirstClick) return
      // A second click takes one member out of its group; a finger's second tap types.
      const { value: elements } = selection.elements
      // A click goes into a group only if nothing else is selected. In a mixed selection, the
      // element is selected without single.
      const isGroup = element.groupId !== undefined && elements.every(({ groupId }) => groupId === element.groupId)
      if (elements.length > 1) selection.select([element.id], { single: isGroup })
      else if (isTouch && element.kind !== 'image') type(element.id)
    }
    // Asked after the selection has been settled, since only a line selected by itself is bent.
    const isOnly = selection.elementIds.value.length === 1
    // A line that two shapes hold can't be moved anyway: it is bent at once.
    const isBent =
      element.kind === 'connector' &&
      !element.locked &&
      (wasSelected || (element.fromShapeId !== undefined && element.toShapeId !== undefined))
    if (isOnly && isBent && bend(event, element, click)) return
    move(event, click)
  }

  return {
    changes,
    offset,
    guides,
    marquee,
    highlight,
    target,
    isUnderWay,
    elementAt: (place) => hitAt(place)?.element,
    memberAt: (group, place) => vsdxMemberWithText(group, stage.toPage(place), reachOf(place)),
    connectFrom: drawConnector,
    placeOf({ shapeType, width, height }, event) {
      const at = stage.toPage(event)
      const box = { x: at.x - width / 2, y: at.y - height / 2, width, height }
      // Only made to ask the snapping about it; it is never added to the page.
      const shape = { id: '', sourceShapeId: 0, kind: 'shape', shapeType, zIndex: 0, ...box } as const
      const way = snapMove(referencesFor([shape], new Set()), box, { x: 0, y: 0 }, event)
      // snapMove has set guides as for a drag, but no gesture is there that would empty them
      // later.
      guides.value = {}
      const isSnapped = view.snapAndGlue.value && !event.altKey && !isFloor(shape)
      // Here the line is looked for from the box before snapping, so what it gives for an axis
      // replaces the snapped way and isn't added to it.
      const { x, y } = { ...way, ...(isSnapped && wayIntoLine(shownElements(), box, stage.zoom.value)) }
      return { x: at.x + x, y: at.y + y }
    },
    // The order decides: first handles, which belong to what is selected, then the tools that
    // draw, and last the element beneath the pointer.
    press(event) {
      const pressed = event.target as Element
      const attribute = (name: string) => pressed.closest(`[${name}]`)?.getAttribute(name)
      if (event.button !== 0 || !page.value) return
      // The page may get another size, so that nothing would stay under the pointer.
      if (editor.layoutPreview.value) return applyLayoutPreview(editor)
      const handle = attribute('data-editor-resize-handle')
      const end = attribute('data-editor-connector-handle')
      if (handle) return resize(event, handle as HandleDirection)
      if (pressed.closest('[data-editor-rotate-handle]')) return rotate(event)
      const [connector] = selection.elements.value
      if (end && connector?.kind === 'connector' && !isReadOnly.value) {
        // The handle names the line's beginning or end, while the fields of the connector are
        // named from and to.
        const which = end === 'start' ? 'from' : 'to'
        // Where one connector ends at a shape, the next one often begins.
        const isNext = tool.value === 'connector' && connector[`${which}ShapeId`] !== undefined
        return isNext ? drawConnector(event) : reconnect(event, connector, which)
      }
      if (tool.value === 'text') return drawText(event)
      if (tool.value !== 'pointer') return drawConnector(event)
      const hit = hitAt(event)
      // Comes before the question about frames, so a format can be painted on an unfilled middle
      // too.
      if (hit && carriedFormat(editor).value && !isReadOnly.value) return applyFormatPainter(editor, hit.element.id)
      // In the middle of a frame or a lane people choose what is in it, or the frame by a click.
      const isFloor = hit && (!hit.isPainted || isOnLaneFloor(hit.element, stage.toPage(event), reachOf(event)))
      // A frame that is already selected can be dragged by its middle; in any other one the drag
      // selects what lies within.
      const isFrame = isFloor && !selection.elementIds.value.includes(hit.element.id)
      if (hit && !isFrame) pressElement(event, hit.element)
      else selectWithin(event, hit?.element)
    },
    cancel: () => stop(),
  }
}

/** Ends and bends of a line whose selection gets another box; glued ends follow their shapes anyway. */
function stretchedLine(line: VsdxConnector, before: Box, after: Box): VsdxElementChanges {
  // A box without width or height can't be scaled in that direction, so the factor stays 1 instead
  // of dividing by zero.
  const [wide, high] = [before.width ? after.width / before.width : 1, before.height ? after.height / before.height : 1]
  // If a box from 0 to 100 becomes one from 50 to 250, a bend at 25 goes to 100: twice as far from
  // the new left side.
  const moved = ({ x, y }: Point) => ({ x: after.x + (x - before.x) * wide, y: after.y + (y - before.y) * high })
  const { width, height, routePoints } = line
  return {
    ...moved(line),
    width: width * wide,
    height: height * high,
    ...(routePoints && { routePoints: routePoints.map(moved) }),
  }
}

/**
 * Pulled to the left or upwards, width or height is negative here, so the box goes through
 * elementBounds before it is used.
 */
const boxBetween = (a: Point, b: Point): Box => elementBounds({ ...a, width: b.x - a.x, height: b.y - a.y })
