/** Milliseconds between the presses of a double click. For mice people choose it, and their browser knows. */
const LONGEST = 500
const LONGEST_CHOICE = 900
/** Pixels between them; fingers are less exact. */
const FARTHEST = 5
const FARTHEST_FINGER = 24

/** A busy page hears of a press much later than it was made. */
const PATIENCE = 10_000

const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const

function maybeSecond(first: PointerEvent, next: PointerEvent): boolean {
  const { pointerType } = next
  return (
    next.button === first.button &&
    next.timeStamp - first.timeStamp < (pointerType === 'mouse' ? LONGEST_CHOICE : LONGEST) &&
    Math.hypot(next.clientX - first.clientX, next.clientY - first.clientY) <
      (pointerType === 'touch' ? FARTHEST_FINGER : FARTHEST)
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
    const { type, target, detail } = event
    if (type === 'pointerdown') {
      const isInside = isOpen() && target instanceof Node && layer.contains(target)
      isStray = !isInside && maybeSecond(last, event as PointerEvent)
      if (!isStray) return listening.abort()
      last = event as PointerEvent
    } else if (type === 'mousedown' && isStray && detail === 1 && last.pointerType === 'mouse') {
      // Only now the browser counts: this is another click, which went to the same place.
      listening.abort()
      target!.dispatchEvent(new PointerEvent('pointerdown', last))
      return
    }
    // Keys click, too.
    if (!isStray || (type === 'click' && detail === 0)) return
    event.stopImmediatePropagation()
    // Without it the mouse's own events wouldn't follow, and the text beneath would take the keyboard.
    if (type !== 'pointerdown') event.preventDefault()
  }
  const options = { capture: true, signal: listening.signal }
  for (const type of types) window.addEventListener(type, follow, options)
  setTimeout(() => listening.abort(), PATIENCE)
}
