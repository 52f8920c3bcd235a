/** Where a dragged pointer is. At the edge of a window that fills the screen it counts as beyond it. */
export type DraggedPointer = Pick<PointerEvent, 'clientX' | 'clientY' | 'shiftKey'>

/** What a pressed pointer does until it is let go. */
export interface PointerDrag {
  move(pointer: DraggedPointer): void
  /** Not called when the drag was cancelled, as by a finger that begins to scroll or stays until the menu opens. */
  end?(event: PointerEvent): void
  finally?(): void
}

/** So near to the edge a selection goes on slowly, so that people can stop at the next column. */
const NEAR_PX = 32

const beyondWindow = (at: number, size: number) => (at <= 0 ? -1 : at >= size - 1 ? size + 1 : at)

/**
 * Follows the pointer over the whole window. While it stands still outside of `area`, the last move is repeated, so that
 * a selection goes on beyond the edge.
 */
export function dragOverSheet(start: PointerEvent, area: HTMLElement | undefined, drag: PointerDrag): () => void {
  const { pointerId } = start
  let last: DraggedPointer | undefined
  /** Pixels. */
  const distanceOutside = ({ clientX: x, clientY: y }: DraggedPointer) => {
    const box = area?.getBoundingClientRect()
    return box ? Math.max(box.left - x, x - box.right, box.top - y, y - box.bottom) : 0
  }
  let ticks = 0
  const repeat = setInterval(() => {
    const distance = last ? distanceOutside(last) : 0
    if (distance > 0 && ++ticks % (distance < NEAR_PX ? 3 : 1) === 0) drag.move(last!)
  }, 50)
  const move = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    const { clientX, clientY, shiftKey } = event
    last = {
      clientX: beyondWindow(clientX, window.innerWidth),
      clientY: beyondWindow(clientY, window.innerHeight),
      shiftKey,
    }
    drag.move(last)
  }
  const stop = (end?: PointerEvent) => {
    clearInterval(repeat)
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', up)
    window.removeEventListener('pointercancel', cancel)
    window.removeEventListener('contextmenu', hold, true)
    if (end) drag.end?.(end)
    drag.finally?.()
  }
  const up = (event: PointerEvent) => {
    if (event.pointerId === pointerId) stop(event)
  }
  const cancel = (event: PointerEvent) => {
    if (event.pointerId === pointerId) stop()
  }
  const hold = () => {
    if (start.pointerType === 'touch') stop()
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', up)
  window.addEventListener('pointercancel', cancel)
  window.addEventListener('contextmenu', hold, true)
  return () => stop()
}
