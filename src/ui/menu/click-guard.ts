/**
 * Swallows the end of the very press that opened a menu, so that letting the button go neither chooses an item
 * nor acts on the page beneath. Ends with the first click after it, or when the answer is called.
 */
export function guardOpeningPress(view: Window): () => void {
  let pressedAnew = false
  const types = ['pointerdown', 'pointerup', 'mouseup', 'click'] as const
  const end = () => {
    for (const type of types) view.removeEventListener(type, guard, true)
  }
  function guard(event: Event) {
    if (event.type === 'pointerdown') {
      pressedAnew = true
      return
    }
    const byFinger = event instanceof PointerEvent && (event.pointerType === 'touch' || event.pointerType === 'pen')
    // Keys and screen readers click without a press.
    const isPress = event.type !== 'click' || (event as MouseEvent).detail > 0
    if (!pressedAnew && !byFinger && isPress) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    if (event.type === 'click') end()
  }
  for (const type of types) view.addEventListener(type, guard, true)
  return end
}
