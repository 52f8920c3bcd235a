/** What browsers draw above the rest of the page. `:is` passes over words that older ones don't know. */
const ABOVE_PAGE = ':is(dialog, [popover], :fullscreen)'

/**
 * Where a box has to stand to be seen over an element: a host may show its editor in full screen or in a dialog, which
 * cover everything at the end of the page.
 */
export function layerAbove(place: Element): HTMLElement {
  const { body } = place.ownerDocument
  // A sheet closes with the command that was chosen in it.
  const element = place.isConnected ? place : body
  // Nothing has the keyboard: what covers the page is what people see.
  const above = element === body ? [...body.querySelectorAll(':is(dialog:modal, :fullscreen)')].at(-1) : undefined
  const layer = above ?? element.closest(ABOVE_PAGE)
  return layer instanceof HTMLElement && !layer.contains(body) ? layer : body
}
