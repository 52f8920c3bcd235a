import { beginsRightToLeft } from '@/text/scripts'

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

/** The text of a piece of a field, each line break a sign. */
function linesIn(range: Range): readonly string[] {
  const piece = range.cloneContents()
  for (const end of piece.querySelectorAll('br')) end.replaceWith('\n')
  return piece.textContent.split('\n')
}

/**
 * Browsers select by the arrow keys as a field runs, not as its lines do: the wrong way in a line of Arabic among others.
 * For fields whose lines run as their first letters say.
 */
export function selectAlongLine(event: KeyboardEvent): void {
  const { key, shiftKey, ctrlKey, altKey, metaKey, isComposing } = event
  if (!shiftKey || metaKey || isComposing || !/^Arrow(?:Left|Right)$/.test(key)) return
  const selection = document.getSelection()
  const { focusNode, focusOffset = 0 } = selection ?? {}
  const parent = focusNode instanceof Element ? focusNode : focusNode?.parentElement
  const line = parent?.closest('div, p')
  if (!selection || !focusNode || !line) return
  const [before, after] = [document.createRange(), document.createRange()]
  for (const range of [before, after]) range.selectNodeContents(line)
  before.setEnd(focusNode, focusOffset)
  after.setStart(focusNode, focusOffset)
  if (!beginsRightToLeft(linesIn(before).at(-1)! + linesIn(after)[0]!)) return
  event.preventDefault()
  selection.modify('extend', key === 'ArrowLeft' ? 'forward' : 'backward', ctrlKey || altKey ? 'word' : 'character')
}
