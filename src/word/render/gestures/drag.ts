import { wordClasses } from '../marks'

export interface DragSteps {
  /** Pixels of the page since the press, whatever its zoom. */
  move(x: number, y: number, event: PointerEvent): void
  /** The button was let go after some way. */
  commit(event: PointerEvent): void
  /** Always the last step, also when the gesture was broken off. */
  end?(): void
}

const THRESHOLD = 3

/** How large an element is shown: as its page is, and smaller in a figure that was made to fit a narrow window. */
export function pageScale(element: Element): number {
  const page = element.closest<HTMLElement>(`.${wordClasses.page}`)
  const floating = element.closest('[data-word-anchor-overlay]')
  const fitted = (floating && Number.parseFloat(getComputedStyle(floating).scale)) || 1
  const scale = page ? (fitted * page.getBoundingClientRect().width) / page.offsetWidth : 1
  return Number.isFinite(scale) && scale > 0 ? scale : 1
}

/** The end of a drag is no click on what lies under the pointer there. */
function ignoreClick(): void {
  const over = new AbortController()
  window.addEventListener('click', (event) => event.stopPropagation(), { capture: true, signal: over.signal })
  setTimeout(() => over.abort())
}

/** Follows a pressed pointer until it is let go. Gives a function that breaks the gesture off. */
export function followDrag(press: PointerEvent, steps: DragSteps): () => void {
  const scale = pageScale(press.target as Element)
  let hasMoved = false
  const move = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return
    const [x, y] = [event.clientX - press.clientX, event.clientY - press.clientY]
    hasMoved ||= Math.hypot(x, y) >= THRESHOLD
    if (!hasMoved) return
    event.preventDefault()
    steps.move(x / scale, y / scale, event)
  }
  const stop = () => {
    for (const [name, listener] of listeners) window.removeEventListener(name, listener as EventListener, true)
    steps.end?.()
  }
  const release = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return
    if (hasMoved) {
      ignoreClick()
      steps.commit(event)
    }
    stop()
  }
  const escape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    stop()
  }
  const listeners = [
    ['pointermove', move],
    ['pointerup', release],
    ['pointercancel', stop],
    ['keydown', escape],
  ] as const
  for (const [name, listener] of listeners)
    window.addEventListener(name, listener as EventListener, { capture: true, passive: false })
  return stop
}
