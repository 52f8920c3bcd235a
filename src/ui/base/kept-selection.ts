import { textPlaceAt } from './text-place'

type Place = readonly [Node, number]

/** The part of an area, or of an element in it, that is seen and nearest to a point of the window. */
export function nearestShown(x: number, y: number, area: Element, part = area): readonly [x: number, y: number] {
  const outer = area.getBoundingClientRect()
  const inner = part.getBoundingClientRect()
  const near = (value: number, starts: number[], ends: number[]) =>
    Math.max(Math.min(value, Math.min(...ends) - 2), Math.max(...starts) + 1)
  return [
    near(x, [outer.left, inner.left], [outer.left + area.clientWidth, inner.right]),
    near(y, [outer.top, inner.top], [outer.top + area.clientHeight, inner.bottom]),
  ]
}

/**
 * Keeps what a mouse selects within an area of text that is only read: a pointer beside it selects up to the nearest place
 * that is seen, while the area scrolls. Browsers would go on into whatever lies there: from the rest of the document to
 * the words of the status bar, or into an editor beside it, where the next letter would replace the text.
 *
 * Areas that have pages tell whether a pointer is upon one, and the place that is meant beside it.
 *
 * Returns what ends it.
 */
export function keepSelectionInside(
  area: HTMLElement,
  isUpon: (target: Node) => boolean = (target) => area.contains(target),
  placeBeside: (x: number, y: number) => Place | undefined = (x, y) => textPlaceAt(...nearestShown(x, y, area)),
): () => void {
  const ending = new AbortController()
  let drag: AbortController | undefined

  function press(event: PointerEvent) {
    drag?.abort()
    if (event.button !== 0 || event.pointerType !== 'mouse') return
    drag = new AbortController()
    const options = { capture: true, signal: drag.signal }
    const end = () => drag?.abort()
    let start: Place | undefined
    let reached: Place | undefined
    let pointer = event

    const isBeside = () => !isUpon(pointer.target as Node)
    const note = () => {
      const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
      if (!anchorNode || !focusNode || !area.contains(anchorNode) || !area.contains(focusNode)) return
      start = [anchorNode, anchorOffset!]
      reached = [focusNode, focusOffset!]
    }
    const stay = () => {
      if (!isBeside()) return note()
      const place = placeBeside(pointer.clientX, pointer.clientY)
      // Where no text stands, browsers guess.
      if (place?.[0] instanceof Text && area.contains(place[0])) reached = place
      const selection = getSelection()
      if (!selection?.focusNode || !start || !reached) return
      if (selection.focusNode !== reached[0] || selection.focusOffset !== reached[1])
        selection.setBaseAndExtent(...start, ...reached)
    }
    const move = (next: PointerEvent) => {
      if (!isBeside()) note()
      pointer = next
      if (isBeside()) putAside(area, drag!.signal)
    }
    const lift = () => {
      stay()
      end()
    }
    window.addEventListener('pointermove', move, options)
    // Before anybody else looks at the selection.
    window.addEventListener('selectionchange', stay, options)
    window.addEventListener('pointerup', lift, options)
    window.addEventListener('pointercancel', end, options)
    // Of the window itself; parts of the page lose the focus by the press.
    window.addEventListener('blur', end, { signal: drag.signal })
  }
  area.addEventListener('pointerdown', press, { signal: ending.signal })
  return () => {
    drag?.abort()
    ending.abort()
  }
}

/** An editor beside the area would take the focus together with the selection. */
function putAside(area: HTMLElement, signal: AbortSignal) {
  for (let part: HTMLElement = area; part.parentElement && part !== document.body; part = part.parentElement) {
    for (const other of part.parentElement.children) {
      if (other === part || !(other instanceof HTMLElement) || other.inert) continue
      other.inert = true
      signal.addEventListener('abort', () => (other.inert = false))
    }
  }
}
