import type { ObjectDirective } from 'vue'

/** How far below its upper edge a sheet can be held, in pixels. */
const HELD = 44
/** How far it is pulled before it goes, and how fast in pixels a millisecond. */
const FAR = 90
const FAST = 0.5
/** Fingers that tap move so far, too. */
const STILL = 8

export interface SheetGrip {
  readonly close: () => void
  /** Which elements inside are the sheets; without it the element itself is one. */
  readonly sheets?: string
}

const grips = new WeakMap<HTMLElement, SheetGrip>()

/** A sheet that came from below is pulled down again by its upper edge. */
export const vSheetGrip: ObjectDirective<HTMLElement, SheetGrip> = {
  mounted(element, { value }) {
    grips.set(element, value)
    let held: { readonly sheet: HTMLElement; readonly y: number; readonly time: number; down: number } | undefined
    element.addEventListener(
      'touchstart',
      ({ touches, timeStamp: time }) => {
        const { sheets } = grips.get(element)!
        const { clientX: x, clientY: y } = touches[0]!
        // A finger beside something to write in counts as one on it.
        const touched = element.ownerDocument.elementFromPoint(x, y)
        const sheet = sheets ? touched?.closest<HTMLElement>(sheets) : element
        const isHeld = sheet?.scrollTop === 0 && y - sheet.getBoundingClientRect().top < HELD
        held = isHeld && touches.length === 1 ? { sheet, y, time, down: 0 } : undefined
      },
      { passive: true },
    )
    element.addEventListener(
      'touchmove',
      (event) => {
        if (!held) return
        const down = event.touches[0]!.clientY - held.y
        if (held.down === 0 && down < STILL) return
        // Otherwise the page would scroll, and a button below the finger be pressed in the end.
        if (event.cancelable) event.preventDefault()
        held.down = Math.max(1, down)
        held.sheet.style.translate = `0 ${held.down}px`
      },
      { passive: false },
    )
    const release = ({ type, timeStamp }: TouchEvent) => {
      if (!held) return
      const { sheet, down, time } = held
      held = undefined
      if (down === 0) return
      const isGone = type === 'touchend' && (down > FAR || down / (timeStamp - time) > FAST)
      if (isGone) grips.get(element)!.close()
      // One that is only hidden comes back at its place.
      setTimeout(() => (sheet.style.translate = ''), isGone ? 300 : 0)
    }
    element.addEventListener('touchend', release)
    element.addEventListener('touchcancel', release)
  },
  updated: (element, { value }) => void grips.set(element, value),
}
