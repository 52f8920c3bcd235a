import { shallowRef } from 'vue'

/** How many dialogs ask somebody at the moment. */
export const openDialogs = shallowRef(0)

interface OverlayRootRecord {
  element: HTMLElement
  users: number
  /** The highest stacking order handed out so far. */
  order: number
}

export interface OverlayHandle {
  readonly element: HTMLElement
  /** Answers a stacking order above every earlier one and above `minimum`. */
  raise(minimum?: number): number
  /** Only the first call counts. The root goes with its last user. */
  release(): void
}

const records = new WeakMap<HTMLElement, OverlayRootRecord>()

/** The element at the end of a page, or of a layer above it, that holds whatever floats. The first who needs it makes it. */
export function ensureOverlayRoot(document: Document, layer = document.body): OverlayHandle {
  let record = records.get(layer)
  // Whoever empties a page leaves an editor there no time to take its leave.
  if (record?.element.parentElement !== layer) {
    const element = document.createElement('div')
    element.className = 'qrn-kit-ui-overlay-root'
    element.setAttribute('data-ui-overlay-root', '')
    layer.append(element)
    records.set(layer, (record = { element, users: 0, order: 0 }))
  }
  const held = record
  held.users++
  let released = false
  return {
    element: held.element,
    raise: (minimum = 0) => (held.order = Math.max(held.order, minimum) + 1),
    release() {
      if (released) return
      released = true
      if (--held.users > 0) return
      held.element.remove()
      if (records.get(layer) === held) records.delete(layer)
    },
  }
}
