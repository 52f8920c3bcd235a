import { wholeWordAt } from '@/text/scripts'
import { textPlaceAt } from '@/ui/base'
import { endOfBrokenLine } from '@/ui/canvas'
import { rangeInPage, readParagraphs, selectInPage, textPointAt } from './text-dom'

/** How far beside the middle of a line a press still means its letters, in heights of the line. */
const REACH = 1
/** So close to the middle browsers find the letter by themselves. */
const SURE = 0.4

/**
 * Where a press on a text has to be so that it means the letter beside it. Browsers take one that is a hair above or
 * below a line for the text's start or end, and in the margin beside a line they find no text at all.
 */
export function placeOnLine(
  host: HTMLElement,
  { clientX, clientY: y }: { readonly clientX: number; readonly clientY: number },
): { readonly x: number; readonly y: number; readonly isMoved: boolean } {
  const { left, right, top, bottom, width, height } = host.getBoundingClientRect()
  const isLevel = Math.abs(width / host.offsetWidth - height / host.offsetHeight) < 0.02
  const isOfLines = isLevel && getComputedStyle(host).writingMode.startsWith('horizontal')
  if (!isOfLines) return { x: clientX, y, isMoved: false }
  const isBeside = y > top && y < bottom
  const x = isBeside ? Math.max(left + 1, Math.min(clientX, right - 1)) : clientX
  const own = { x, y, isMoved: false }
  let [away, middle, isBelowLine, isAboveLine] = [Infinity, y, false, false]
  // Lines without letters have a break.
  const nodes = document.createTreeWalker(host, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const range = document.createRange()
  while (nodes.nextNode()) {
    const { currentNode: node } = nodes
    if (node instanceof Element && node.tagName !== 'BR') continue
    range.selectNodeContents(node)
    for (const line of (node instanceof Element ? node : range).getClientRects()) {
      if (!line.height) continue
      const center = line.top + line.height / 2
      const distance = Math.abs(y - center) / line.height
      if (distance < SURE) return own
      if (distance < away) [away, middle] = [distance, center]
      if (center < y) isBelowLine = true
      else isAboveLine = true
    }
  }
  return away < REACH || (isBelowLine && isAboveLine) ? { x, y: middle, isMoved: true } : own
}

let turn = 0

/**
 * While a mouse selects words, the room between two paragraphs belongs to the letters beside it. Browsers take all of it
 * for the beginning of the next paragraph. To be called when the mouse is pressed.
 */
export function selectBesideLines(host: HTMLElement, press: MouseEvent): void {
  clearTimeout(turn)
  const { button, detail, shiftKey, defaultPrevented } = press
  const selection = host.ownerDocument.getSelection()
  if (button || detail === 2 || defaultPrevented || !selection) return
  const meant = (pointer: MouseEvent) => {
    const { x, y, isMoved } = placeOnLine(host, pointer)
    const place = isMoved ? uncoveredPlace(host, x, y) : undefined
    return place && host.contains(place[0]) ? place : undefined
  }
  const start = meant(press)
  const choose = (place: readonly [Node, number]) => {
    if (shiftKey) return selection.extend(...place)
    selection.collapse(...place)
    const { paragraph } = (detail > 2 && textPointAt(host, ...place)) || {}
    if (paragraph === undefined) return
    const { length } = readParagraphs(host)[paragraph]!
    selectInPage(host, { from: { paragraph, offset: 0 }, to: { paragraph, offset: length } })
  }
  // The browser has its turn first, here and while the mouse is drawn.
  if (start) turn = window.setTimeout(choose, 0, start)
  if (detail > 2) return
  const ended = new AbortController()
  const { signal } = ended
  const follow = (pointer: MouseEvent) => {
    // Let go outside of the window.
    if (!(pointer.buttons & 1)) return ended.abort()
    const end = meant(pointer)
    requestAnimationFrame(() => {
      const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
      if (signal.aborted || !anchorNode || !focusNode || (!start && !end)) return
      const from = (!shiftKey && start) || ([anchorNode, anchorOffset] as const)
      selection.setBaseAndExtent(...from, ...(end ?? ([focusNode, focusOffset] as const)))
    })
  }
  document.addEventListener('mousemove', follow, { signal })
  document.addEventListener('mouseup', () => requestAnimationFrame(() => ended.abort()), { signal })
}

/** The letter at a place, even where a handle of the text's frame lies over it. */
export function uncoveredPlace(host: HTMLElement, x: number, y: number): readonly [Node, number] | undefined {
  const found = document.elementsFromPoint(x, y) as HTMLElement[]
  const depth = found.findIndex((node) => host.contains(node))
  const above = found.slice(0, Math.max(0, depth))
  const before = above.map(({ style }) => style.pointerEvents)
  for (const { style } of above) style.pointerEvents = 'none'
  const place = textPlaceAt(x, y)
  above.forEach(({ style }, index) => (style.pointerEvents = before[index]!))
  return place
}

/**
 * At the end of a line that goes on below, puts the caret behind the last word, or chooses that word where browsers choose
 * the next line's first. `y`, on the screen, is where it was pressed.
 */
export function stayOnLine(host: Element, y?: number, isWord = false): void {
  const selection = host.ownerDocument.getSelection()
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0, isCollapsed } = selection ?? {}
  const point = isWord
    ? anchorNode && textPointAt(host, anchorNode, anchorOffset)
    : focusNode && textPointAt(host, focusNode, focusOffset)
  if (!point) return
  const { paragraph, offset } = point
  const rangeOf = (from: number, to: number) =>
    rangeInPage(host, { from: { paragraph, offset: from }, to: { paragraph, offset: to } })
  const boxAt = (at: number) => rangeOf(at, at + 1).getBoundingClientRect()
  const text = readParagraphs(host)[paragraph]!
  const end = endOfBrokenLine(text, offset, boxAt, y)
  if (end === undefined) return
  if (isWord) {
    const last = text.slice(0, end).search(/[\p{L}\p{N}][^\p{L}\p{N}]*$/u)
    const word = wholeWordAt(text, last)
    if (!word) return
    const { startContainer, startOffset, endContainer, endOffset } = rangeOf(word.start, word.end)
    return selection!.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
  }
  const { startContainer, startOffset } = rangeOf(end, end)
  const place = [startContainer, startOffset] as const
  selection!.setBaseAndExtent(...(isCollapsed ? place : ([anchorNode!, anchorOffset] as const)), ...place)
}

/** So much of what is around the caret stays in sight, in pixels. */
const SIGHT = 24

/** Brings the caret into sight, as browsers do when they move it themselves. */
export function showCaret(host: Element): void {
  const scroller = host.closest('.qrn-kit-pptx-stage')
  const { focusNode, focusOffset } = host.ownerDocument.getSelection() ?? {}
  if (!scroller || !focusNode || !host.contains(focusNode)) return
  const range = document.createRange()
  range.setStart(focusNode, focusOffset!)
  // Empty lines have a break instead of letters.
  const [line] = range.getClientRects()
  const caret = line ?? (focusNode instanceof Element ? focusNode : focusNode.parentElement!).getBoundingClientRect()
  const { x, y } = scroller.getBoundingClientRect()
  const way = (start: number, end: number, from: number, size: number) =>
    start < from ? start - from - SIGHT : end > from + size ? end - from - size + SIGHT : 0
  const left = way(caret.left, line ? caret.right : caret.left, x, scroller.clientWidth)
  scroller.scrollBy({ left, top: way(caret.top, caret.bottom, y, scroller.clientHeight), behavior: 'instant' })
}
