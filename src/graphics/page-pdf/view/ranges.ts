let shared: Range | undefined

/**
 * A part of the page's text, or all of a node, to be measured at once. There is one range for all measuring: the browser
 * mends every range that lives whenever an element leaves the page.
 */
export function rangeOf(node: Node, start?: number, end?: number): Range {
  shared ??= document.createRange()
  if (start === undefined || end === undefined) shared.selectNodeContents(node)
  else {
    shared.setStart(node, start)
    shared.setEnd(node, end)
  }
  return shared
}

/**
 * Around some characters on the screen. At the start of a line some browsers add an empty box at the end of the line
 * before, which isn't counted.
 */
export function boxOfText(node: Text, start: number, end: number): DOMRect {
  const drawn = boxInDrawing(node, start, end)
  if (drawn) return drawn
  const range = rangeOf(node, start, end)
  const boxes = [...range.getClientRects()].filter(({ width }) => width > 0)
  return boxes.length === 1 ? boxes[0]! : range.getBoundingClientRect()
}

/** A drawing tells the places of its characters itself; what ranges tell of them is wrong in some browsers. */
function boxInDrawing(node: Text, start: number, end: number): DOMRect | undefined {
  const element = node.parentElement
  if (!(element instanceof SVGTextContentElement) || start === end) return undefined
  const matrix = element.getScreenCTM()
  // Where white space was left out, the drawing counts otherwise.
  if (!matrix || element.getNumberOfChars() !== element.textContent.length) return undefined
  let before = 0
  if (element.firstChild !== node) {
    const range = rangeOf(element)
    range.setEnd(node, 0)
    before = range.toString().length
  }
  const ends = [element.getExtentOfChar(before + start), element.getExtentOfChar(before + end - 1)]
  const corners = ends.flatMap(({ x, y, width, height }) =>
    [
      new DOMPoint(x, y),
      new DOMPoint(x + width, y),
      new DOMPoint(x, y + height),
      new DOMPoint(x + width, y + height),
    ].map((corner) => corner.matrixTransform(matrix)),
  )
  const [across, down] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  const [left, top] = [Math.min(...across), Math.min(...down)]
  return new DOMRect(left, top, Math.max(...across) - left, Math.max(...down) - top)
}

/** Pages that were read are free to go. */
export const releaseRange = (): void => shared?.selectNodeContents(document.createComment(''))
