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

/**
 * In plain text, before something is typed or pasted over whole lines, as a triple click chooses one: browsers take the
 * last one's end, too, which would join what is typed with the next line.
 */
export function leaveNextLine(event: InputEvent | CompositionEvent): void {
  const isInput = event instanceof InputEvent
  if (isInput && !/^insert(?:Text|FromPaste)$/.test(event.inputType)) return
  if (isInput && (event.data ?? event.dataTransfer?.getData('text/plain'))?.endsWith('\n')) return
  const reachesNext = (before: string, chosen: string, after: string) =>
    /(?:^|\n)$/.test(before) && chosen.endsWith('\n') && after !== ''
  const field = event.currentTarget as HTMLElement
  if (field instanceof HTMLTextAreaElement) {
    const { value, selectionStart: from, selectionEnd: to } = field
    if (reachesNext(value.slice(0, from), value.slice(from, to), value.slice(to))) field.setSelectionRange(from, to - 1)
    return
  }
  const selection = document.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0)
  const [before, after] = [document.createRange(), document.createRange()]
  for (const range of [before, after]) range.selectNodeContents(field)
  before.setEnd(startContainer, startOffset)
  after.setStart(endContainer, endOffset)
  if (reachesNext(String(before), String(selection), String(after))) selection.modify('extend', 'backward', 'character')
}
