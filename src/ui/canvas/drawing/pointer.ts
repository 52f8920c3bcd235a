import type { Point } from '@/graphics/shapes'

export interface PointerGesture {
  /** Called for each move; a press that stays where it is calls it never. */
  move(event: PointerEvent): void
  release(event: PointerEvent): void
  cancel(): void
}

/**
 * Follows one pointer from its press to its release, wherever it goes; other pointers don't count. Returns what cancels
 * the gesture.
 */
export function followPointer(press: PointerEvent, gesture: PointerGesture): () => void {
  const { pointerId } = press
  const node = press.target instanceof Element ? press.target : undefined
  try {
    node?.setPointerCapture(pointerId)
  } catch {
    // The pointer is up already; its release is on the way.
  }
  const end = () => {
    window.removeEventListener('pointermove', move, true)
    window.removeEventListener('pointerup', release, true)
    window.removeEventListener('pointercancel', cancel, true)
    if (node?.hasPointerCapture(pointerId)) node.releasePointerCapture(pointerId)
  }
  const move = (event: PointerEvent) => {
    if (event.pointerId === pointerId) gesture.move(event)
  }
  const release = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    end()
    gesture.release(event)
  }
  const cancel = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    end()
    gesture.cancel()
  }
  window.addEventListener('pointermove', move, true)
  window.addEventListener('pointerup', release, true)
  window.addEventListener('pointercancel', cancel, true)
  return () => {
    end()
    gesture.cancel()
  }
}

/** Pixels of the screen between two places of a pointer. */
export const screenDistance = (a: MouseEvent, b: MouseEvent) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)

/** From places on the screen to canvas units, however the canvas is scaled. Measures once. */
export function canvasCoordinates(canvas: Element, width: number, height: number): (event: MouseEvent) => Point {
  const box = canvas.getBoundingClientRect()
  return ({ clientX, clientY }) => ({
    x: ((clientX - box.left) * width) / Math.max(1, box.width),
    y: ((clientY - box.top) * height) / Math.max(1, box.height),
  })
}
