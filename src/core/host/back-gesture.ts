/** Answers whether it used the gesture up, by closing a panel, a menu or a dialog. */
export type BackHandler = () => boolean

const handlers = new Map<Element, BackHandler>()

/** Asks `handler` first when the person goes back while `element` belongs to the active document. Gives the undo. */
export function registerBackHandler(element: Element, handler: BackHandler): () => void {
  handlers.set(element, handler)
  return () => {
    if (handlers.get(element) === handler) handlers.delete(element)
  }
}

/** Lets the handlers inside a document's surface use up a back gesture, the last registered first. */
export function handleBackInside(surface: Element): boolean {
  return [...handlers].toReversed().some(([element, handler]) => surface.contains(element) && handler())
}
