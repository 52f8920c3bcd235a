export interface PointerGesture {
  /** Called for each move, from where the pointer has gone further than the slack. */
  move(event: PointerEvent): void
  /** Without `isDrag` it was a click: the pointer never went further than the slack. */
  release(event: PointerEvent, isDrag: boolean): void
  cancel(): void
}

export interface PointerGestureOptions {
  /** Hears the pointer wherever it goes. Must stay in the page; what is pressed unless given. */
  readonly surface?: Element
  /** How far a click may go with an unsteady hand, in pixels of the screen. */
  readonly slack?: number
}

/**
 * Follows one pointer from its press to its release, wherever it goes; other pointers don't count. Returns what cancels
 * the gesture, and does nothing once it has ended.
 */
export function followPointer(
  press: PointerEvent,
  gesture: PointerGesture,
  { surface, slack }: PointerGestureOptions = {},
): () => void {
  const { pointerId } = press
  const node = surface ?? (press.target instanceof Element ? press.target : undefined)
  const ended = new AbortController()
  const { signal } = ended
  let isDrag = slack === undefined
  try {
    node?.setPointerCapture(pointerId)
  } catch {
    // The pointer is up already; its release is on the way.
  }
  function end() {
    ended.abort()
    if (node?.hasPointerCapture(pointerId)) node.releasePointerCapture(pointerId)
  }
  const cancel = () => {
    if (signal.aborted) return
    end()
    gesture.cancel()
  }
  const hear = (type: 'pointermove' | 'pointerup' | 'pointercancel', act: (event: PointerEvent) => void) =>
    window.addEventListener(type, (event) => event.pointerId === pointerId && act(event), { capture: true, signal })
  hear('pointermove', (event) => {
    isDrag ||= screenDistance(event, press) > slack!
    if (isDrag) gesture.move(event)
  })
  hear('pointerup', (event) => {
    end()
    gesture.release(event, isDrag)
  })
  hear('pointercancel', cancel)
  // A selection left under the pointer would be dragged instead, which cancels the pointer.
  window.addEventListener('dragstart', (event) => event.preventDefault(), { capture: true, signal })
  // A finger that rests opens a menu: when it lets go, that is no tap.
  window.addEventListener('contextmenu', cancel, { capture: true, signal })
  return cancel
}

/** Pixels of the screen between two places of a pointer. */
export const screenDistance = (a: MouseEvent, b: MouseEvent) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)
