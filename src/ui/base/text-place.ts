/** The node and offset of the text at a point of the window. */
export function textPlaceAt(x: number, y: number): readonly [Node, number] | undefined {
  if (document.caretPositionFromPoint) {
    const found = document.caretPositionFromPoint(x, y)
    return found ? [found.offsetNode, found.offset] : undefined
  }
  // The only one that older web views have.
  const range = document.caretRangeFromPoint?.(x, y)
  return range ? [range.startContainer, range.startOffset] : undefined
}
