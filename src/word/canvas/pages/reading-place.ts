import { onScopeDispose } from 'vue'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { isCaretSeen, scrollCaretIntoView } from '../mapping/caret-geometry'

/** So much of an element, from 0 to 1, stands above the upper edge of the window. */
interface Place {
  readonly selector: string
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
  /** Somebody has scrolled away from it, and reads elsewhere. */
  let lostCaret: CanvasPorts['props']['selection']
  let size = { width: 0, height: 0 }
  let frame = 0
  let noting = 0
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    cancelAnimationFrame(noting)
  })

  const isWriting = () => !!host()?.contains(document.activeElement)

  function placeNow(): Place | undefined {
    const box = root()?.getBoundingClientRect()
    if (!box || !root()!.scrollTop) return undefined
    // Lines of pages never wrap anew, and a block may stand on several of them.
    const [kind, mark] = props.view === 'web' ? [classes.block, marks.blockId] : [classes.page, marks.pageIndex]
    // A gap between two paragraphs, or pages, is nobody's.
    for (const y of [2, 14, 40, 80]) {
      const hit = document.elementFromPoint(box.left + box.width * 0.4, box.top + y)
      const element = hit?.closest(`.${kind}[${mark}]`)
      if (!element || !host()?.contains(element)) continue
      const { top, height } = element.getBoundingClientRect()
      const selector = `.${kind}[${mark}="${CSS.escape(element.getAttribute(mark)!)}"]`
      return { selector, share: height ? (box.top - top) / height : 0 }
    }
    return undefined
  }

  function returnTo({ selector, share }: Place) {
    const found = host()?.querySelector(selector)
    const element = root()
    if (!found || !element) return
    const { top, height } = found.getBoundingClientRect()
    const shift = top + share * height - element.getBoundingClientRect().top
    if (Math.abs(shift) >= 1) element.scrollTop += shift
  }

  const isCaretIn = (height: number) => isCaretSeen(root()!, host()!, props.selection!.focus, height)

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
        if (frame || !host()) return
        place = placeNow()
        lostCaret = props.selection && !isCaretIn(size.height) ? props.selection : undefined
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
      // Commands that open below the text may have taken the focus.
      const hasCaret = props.mode === 'edit' && props.selection != null
      if (hasCaret && (isTurned ? isWriting() && props.selection !== lostCaret : isCaretIn(before.height))) {
        settle(() => props.selection && scrollCaretIntoView(element, host()!, props.selection.focus))
      } else if (isTurned && place) settle(() => returnTo(place!))
    },
  }
}
