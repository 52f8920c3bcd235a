/** What a pressed pointer does until it is let go. */
export interface PointerDrag {
  move(event: PointerEvent): void
  /** Not called when the drag was cancelled, as by the start of a scroll on a touch screen. */
  end?(event: PointerEvent): void
  finally?(): void
}

/**
 * Follows the pointer over the whole window. While it stands still outside of `area`, the last move is repeated, so that
 * a selection goes on beyond the edge.
 */
export function dragOverSheet(start: PointerEvent, area: HTMLElement | undefined, drag: PointerDrag): () => void {
  const { pointerId } = start
  let last = start
  const isOutside = () => {
    const box = area?.getBoundingClientRect()
    const { clientX: x, clientY: y } = last
    return !!box && (x < box.left || x > box.right || y < box.top || y > box.bottom)
  }
  const repeat = setInterval(() => last !== start && isOutside() && drag.move(last), 50)
  const move = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    last = event
    drag.move(event)
  }
  const stop = (end?: PointerEvent) => {
    clearInterval(repeat)
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', up)
    window.removeEventListener('pointercancel', cancel)
    if (end) drag.end?.(end)
    drag.finally?.()
  }
  const up = (event: PointerEvent) => {
    if (event.pointerId === pointerId) stop(event)
  }
  const cancel = (event: PointerEvent) => {
    if (event.pointerId === pointerId) stop()
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', up)
  window.addEventListener('pointercancel', cancel)
  return () => stop()
}
