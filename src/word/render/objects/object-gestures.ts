import type { EquationNode } from '@/word/model'
import { computed, onBeforeUnmount, shallowRef } from 'vue'
import { isInline } from '../../layout'
import { followDrag } from '../gestures/drag'
import { sendRequest } from '../gestures/requests'
import { arrowStep, type HandleDirection, resizeByHandle } from '../gestures/resize-by-handle'
import { wordAttributes as marks } from '../marks'
import { useWordRendering, type WordRendering } from '../rendering'
import type { PlacedObject } from './object-placement'
import type { ObjectSize, ResizedObject } from './picture-style'

export interface ObjectGestureOptions {
  node(): PlacedObject
  size(): ObjectSize
  /** The smallest that the object may become. */
  minimum(): ObjectSize
  /** Corners keep the proportions of pictures, unless Shift is held; those of others only with Shift. */
  keepsProportions: boolean
}

/** An object apart from the lines can be dragged before it is selected. From one within a line, dragging marks text. */
function isLoose(node: PlacedObject | EquationNode, frame: HTMLElement, { pointerType }: PointerEvent): boolean {
  const isBesideText = node.type !== 'math' && !isInline(node) && node.wrap !== 'behindText'
  // A finger scrolls. Headers are changed in an editor of their own.
  return isBesideText && pointerType === 'mouse' && frame.parentElement?.isContentEditable === true
}

/** How far the pointer went along the upper side of an object, which may be turned, and along its left one. */
export function alongSides(x: number, y: number, degrees = 0): readonly [across: number, down: number] {
  const turn = (degrees * Math.PI) / 180
  return [x * Math.cos(turn) + y * Math.sin(turn), y * Math.cos(turn) - x * Math.sin(turn)]
}

/** Beside the text an object's far edges stay while its left or upper one is pulled. What is aligned stays aligned. */
export function startShift(node: PlacedObject, direction: HandleDirection, from: ObjectSize, to: ObjectSize) {
  const { horizontalPosition: across, verticalPosition: down, alignment } = node
  const isAligned = across?.align ?? (across?.offsetPx === undefined && alignment)
  return {
    x: direction.includes('w') && !isInline(node) && !isAligned ? from.width - to.width : 0,
    y: direction.includes('n') && !isInline(node) && !down?.align ? from.height - to.height : 0,
  }
}

/** An object goes along with the pointer, and with it all that are selected beside the text. Nothing changes until it is let go, and then by a request. */
export function useObjectMove(node: () => PlacedObject | EquationNode) {
  const rendering = useWordRendering()
  const own = shallowRef<WordRendering['draggedBy']>()
  const isAmongSelected = () => {
    const object = node()
    return object.type !== 'math' && !isInline(object) && rendering.selectedObjectIds.has(object.id)
  }
  const offset = computed(() => own.value ?? (isAmongSelected() ? rendering.draggedBy : undefined))
  let cancel: (() => void) | undefined
  onBeforeUnmount(() => cancel?.())

  function startMove(event: PointerEvent) {
    const target = event.target as HTMLElement
    const object = node()
    const isOwnControl = target.closest('button, input, textarea, [data-ui-drawing-text-editor]') !== null
    if (event.button !== 0 || event.defaultPrevented || rendering.readonly || isOwnControl) return
    const frame = event.currentTarget as HTMLElement
    if (rendering.selectedObjectIds.has(object.id)) event.stopPropagation()
    else if (isLoose(object, frame, event)) {
      frame.closest<HTMLElement>('[contenteditable="true"]')?.focus({ preventScroll: true })
    } else return
    event.preventDefault()
    cancel?.()
    const wrap = object.type === 'math' ? undefined : object.wrap
    cancel = followDrag(event, {
      move(x, y) {
        own.value = { x, y }
        if (isAmongSelected()) rendering.draggedBy = own.value
      },
      commit({ clientX, clientY }) {
        const { x: deltaX, y: deltaY } = own.value!
        sendRequest(frame, 'word-object-move', { nodeId: object.id, wrap, clientX, clientY, deltaX, deltaY })
      },
      end: () => (own.value = rendering.draggedBy = undefined),
    })
  }
  return { offset, startMove }
}

/** How much smaller an object is shown than it is, to fit a narrow window. */
function fitOf(handle: EventTarget): number {
  const frame = (handle as Element).closest(`[${marks.nodeId}]`)
  return (frame && Number.parseFloat(getComputedStyle(frame).zoom)) || 1
}

/** Moving and resizing of an object on the page. */
export function useObjectGestures({ node, size, minimum, keepsProportions }: ObjectGestureOptions) {
  const rendering = useWordRendering()
  const preview = shallowRef<ResizedObject>()
  let cancel: (() => void) | undefined
  onBeforeUnmount(() => cancel?.())

  const resized = (
    direction: HandleDirection,
    dx: number,
    dy: number,
    isShift: boolean,
    fit: number,
  ): ResizedObject => {
    const own = size()
    const [width, height] = [own.width * fit, own.height * fit]
    const least = minimum()
    const isCorner = direction.length === 2
    const proportional = isCorner && keepsProportions !== isShift
    const limits = { minimumWidth: least.width, minimumHeight: least.height }
    const shown = resizeByHandle({ direction, dx, dy, proportional, width, height, ...limits })
    // What gets smaller than the window goes along with the pointer; the rest is made to fit again.
    const next = shown.width < width ? shown : { width: shown.width / fit, height: shown.height / fit }
    return { ...next, ...startShift(node(), direction, own, next) }
  }

  const report = (target: EventTarget, next: ResizedObject, isAhead = false) =>
    sendRequest(target, 'word-object-resize', {
      nodeId: node().id,
      widthPx: Math.round(next.width * 100) / 100,
      heightPx: Math.round(next.height * 100) / 100,
      fromWidthPx: size().width,
      fromHeightPx: size().height,
      deltaX: next.x,
      deltaY: next.y,
      isAhead,
    })

  function startResize(event: PointerEvent, direction: HandleDirection) {
    if (rendering.readonly || event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    cancel?.()
    const target = event.currentTarget as HTMLElement
    const fit = fitOf(target)
    const object = node()
    const turn = object.type === 'inlinePicture' ? object.rotation : 0
    cancel = followDrag(event, {
      move: (x, y, { shiftKey }) => (preview.value = resized(direction, ...alongSides(x, y, turn), shiftKey, fit)),
      commit: () => preview.value && report(target, preview.value),
      end: () => (preview.value = undefined),
    })
  }

  function resizeByKeyboard(event: KeyboardEvent, direction: HandleDirection) {
    const { altKey, shiftKey } = event
    // Drawings have their own proportions inside: for them Shift is the fine step, too.
    const isDrawing = node().type === 'inlineDrawing'
    const step = arrowStep(event, altKey || (isDrawing && shiftKey))
    if (!step) return
    event.preventDefault()
    event.stopPropagation()
    report(event.currentTarget!, resized(direction, ...step, shiftKey && !isDrawing, fitOf(event.currentTarget!)), true)
  }

  return { ...useObjectMove(node), preview, startResize, resizeByKeyboard }
}
