/** How far beside the middle of a line a press still means its letters, in heights of the line. */
const REACH = 1
/** So close to the middle browsers find the letter by themselves. */
const SURE = 0.4

/**
 * Where a press on a text has to be so that it means the letter beside it. Browsers take one that is a hair above or
 * below a line for the text's start or end.
 */
export function placeOnLine(
  host: HTMLElement,
  { clientX: x, clientY: y }: { readonly clientX: number; readonly clientY: number },
): { readonly x: number; readonly y: number; readonly isMoved: boolean } {
  const own = { x, y, isMoved: false }
  const { width, height } = host.getBoundingClientRect()
  const isLevel = Math.abs(width / host.offsetWidth - height / host.offsetHeight) < 0.02
  if (!isLevel || !getComputedStyle(host).writingMode.startsWith('horizontal')) return own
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
