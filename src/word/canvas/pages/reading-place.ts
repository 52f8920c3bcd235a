import { onScopeDispose, watch } from 'vue'
import { useShownDocument } from '@/ui/base'
import {
  findInlineNode,
  type ObjectPlacement,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { CARET_MARGIN, caretRectInHost, isCaretSeen, scrollCaretIntoView } from '../mapping/caret-geometry'
import { positionFromPoint } from '../mapping/hit-mapping'

/** So much of an element, from 0 to 1, stands above the upper edge of the window. */
interface Place {
  readonly selector: string
  readonly share: number
}

/** A place in the text, or a picture or drawing there, and how far below the window's upper edge it stays. */
interface HeldText {
  readonly position: WordPosition
  readonly objectId?: string
  readonly top: number
  readonly height: number
  /** Where the window was left: elsewhere, somebody has scrolled. */
  readonly scrollTop: number
}

/** So far below the window's upper edge people read. */
const READING_LINE = 80

/** Lines wrap anew, and parts that were never seen get their true heights, for so many frames. */
const SETTLING_FRAMES = 20

export interface ReadingPages {
  /** The page that shows a place, by index; -1 for none. */
  pageOf(position: WordPosition): number
  /** Whether all pages are those of the current document. */
  isUpToDate(): boolean
}

/** Whether an object was put elsewhere: the window doesn't follow it, as it would when only the text around it moves. */
function isPutElsewhere(before: WordDocument | undefined, after: WordDocument | undefined, id: string): boolean {
  const [old, now] = [before, after].map((document) => document && findInlineNode(document, id))
  // What goes to another paragraph gets another name.
  if (!old || !now) return !!old
  const [from, to] = [old.node as ObjectPlacement, now.node as ObjectPlacement]
  if (from.wrap !== to.wrap) return false
  const [a, b] = [from.verticalPosition, to.verticalPosition]
  const isAsHigh = a?.offsetPx === b?.offsetPx && a?.relativeTo === b?.relativeTo && a?.align === b?.align
  return old.paragraph.id !== now.paragraph.id || !isAsHigh
}

/**
 * Keeps the text that is read, or the caret while somebody writes, in the window when this gets another size: a phone is
 * turned, or its keyboard comes up. And keeps it where it is while others write above it.
 */
export function useReadingPlace(ports: CanvasPorts, pages: ReadingPages) {
  const { props, root, host } = ports
  let place: Place | undefined
  /** Somebody has scrolled away from it, and reads elsewhere. */
  let lostCaret: CanvasPorts['props']['selection']
  let size = { width: 0, height: 0 }
  /** Nothing of the text has a size, and some parts have another height until they are drawn again. */
  let isHidden = false
  /** It has a size again, and is being brought back to its place. */
  let isReturning = false
  let frame = 0
  let noting = 0
  let held: HeldText | undefined
  let holding = 0
  onScopeDispose(() => {
    endSettling()
    cancelAnimationFrame(noting)
    cancelAnimationFrame(holding)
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

  // The last chance to measure: parts that were drawn since the last scrolling have moved the text.
  watch(
    useShownDocument(),
    (isShown) => {
      if (!isShown && !isHidden && !isReturning && root()?.clientHeight) place = placeNow()
    },
    { flush: 'sync' },
  )

  const isCaretIn = (height: number) => isCaretSeen(root()!, host()!, props.selection!.focus, height)

  function note() {
    if (frame || noting) return
    noting = requestAnimationFrame(() => {
      noting = 0
      if (frame || isHidden || !host()) return
      // The lines wrap anew already: `keep` still has to bring back what was read before.
      if (size.width && root()!.clientWidth !== size.width) return
      place = placeNow()
      lostCaret = props.selection && !isCaretIn(size.height) ? props.selection : undefined
    })
  }

  let settling: AbortController | undefined
  function endSettling() {
    cancelAnimationFrame(frame)
    frame = 0
    isReturning = false
    settling?.abort()
    // Meanwhile the caret may have gone elsewhere, and the window with it.
    note()
  }
  /** Whoever scrolls meanwhile isn't brought back. */
  function settle(once: () => void) {
    endSettling()
    settling = new AbortController()
    const { signal } = settling
    for (const name of ['wheel', 'touchmove', 'pointerdown'])
      root()?.addEventListener(name, endSettling, { passive: true, signal })
    let left = SETTLING_FRAMES
    const step = () => {
      once()
      if (signal.aborted) return
      if (--left > 0) frame = requestAnimationFrame(step)
      else endSettling()
    }
    step()
  }

  function objectRect(id: string | undefined) {
    const object = id === undefined ? null : host()!.querySelector(`[${marks.nodeId}="${CSS.escape(id)}"]`)
    return object?.getBoundingClientRect()
  }
  function boxOf({ position, objectId }: Pick<HeldText, 'position' | 'objectId'>) {
    const box = objectRect(objectId) ?? caretRectInHost(host()!, position)
    return box && { top: box.top - root()!.getBoundingClientRect().top, height: box.height }
  }
  /** A line that grows at the window's lower edge, as new headings do, goes up by what would be hidden. */
  function topFor({ objectId, top, height }: HeldText, now: number): number {
    const grown = objectId === undefined ? now - height : 0
    const hidden = top + now + CARET_MARGIN - root()!.clientHeight
    return top - Math.max(0, Math.min(grown, hidden))
  }

  /** The chosen object or the line with the caret if it was seen, else the line that is read. */
  function textInView(selection: WordSelection | null | undefined): HeldText | undefined {
    const { scrollTop } = root()!
    const { left, top, bottom, width } = root()!.getBoundingClientRect()
    const objectId = selection?.kind === 'object' ? selection.objectIds?.[0] : undefined
    const object = objectRect(objectId)
    if (object && object.top >= top && object.top < bottom)
      return { position: selection!.focus, objectId, top: object.top - top, height: object.height, scrollTop }
    const caret = props.mode !== 'readonly' && selection ? selection.focus : undefined
    const isCaretThere = caret !== undefined && isCaretSeen(root()!, host()!, caret)
    const place = isCaretThere ? caret : positionFromPoint(ports, left + width * 0.4, top + READING_LINE)
    const line = place && boxOf({ position: place })
    if (!line) return undefined
    // Others may have written before the caret, too.
    const now = isCaretThere ? props.selection?.focus : undefined
    return { position: now?.blockId === place!.blockId ? now : place!, ...line, scrollTop }
  }

  /** Brings the held text back to where it was, unless somebody has scrolled since. */
  function holdText() {
    const element = root()
    if (!held || !element || !host()) return
    // A shorter document ends above where the window was: that isn't somebody's scrolling.
    const left = Math.min(held.scrollTop, element.scrollHeight - element.clientHeight)
    if (Math.abs(element.scrollTop - left) >= 1) return void (held = undefined)
    const box = boxOf(held)
    if (box) element.scrollTop += box.top - topFor(held, box.height)
    else {
      // Its page is drawn once it is in view.
      const page = host()!.children[pages.pageOf(held.position)]?.getBoundingClientRect()
      const window = element.getBoundingClientRect()
      const isOut = page && (page.top >= window.bottom || page.bottom <= window.top)
      if (isOut) element.scrollTop += page.top - window.top
    }
    held = { ...held, scrollTop: element.scrollTop }
  }

  return {
    /**
     * Others have changed the document, a step was taken back, or changes are shown in another way. `selection` and
     * `before` are those of before. Says whether something is held: nothing else may scroll meanwhile.
     */
    hold(selection: WordSelection | null | undefined, before = props.document): boolean {
      if (props.view === 'web' || !root()?.scrollTop || !host()) return false
      cancelAnimationFrame(holding)
      const [chosen] = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
      const isGone = chosen !== undefined && isPutElsewhere(before, props.document, chosen)
      held = isGone ? undefined : (held ?? textInView(selection))
      let left = SETTLING_FRAMES
      const step = () => {
        holdText()
        if (pages.isUpToDate()) left--
        if (left === 0) held = undefined
        if (held) holding = requestAnimationFrame(step)
      }
      if (held) holding = requestAnimationFrame(step)
      return held !== undefined
    },
    holdText,
    /** The caret went far, to parts that were never seen: it stays in the window while they get their true heights. */
    stayAtCaret() {
      const [{ selection, view }, element, pages] = [props, root(), host()]
      if (view !== 'web' || !selection || !element || !pages) return
      let left: { readonly top: number; readonly height: number } | undefined
      settle(() => {
        const { scrollTop, scrollHeight } = element
        // A search leads to the part of a picture that has the word, far from the caret beside it. Browsers scroll, too, but
        // no farther than parts have grown or shrunk.
        const isElsewhere = left && Math.abs(scrollTop - left.top) >= 1 + Math.abs(scrollHeight - left.height)
        if (props.selection !== selection || isElsewhere) return endSettling()
        scrollCaretIntoView(element, pages, selection)
        left = { top: element.scrollTop, height: element.scrollHeight }
      })
    },
    /** People have scrolled. */
    note,
    /** The window has another size. */
    keep() {
      const element = root()
      if (!element?.clientHeight) return void (isHidden = true)
      const { clientWidth: width, clientHeight: height } = element
      const before = size
      size = { width, height }
      if (!before.width) return
      const isTurned = width !== before.width
      const isBack = isHidden && !isTurned
      isHidden = false
      // Commands that open below the text may have taken the focus.
      const hasCaret = props.mode === 'edit' && props.selection != null && !isBack
      if (hasCaret && (isTurned ? isWriting() && props.selection !== lostCaret : isCaretIn(before.height))) {
        settle(() => props.selection && scrollCaretIntoView(element, host()!, props.selection))
      } else if ((isTurned || isBack) && place) {
        const [{ selection }, reading] = [props, place]
        settle(() => (props.selection === selection ? returnTo(reading) : endSettling()))
        isReturning = true
      }
    },
  }
}
