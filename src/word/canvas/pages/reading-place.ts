import { onScopeDispose } from 'vue'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { caretRectInHost, scrollCaretIntoView } from '../mapping/caret-geometry'

/** A place in the text: so much of a block, from 0 to 1, stands above the upper edge of the window. */
interface Place {
  readonly blockId: string
  readonly share: number
}

/** Lines wrap anew, and parts that were never seen get their true heights, for so many frames. */
const SETTLING_FRAMES = 20

/**
 * Keeps the text that is read, or the caret while somebody writes, in the window when this gets another size: a phone is
 * turned, or its keyboard comes up.
 */
export function useReadingPlace({ props, root, host }: CanvasPorts) {
  let place: Place | undefined
  let size = { width: 0, height: 0 }
  let frame = 0
  let noting = 0
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    cancelAnimationFrame(noting)
  })

  const isWriting = () => props.mode === 'edit' && props.selection != null && !!host()?.contains(document.activeElement)

  function placeNow(): Place | undefined {
    const box = root()?.getBoundingClientRect()
    if (!box || !root()!.scrollTop) return undefined
    // A gap between two paragraphs is nobody's.
    for (const y of [2, 14, 40, 80]) {
      const hit = document.elementFromPoint(box.left + box.width / 2, box.top + y)
      const block = hit?.closest(`.${classes.block}[${marks.blockId}]`)
      if (!block || !host()?.contains(block)) continue
      const { top, height } = block.getBoundingClientRect()
      return { blockId: block.getAttribute(marks.blockId)!, share: height ? (box.top - top) / height : 0 }
    }
    return undefined
  }

  function returnTo({ blockId, share }: Place) {
    const block = host()?.querySelector(`.${classes.block}[${marks.blockId}="${CSS.escape(blockId)}"]`)
    const element = root()
    if (!block || !element) return
    const { top, height } = block.getBoundingClientRect()
    const shift = top + share * height - element.getBoundingClientRect().top
    if (Math.abs(shift) >= 1) element.scrollTop += shift
  }

  /** The caret was in a window of that height. */
  function wasCaretSeen(height: number): boolean {
    const caret = caretRectInHost(host()!, props.selection!.focus)
    const top = root()!.getBoundingClientRect().top
    return !!caret && caret.bottom > top && caret.top < top + height
  }

  function settle(once: () => void) {
    let left = SETTLING_FRAMES
    const step = () => {
      once()
      if (--left > 0) frame = requestAnimationFrame(step)
      else frame = 0
    }
    cancelAnimationFrame(frame)
    step()
  }

  return {
    /** People have scrolled. */
    note() {
      if (frame || noting) return
      noting = requestAnimationFrame(() => {
        noting = 0
        if (!frame) place = placeNow()
      })
    },
    /** The window has another size. */
    keep() {
      const element = root()
      if (!element?.clientHeight) return
      const { clientWidth: width, clientHeight: height } = element
      const before = size
      size = { width, height }
      if (!before.width) return
      const isTurned = width !== before.width
      if (isWriting() && (isTurned || wasCaretSeen(before.height))) {
        settle(() => props.selection && scrollCaretIntoView(element, host()!, props.selection.focus))
      } else if (isTurned && place) settle(() => returnTo(place!))
    },
  }
}
