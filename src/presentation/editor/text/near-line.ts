import { textPlaceAt } from '@/ui/base'
import { rangeInPage, readParagraphs, textPointAt } from './text-dom'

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
  let [away, middle] = [REACH, y]
  const letters = document.createTreeWalker(host, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  while (letters.nextNode()) {
    range.selectNodeContents(letters.currentNode)
    for (const line of range.getClientRects()) {
      const center = line.top + line.height / 2
      const distance = Math.abs(y - center) / line.height
      if (distance < SURE) return own
      if (distance < away) [away, middle] = [distance, center]
    }
  }
  return away < REACH ? { x, y: middle, isMoved: true } : own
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
 * Where a line goes on below, browsers put a caret at its end behind the space there, and what is typed would begin the
 * next line: puts it behind the last word. `y`, on the screen, tells which of the two lines is meant; else it is the upper.
 */
export function stayOnLine(host: Element, y?: number): void {
  const selection = host.ownerDocument.getSelection()
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0, isCollapsed } = selection ?? {}
  const point = focusNode && textPointAt(host, focusNode, focusOffset)
  if (!point) return
  const { paragraph, offset } = point
  const text = readParagraphs(host)[paragraph]!
  const end = text.slice(0, offset).replace(/ +$/, '').length
  if (end === 0 || end === offset || !/^\S/.test(text.slice(offset))) return
  const boxAt = (at: number) =>
    rangeInPage(host, { from: { paragraph, offset: at }, to: { paragraph, offset: at + 1 } }).getBoundingClientRect()
  const [above, below] = [boxAt(end - 1), boxAt(offset)].map(({ top, height }) => top + height / 2) as [number, number]
  const isBroken = below - above > boxAt(offset).height / 2
  if (!isBroken || (y !== undefined && Math.abs(y - below) < Math.abs(y - above))) return
  const { startContainer, startOffset } = rangeInPage(host, {
    from: { paragraph, offset: end },
    to: { paragraph, offset: end },
  })
  const place = [startContainer, startOffset] as const
  selection!.setBaseAndExtent(...(isCollapsed ? place : ([anchorNode!, anchorOffset] as const)), ...place)
}
