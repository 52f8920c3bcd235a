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

/** Where selected words aren't dragged, who presses them, or half a letter beside them, selects anew. */
export function selectAnew({ button, detail, shiftKey, clientX, clientY }: MouseEvent): void {
  const selection = document.getSelection()
  const place = !button && detail < 2 && !shiftKey && !selection?.isCollapsed && textPlaceAt(clientX, clientY)
  if (place) selection?.collapse(...place)
}
