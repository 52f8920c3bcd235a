/*
 * Turns pointer, key, clipboard and drop events on a drawing canvas into messages for its host.
 * `canvasPointerDown` routes a press to a tool, an element or the selection rectangle, and
 * `followPointer` carries it to release or cancel. Meanwhile changed copies of elements go to
 * `preview`; `commit` takes them back and sends them as updates, whereas a cancelled press on an
 * element drops them. `guides`, `highlight`, `draft` and `marquee` hold what is drawn during a
 * gesture and are cleared at its end. Keys go to the focused element first, then to the canvas's
 * shortcuts.
 */
import { computed, ref, shallowRef } from 'vue'
import {
  connectorRoutePoints,
  elementBounds,
  isEmptyFrame,
  moveElbowSegment,
  resizeKeepingAspect,
  rotateElements,
  scaleElements,
  selectionBounds,
  snapElbowSegment,
  translateElements,
} from '@/graphics/shapes'
import type { Box, DrawingElement, HandleDirection, Point } from '@/graphics/shapes'
import { dataTransferImages } from '../clipboard/event-data'
import { followPointer, screenDistance } from '../pointer-gesture'
import type { DrawingCanvasProps, SendCanvasEvent } from './canvas-events'
import { findConnectionTarget, glueFields, withoutGlue } from './connection-targets'
import type { ConnectionTarget, ConnectorEnd, OutlineScreen } from './connection-targets'
import { changeCornerRadius, hasCornerRadius } from './corner-radius'
import { canvasCoordinates } from './pointer'
import type { CanvasPreview } from './preview'
import { dragHandle, middleOf, resizeRotated } from './resize'
import { prepareMoveSnapping, resizeGuides, snapMoveTo, snapResize } from './snapping'
import type { SnapGuides } from './snapping'
import type { DrawingTextEditing } from './text-editing'

export interface InteractionCanvas {
  readonly props: Readonly<DrawingCanvasProps>
  readonly send: SendCanvasEvent
  /** The host's elements, their glued connectors in place. */
  readonly elements: () => readonly DrawingElement[]
  /**
   * May give nothing: `focusCanvas` and `screen` allow for that, while `coordinates` needs a
   * canvas that is there.
   */
  readonly node: () => HTMLElement | undefined
  readonly preview: CanvasPreview
  readonly editing: DrawingTextEditing
}

/**
 * Only the main button can add to a selection, so a right click with Ctrl held does not.
 */
const isAdditive = ({ button, ctrlKey, metaKey, shiftKey }: MouseEvent) =>
  button === 0 && (ctrlKey || metaKey || shiftKey)
const offset = (from: Point, to: Point): Point => ({ x: to.x - from.x, y: to.y - from.y })
const SHAPE = '[data-ui-drawing-element-id]'
/**
 * Unit steps with y growing downwards; `nudge` multiplies them.
 */
const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** Turns what people do with pointer and keys into the canvas's events. The host's elements stay as they are. */
export function useDrawingCanvasInteraction({ props, send, elements, node, preview, editing }: InteractionCanvas) {
  const guides = shallowRef<SnapGuides>({})
  /** Where the end of a connector would hold on. */
  const highlight = shallowRef<ConnectionTarget>()
  const draft = shallowRef<DrawingElement>()
  const marquee = shallowRef<Box>()
  const hoveredId = ref<string>()
  /** While elements are dragged, nothing but them is shown. */
  const isDragging = ref(false)
  // Set only while a selection rectangle is under way, so a new press can end the one before.
  let cancelMarquee: (() => void) | undefined

  const selected = computed(() => new Set(props.selectedElementIds))
  // These come in the order of the elements, not of selecting, and ids without an element drop
  // out.
  const selectedElements = () => elements().filter(({ id }) => selected.value.has(id))
  const selectable = () => elements().filter(({ hidden }) => !hidden)
  const find = (id: string | null | undefined) => elements().find((element) => element.id === id)

  /** Without the ring for whoever moves by keyboard. */
  function focusCanvas() {
    const canvas = node()
    if (!canvas) return
    canvas.setAttribute('data-pressed', 'true')
    canvas.addEventListener('blur', () => canvas.removeAttribute('data-pressed'), { once: true })
    // Without `preventScroll` the page could scroll at the press and bring another place under the
    // pointer.
    canvas.focus({ preventScroll: true })
  }
  const coordinates = () => canvasCoordinates(node()!, props.width, props.height)
  function consume(event: Event) {
    event.preventDefault()
    event.stopPropagation()
  }

  /** What a press on an element takes along: its group, and when it is selected, all that is. */
  function workingSet(element: DrawingElement, isSelected: boolean): DrawingElement[] {
    // Ids lead to groups, and groups to their members. If `a` and `b` are selected and `c` shares
    // a group with `b`, a press on `a` takes all three. An unselected element takes only its own
    // group, and hidden members stay behind.
    const ids = new Set(isSelected ? selected.value : [])
    ids.add(element.id)
    const groups = new Set(elements().flatMap(({ id, groupId }) => (groupId && ids.has(id) ? [groupId] : [])))
    return elements().filter(({ id, groupId, hidden }) => !hidden && (ids.has(id) || (groupId && groups.has(groupId))))
  }

  // One record and several have different events; an empty list sends nothing, so a gesture
  // without a result stays silent.
  function sendUpdates(records: readonly DrawingElement[]) {
    if (records.length === 1) send('updateElement', records[0]!)
    else if (records.length) send('updateElements', [...records])
  }
  // Taking the records also ends the preview, which is why a cancelled drag calls `take` and drops
  // what it gets.
  const commit = () => sendUpdates(preview.take())

  const screen = (): OutlineScreen | undefined => {
    const canvas = node()
    if (!canvas) return undefined
    // Ids come from the host and may hold quotation marks, which would break the selector
    // unescaped.
    const nodeOf = (id: string) => canvas.querySelector(`[data-ui-drawing-element-id="${CSS.escape(id)}"]`)
    return { canvas, width: props.width, height: props.height, nodeOf }
  }

  /** The free end of a connector: on a target nearby, else where the pointer is; with Shift at a multiple of 45°. */
  function resolveEnd(fixed: Point, pointer: Point, isStraight: boolean) {
    // A target less than 4 from the other end is refused; otherwise a short connector would
    // collapse onto the point where it begins.
    const target = findConnectionTarget(
      pointer,
      elements(),
      screen(),
      ({ x, y }) => Math.hypot(x - fixed.x, y - fixed.y) >= 4,
    )
    // A target wins over Shift, so an end that holds on may stand at any angle.
    if (target) return { point: { x: target.x, y: target.y }, target }
    if (!isStraight) return { point: pointer, target }
    // The direction is rounded to an eighth of a turn and the way projected onto it. From (0, 0)
    // to (100, 90) the angle of about 42° becomes 45°, the length about 134.4, and the end stands
    // at (95, 95).
    const way = offset(fixed, pointer)
    const angle = (Math.round(Math.atan2(way.y, way.x) / (Math.PI / 4)) * Math.PI) / 4
    const length = way.x * Math.cos(angle) + way.y * Math.sin(angle)
    return { point: { x: fixed.x + Math.cos(angle) * length, y: fixed.y + Math.sin(angle) * length }, target }
  }

  /* Gestures on elements. Each answers what to do when the pointer has gone some way. */
  type Drag = (delta: Point, event: PointerEvent) => void

  function rotating(working: readonly DrawingElement[], bounds: Box, press: Point): Drag {
    const centre = middleOf(bounds)
    const directionOf = (point: Point) => Math.atan2(point.y - centre.y, point.x - centre.x)
    // The press need not lie straight above the centre; its own direction counts as zero, so
    // nothing jumps at the first move.
    const start = directionOf(press)
    return (delta, { shiftKey }) => {
      // Where `atan2` passes from 180° to -180° the turn may be 360° more or less, which points
      // the same way.
      const turn = ((directionOf({ x: press.x + delta.x, y: press.y + delta.y }) - start) * 180) / Math.PI
      // Each move starts from the elements as they were at the press, not from the last preview,
      // so rounding can't add up.
      preview.show(rotateElements(working, centre, shiftKey ? Math.round(turn / 15) * 15 : turn))
    }
  }

  const changingRadius =
    (element: DrawingElement): Drag =>
    (delta) => {
      // Only the part of the way along the shape's own top side counts. At a rotation of 90° that
      // is purely `delta.y`.
      const angle = ((element.rotation ?? 0) * Math.PI) / 180
      preview.show([changeCornerRadius(element, delta.x * Math.cos(angle) + delta.y * Math.sin(angle))])
    }

  function draggingEnd(connector: DrawingElement, end: ConnectorEnd): Drag {
    // Width and height of a connector may be negative: they lead from its start to its finish,
    // whichever lies further left or up.
    const start = { x: connector.x, y: connector.y }
    const finish = { x: connector.x + connector.width, y: connector.y + connector.height }
    const [dragged, fixed] = end === 'from' ? [start, finish] : [finish, start]
    return (delta, { shiftKey }) => {
      const pointer = { x: dragged.x + delta.x, y: dragged.y + delta.y }
      const { point, target } = resolveEnd(fixed, pointer, shiftKey)
      highlight.value = target
      const [from, to] = end === 'from' ? [point, fixed] : [fixed, point]
      // The old hold is removed before the new one is added. Otherwise a site on the former shape
      // could remain beside a position on the new one, and an end dropped on empty ground would
      // stay tied.
      preview.show([
        {
          ...withoutGlue(connector, end),
          x: from.x,
          y: from.y,
          width: to.x - from.x,
          height: to.y - from.y,
          ...glueFields(end, target),
          // The old bends lead to the old place.
          ...(connector.routePoints && { routePoints: undefined }),
        },
      ])
    }
  }

  function moving(working: readonly DrawingElement[], bounds: Box): Drag {
    const ids = new Set(working.map(({ id }) => id))
    // What can be snapped to stands still during the move, so it is gathered once here and not at
    // each step.
    const references = props.snapEnabled ? prepareMoveSnapping(elements(), ids, props.width, props.height) : undefined
    const moveTo = preview.startMove(working)
    return ({ x, y }, { altKey }) => {
      // Holding Alt turns snapping off for as long as it is held, even in the middle of a drag.
      const snap = references && !altKey ? snapMoveTo(references, bounds, x, y) : { dx: x, dy: y }
      // Where equal spacing decided the place on an axis, its own guides are shown and the plain
      // line of that axis is left out.
      guides.value = props.showGuides
        ? {
            vertical: snap.verticalSpacing ? undefined : snap.vertical,
            horizontal: snap.horizontalSpacing ? undefined : snap.horizontal,
            spacing: snap.spacingGuides,
          }
        : {}
      // One call both shows the shift and yields the moved records for the host.
      send('movePreview', moveTo(snap.dx, snap.dy))
    }
  }

  function resizing(
    working: readonly DrawingElement[],
    bounds: Box,
    direction: HandleDirection,
    isTouch: boolean,
  ): Drag {
    const [only] = working
    const movingIds = new Set(working.map(({ id }) => id))
    return (delta, { altKey, shiftKey }) => {
      // Fingers have no Shift key, so touch keeps the proportions throughout.
      const keepsAspect = shiftKey || isTouch
      // A single turned shape is resized along its own sides. The steps below work with an upright
      // box and its guides, so they are passed over.
      if (working.length === 1 && only!.rotation)
        return preview.show([resizeRotated(only!, direction, delta, keepsAspect)])
      const raw = dragHandle(bounds, direction, delta)
      const snap = snapResize({
        bounds: raw,
        direction,
        elements: elements(),
        movingIds,
        canvasWidth: props.width,
        canvasHeight: props.height,
        snapEnabled: !!props.snapEnabled && !altKey,
      })
      // Proportions are restored after snapping, since a snapped edge alone would distort them.
      // The guides are then worked out from both boxes, as the final one may have left a snapped
      // line.
      const box = keepsAspect ? resizeKeepingAspect(bounds, snap.bounds, direction) : snap.bounds
      guides.value = props.showGuides ? resizeGuides(snap, box, direction) : {}
      preview.show(scaleElements(working, bounds, box))
    }
  }

  function dragFor(
    pressed: Element,
    element: DrawingElement,
    isSelected: boolean,
    press: Point,
    isTouch: boolean,
  ): Drag | undefined {
    const attribute = (name: string) => pressed.closest(`[${name}]`)?.getAttribute(name)
    // Locked members are left out while the rest still moves; if nobody remains there are no
    // bounds and no drag.
    const working = workingSet(element, isSelected).filter(({ locked }) => !locked)
    const bounds = selectionBounds(working)
    if (!bounds) return undefined
    // Handles are asked for first, and a press on none of them means moving. Turning, resizing and
    // moving act on the whole working set, the corner and connector handles on the pressed element
    // alone.
    if (pressed.closest('[data-editor-rotate-handle]')) return rotating(working, bounds, press)
    if (attribute('data-editor-adjustment-handle') === 'corner-radius') {
      return hasCornerRadius(element) ? changingRadius(element) : undefined
    }
    const end = attribute('data-editor-connector-handle')
    if (end === 'start' || end === 'end') return draggingEnd(element, end === 'start' ? 'from' : 'to')
    const direction = attribute('data-editor-resize-handle') as HandleDirection | undefined
    return direction ? resizing(working, bounds, direction, isTouch) : moving(working, bounds)
  }

  /** What is seen there, before an empty frame above it. */
  function pressedElement({ target, clientX, clientY }: MouseEvent): DrawingElement | undefined {
    const element = find(elementIdAt(target as Element))
    // A press outside the element's own node hit a handle, frame or label of it, and must not be
    // passed to what lies beneath.
    const isOnHandle = !(target as Element).closest(SHAPE)
    if (!element || isOnHandle || !isEmptyFrame(element)) return element
    // The list runs from the top down, so the first element that is no empty frame is the one
    // seen. Nodes outside this canvas are left out.
    const below = document
      .elementsFromPoint(clientX, clientY)
      .filter((one) => node()?.contains(one) && one.closest(SHAPE))
      .map((one) => find(elementIdAt(one)))
    return below.find((one) => one && !isEmptyFrame(one)) ?? element
  }

  function elementPointerDown(event: PointerEvent) {
    const pressed = event.target as Element
    const element = pressedElement(event)
    if (!element) return
    consume(event)
    focusCanvas()
    // Read before `select` is sent, because the host may change the selection in answer.
    const wasSelected = selected.value.has(element.id)
    const additive = isAdditive(event)
    // A plain press on a selected element sends nothing, so several selected ones can be dragged
    // together.
    if (additive || !wasSelected) send('select', element.id, additive)
    // Selecting is allowed for locked and read-only elements; what follows would change them.
    if (props.readonly || element.locked || event.button !== 0) return

    const place = coordinates()
    const start = place(event)
    const isFinger = props.interactionMode === 'mobile' && event.pointerType !== 'mouse'
    let drag: Drag | undefined
    let hasStarted = false
    const end = () => {
      isDragging.value = false
      guides.value = {}
      highlight.value = undefined
      send('movePreview', undefined)
    }
    followPointer(event, {
      move(moved) {
        const way = screenDistance(moved, event)
        // A finger trembles, so it has 8 pixels before a drag begins. For a mouse the smallest
        // positive number means that any movement counts, but a move event without movement does
        // not.
        if (!hasStarted && way < (isFinger ? 8 : Number.MIN_VALUE)) return
        // The drag is chosen at the first real movement, so a mere press prepares nothing. An
        // added element counts as selected and brings the others along.
        if (!hasStarted) drag = dragFor(pressed, element, wasSelected || additive, start, isFinger)
        hasStarted = isDragging.value = true
        drag?.(offset(start, place(moved)), moved)
      },
      release() {
        // The preview is declared over before the update is sent. A finger that stayed in place on
        // an already selected element opens its text instead; the first tap only selects.
        end()
        if (hasStarted) commit()
        else if (isFinger && wasSelected && element.kind !== 'image') editing.startTextEdit(undefined, element)
      },
      cancel() {
        end()
        preview.take()
      },
    })
  }

  function dragConnectorSegment(
    event: PointerEvent,
    connector: DrawingElement,
    segment: number,
    isHorizontal: boolean,
  ) {
    if (event.button !== 0 || props.readonly) return
    consume(event)
    const route = connectorRoutePoints(connector)
    // A segment joins the points of its own number and the next, so both must exist on the route.
    if (!route[segment] || !route[segment + 1]) return
    const place = coordinates()
    const start = place(event)
    const end = () => {
      isDragging.value = false
      guides.value = {}
      commit()
    }
    isDragging.value = true
    followPointer(event, {
      move(moved) {
        const way = offset(start, place(moved))
        // A horizontal stretch can only go up or down and a vertical one only sideways, so one
        // part of the way is ignored.
        const { delta, coordinate } = snapElbowSegment(connector, segment, isHorizontal ? way.y : way.x)
        const line = isHorizontal ? { horizontal: coordinate } : { vertical: coordinate }
        guides.value = props.showGuides && coordinate !== undefined ? line : {}
        preview.show([moveElbowSegment(connector, segment, delta)])
      },
      release: end,
      cancel: end,
    })
  }

  function drawConnector(event: PointerEvent, from?: ConnectionTarget) {
    if (event.button !== 0 || props.readonly) return
    consume(event)
    focusCanvas()
    const place = coordinates()
    const press = place(event)
    // A drag from a connection point brings its target along; with the tool the start is looked
    // for at the press, and without a find it stays free.
    const start = from ?? findConnectionTarget(press, elements(), screen())
    const startPoint = start ? { x: start.x, y: start.y } : press
    const update = (moved: PointerEvent) => {
      const { point, target } = resolveEnd(startPoint, place(moved), moved.shiftKey)
      const line = {
        ...startPoint,
        width: point.x - startPoint.x,
        height: point.y - startPoint.y,
        ...glueFields('from', start),
        ...glueFields('to', target),
      }
      highlight.value = target
      // The draft has a made-up id and serves only for showing; what is sent to create a connector
      // is `line`, without id or kind.
      draft.value = {
        id: '__connector-draft__',
        kind: 'connector',
        connectorType: 'elbow',
        endArrow: 'triangle',
        ...line,
      }
      send('renderPreview', [...elements(), draft.value])
      return line
    }
    const end = () => {
      draft.value = undefined
      highlight.value = undefined
      send('renderPreview', undefined)
    }
    // Called once before any movement, so the draft is there from the press on.
    update(event)
    followPointer(event, {
      move: update,
      release(released) {
        // The release may lie beyond the last move, so the line is worked out once more.
        const line = update(released)
        if (Math.hypot(line.width, line.height) >= 4) send('createConnector', line)
        // Who only clicks on a connection point means its shape.
        else if (from) send('select', from.elementId, isAdditive(event))
        end()
      },
      cancel: end,
    })
  }

  function toolPointerDown(event: PointerEvent) {
    if (props.readonly || event.button !== 0) return
    if (props.tool === 'connector') return drawConnector(event)
    consume(event)
    focusCanvas()
    const place = coordinates()
    const start = place(event)
    const end = (released?: PointerEvent) => {
      marquee.value = undefined
      // `elementBounds` turns a drag to the left or upwards, with its negative size, into an
      // upright box.
      const { x, y, width, height } = elementBounds({ ...start, ...sizeTo(start, released ? place(released) : start) })
      // Each direction has its own minimum. From (150, 60) to (50, 58) the width of 100 and x = 50
      // are kept, while the height of 2 gives way to 56 and y goes back to 60.
      send('createTextBlock', {
        x: width >= 4 ? x : start.x,
        y: height >= 4 ? y : start.y,
        width: width >= 4 ? width : 220,
        height: height >= 4 ? height : 56,
      })
    }
    followPointer(event, {
      move: (moved) => (marquee.value = elementBounds({ ...start, ...sizeTo(start, place(moved)) })),
      release: end,
      // A touch that turns into scrolling draws nothing.
      cancel: () => (marquee.value = undefined),
    })
  }

  function marqueePointerDown(event: PointerEvent) {
    if (event.button !== 0) return
    cancelMarquee?.()
    event.preventDefault()
    focusCanvas()
    // Kept from the press on: with a modifier the hits join what was selected, without one they
    // replace it.
    const base = event.ctrlKey || event.metaKey || event.shiftKey ? [...selected.value] : []
    const place = coordinates()
    const start = place(event)
    const end = () => {
      marquee.value = undefined
      cancelMarquee = undefined
    }
    cancelMarquee = followPointer(event, {
      move(moved) {
        // Under 4 pixels the press is still a click. Once the rectangle is there it may shrink
        // below that again.
        if (!marquee.value && screenDistance(moved, event) < 4) return
        marquee.value = elementBounds({ ...start, ...sizeTo(start, place(moved)) })
      },
      release() {
        // Read before `end` clears it. After a click there is no area and so no hit, which empties
        // the selection unless a modifier kept it.
        const area = marquee.value
        const hits = area ? selectable().filter((element) => touches(elementBounds(element), area)) : []
        end()
        // The set keeps an element from being listed twice when it was selected and is hit again.
        send('selectionChange', [...new Set([...base, ...hits.map(({ id }) => id)])])
        focusCanvas()
      },
      cancel: end,
    })
  }

  function canvasPointerDown(event: PointerEvent) {
    if (props.preview) return
    const target = event.target as Element
    // Text being typed and the connection buttons deal with their own presses; taking them here
    // would move the focus away.
    if (target.closest('[data-ui-drawing-text-editor], [data-ui-drawing-text-slot], [data-ui-drawing-auto-connect]'))
      return
    // A tool comes before elements, so something can be drawn on top of a shape.
    if (props.tool && props.tool !== 'pointer') toolPointerDown(event)
    else if (elementIdAt(target)) elementPointerDown(event)
    else marqueePointerDown(event)
  }

  function nudge(working: readonly DrawingElement[], event: KeyboardEvent): boolean {
    const way = ARROWS[event.key]
    // One locked element holds back all of them. The key then counts as not taken and is left to
    // the page.
    if (!way || !working.length || props.readonly || working.some(({ locked }) => locked)) return false
    const step = event.shiftKey ? 10 : 1
    sendUpdates(translateElements(working, way.x * step, way.y * step))
    return true
  }

  function sendDelete(ids: readonly string[]) {
    if (ids.length === 1) send('deleteElement', ids[0]!)
    else if (ids.length) send('deleteElements', [...ids])
  }

  /** Keys for the element that has the focus. Answers whether it took the key. */
  function elementKeydown(event: KeyboardEvent, element: DrawingElement): boolean {
    const hasModifier = event.ctrlKey || event.metaKey || event.altKey
    if (event.key === 'Enter' && !hasModifier) {
      // Not taken, so the key goes on to the shortcuts and then to the page.
      if (props.readonly || element.kind === 'image') return false
      editing.startTextEdit(event, element)
      return true
    }
    // Like any button; with Ctrl or Shift one element joins the others.
    if (event.key === ' ') {
      send('select', element.id, event.ctrlKey || event.metaKey || event.shiftKey)
      return true
    }
    const working = workingSet(element, selected.value.has(element.id))
    if (event.key === 'Delete' || event.key === 'Backspace') {
      if (!props.readonly && !working.some(({ locked }) => locked)) sendDelete(working.map(({ id }) => id))
      // Taken even if nothing was deleted. Otherwise `canvasShortcut` would get the key, and it
      // looks for locks only among the selected elements, not in the rest of their groups.
      return true
    }
    return nudge(working, event)
  }

  function canvasKeydown(event: KeyboardEvent) {
    // Something inside the canvas, such as a text editor, may have used the key already.
    if (props.preview || event.defaultPrevented) return
    const focused = (event.target as Element).closest('[data-ui-drawing-element-id]')
    const element = find(focused?.getAttribute('data-ui-drawing-element-id'))
    // The event is stopped only if someone took the key, so Tab and the like keep working.
    if ((element && elementKeydown(event, element)) || canvasShortcut(event)) consume(event)
  }

  function canvasShortcut(event: KeyboardEvent): boolean {
    const selection = selectedElements()
    // Empty without Ctrl or Meta, so plain letters match nothing; lower case because Shift and
    // Caps Lock give capitals.
    const letter = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : ''
    if (selection.length && letter === 'c') send('copyElements', selection)
    else if (selection.length && letter === 'x') {
      // In a read-only canvas nothing is sent, but the key still counts as taken, which keeps the
      // browser's own action away.
      if (!props.readonly) send('cutElements', selection)
    } else if (selection.length && letter === 'd') {
      if (!props.readonly) send('duplicateElements', selection)
    } else if (event.key === 'Escape') {
      if (props.tool && props.tool !== 'pointer') send('toolCancel')
      else if (selected.value.size) send('selectionChange', [])
      // The next one leads out of the canvas.
      else return false
    } else if (letter === 'a') {
      send(
        'selectionChange',
        selectable().map(({ id }) => id),
      )
    } else if ((event.key === 'Delete' || event.key === 'Backspace') && selected.value.size) {
      // A single locked element keeps the whole selection from being deleted.
      const isLocked = selection.some(({ locked }) => locked)
      if (!props.readonly && !isLocked) send('deleteElements', [...selected.value])
    } else return nudge(selection, event)
    return true
  }

  function canvasContextMenu(event: MouseEvent) {
    if (props.preview) return
    const id = elementIdAt(event.target as Element)
    // A menu on a selected element keeps the selection, on another it selects that one alone, and
    // on empty ground it clears it. This is sent before the menu is opened, so the menu can go by
    // the new selection.
    if (!id || !selected.value.has(id)) send('selectionChange', id ? [id] : [])
    send('openMenu', event, id)
  }

  function canvasPaste(event: ClipboardEvent) {
    const { clipboardData } = event
    if (props.preview || !clipboardData) return
    // The two text types must match to their end, so `text/uri-list` fails, while anything may
    // follow `application/` and `web `.
    const isKnown = (type: string) => /^(?:text\/(?:plain|html)$|application\/|web )/i.test(type)
    const isUsable =
      props.hasClipboardContent ||
      [...clipboardData.types].some(isKnown) ||
      dataTransferImages(clipboardData).length > 0
    if (!isUsable) return
    consume(event)
    // When read-only the paste is consumed without a request, so it doesn't land elsewhere on the
    // page.
    if (!props.readonly) send('pasteRequest', clipboardData)
  }

  /** Lets pictures be dropped here; anything else is left to what lies around the canvas. */
  function canvasDragOver(event: DragEvent) {
    // Browsers withhold the files until the drop, so only the announced types can be judged here.
    const hasPicture = [...(event.dataTransfer?.items ?? [])].some(({ type }) => type.startsWith('image/'))
    if (hasPicture && !props.readonly && !props.preview) event.preventDefault()
  }

  /** Pictures that are dropped onto the canvas. */
  function canvasDrop(event: DragEvent) {
    // With no usable picture the event is left untouched for others.
    const files = props.readonly || props.preview ? [] : dataTransferImages(event.dataTransfer)
    if (!files.length) return
    consume(event)
    send('pasteExternalImages', files)
  }

  function trackHover({ target, relatedTarget, type }: PointerEvent) {
    if (props.preview) return
    // On leaving, `target` is what the pointer left and `relatedTarget` what it enters, which is
    // null outside the page.
    const next = (type === 'pointerout' ? relatedTarget : target) as Element | null
    // The points of a shape stand half outside of it.
    if (next?.closest?.('[data-ui-drawing-connection-handle]')) return
    // Away from every element this becomes undefined. Over a connection point the last shape was
    // kept above, or its points would vanish when reached for.
    hoveredId.value =
      next?.closest?.('[data-ui-drawing-element-id]')?.getAttribute('data-ui-drawing-element-id') ?? undefined
  }

  return {
    guides,
    highlight,
    draft,
    marquee,
    hoveredId,
    isDragging,
    pressedElement,
    canvasPointerDown,
    dragConnectorSegment,
    drawConnector,
    canvasKeydown,
    canvasContextMenu,
    canvasPaste,
    canvasDragOver,
    canvasDrop,
    trackHover,
    // Sent at once and without a preview, for single steps outside a gesture.
    changeRadius: (element: DrawingElement, by: number) => sendUpdates([changeCornerRadius(element, by)]),
  }
}

/**
 * Negative when the pointer went left or up; callers that need an upright box pass the result
 * through `elementBounds`.
 */
const sizeTo = (from: Point, to: Point) => ({ width: to.x - from.x, height: to.y - from.y })

/** Boxes whose edges touch meet as well. */
const touches = (a: Box, b: Box) =>
  a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height

/** The element in whose node, or selection frame, something lies. */
function elementIdAt(target: Element): string | undefined {
  // An element's own node comes first, then its selection frame, then its label, as the last two
  // may lie outside that node.
  const id =
    target.closest('[data-ui-drawing-element-id]')?.getAttribute('data-ui-drawing-element-id') ??
    target.closest('[data-editor-overlay-element-id]')?.getAttribute('data-editor-overlay-element-id') ??
    target.closest('[data-ui-drawing-label]')?.getAttribute('data-ui-drawing-label')
  return id ?? undefined
}
