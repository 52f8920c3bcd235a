/**
 * For an item that opens a submenu, when the pointer leaves it. The menu keeps the submenu open for a pointer that is on
 * its way there, and knows the way from moves over the item. A quick pointer makes none: it leaves with its first.
 */
export function showWay(event: PointerEvent): void {
  const { clientX, clientY, pointerType } = event
  const move = new PointerEvent('pointermove', { bubbles: true, clientX, clientY, pointerType })
  event.currentTarget!.dispatchEvent(move)
}
