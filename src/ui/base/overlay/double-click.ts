/** Milliseconds and pixels between the presses of a double click; fingers are less exact. */
const LONGEST = 500
const FARTHEST = 5
const FARTHEST_FINGER = 24

/** A busy page hears of a press much later than it was made. */
const PATIENCE = 10_000

const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const

function isSecond(first: PointerEvent, next: PointerEvent): boolean {
  const farthest = next.pointerType === 'touch' ? FARTHEST_FINGER : FARTHEST
  return (
    next.button === first.button &&
    next.timeStamp - first.timeStamp < LONGEST &&
    Math.hypot(next.clientX - first.clientX, next.clientY - first.clientY) < farthest
  )
}

/**
 * Whoever double-clicks "OK" means it once. Called for each press in something that may close by it: the next press of
 * the same double click does nothing if it lands elsewhere, as in the document that the first one has uncovered, or
 * while that fades.
 */
export function keepDoubleClick(press: PointerEvent, isOpen: () => boolean = () => true): void {
  const layer = press.currentTarget as Element
  const listening = new AbortController()
  let last = press
  let isStray = false
  function follow(event: MouseEvent) {
    if (event.type === 'pointerdown') {
      const isInside = isOpen() && layer.contains(event.target as Node)
      isStray = !isInside && isSecond(last, event as PointerEvent)
      if (!isStray) return listening.abort()
      last = event as PointerEvent
    }
    // Keys click, too.
    if (!isStray || (event.type === 'click' && event.detail === 0)) return
    event.stopImmediatePropagation()
    // Without it the mouse's own events wouldn't follow, and the text beneath would take the keyboard.
    if (event.type !== 'pointerdown') event.preventDefault()
  }
  const options = { capture: true, signal: listening.signal }
  for (const type of types) window.addEventListener(type, follow, options)
  setTimeout(() => listening.abort(), PATIENCE)
}
