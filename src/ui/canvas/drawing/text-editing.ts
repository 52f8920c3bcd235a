/*
 * Keeps the state of the one drawing text that is being typed into and writes the result back to
 * the canvas. Opening sets the refs, waits for the editor to be rendered, then focuses it and
 * selects its text. While it is open, the typed text lives in the DOM and in a private undo
 * history; finishing reads it from the DOM, clears the state and updates the element if the text
 * differs. For text slots, a press is remembered first and the click that follows decides whether
 * to open.
 */
import { nextTick, ref } from 'vue'
import { type DrawingElement, type GeometryTextSlot, replaceRunsText, runsText } from '@/graphics/shapes'
import { textForField, typedText } from '@/ui/base'
import { screenDistance } from '../pointer-gesture'

/** What text editing needs of the canvas around it. */
export interface TextEditingCanvas {
  node(): HTMLElement | undefined
  isReadonly(): boolean
  isSelected(id: string): boolean
  select(id: string): void
  /**
   * Receives a changed copy; the element passed to the editing functions is never altered in
   * place.
   */
  update(element: DrawingElement): void
}

export type DrawingTextEditing = ReturnType<typeof useDrawingTextEditing>

const HISTORY_LENGTH = 100

/**
 * An empty text counts as none here, so the runs are used then.
 */
export const textOf = ({ text, textRuns }: DrawingElement): string =>
  text || (textRuns?.length ? runsText(textRuns) : '')

/** Typing on a shape, or into one of the text regions of its geometry. One text is open at a time. */
export function useDrawingTextEditing(canvas: TextEditingCanvas) {
  const editingElementId = ref<string>()
  /** Nothing while the whole text is edited. */
  const editingTextSlotId = ref<string>()
  /** The text that the editor opened with. */
  const editingText = ref('')

  // The latest entry is last in both lists, so undo and redo pop from the end. A plain variable is
  // enough, since it isn't returned for rendering.
  let history: { past: string[]; current: string; future: string[] } | undefined
  // Remembers whether the element was selected before the press, because the press itself may
  // select it before the click arrives.
  let pressedSlot:
    | { press: PointerEvent; elementId: string; slotId: string; wasSelected: boolean; hasMoved: boolean }
    | undefined

  // Which editor is looked up depends on the open slot, so this has to run before close() clears
  // that id.
  const editorNode = () =>
    canvas
      .node()
      ?.querySelector<HTMLElement>(
        editingTextSlotId.value === undefined ? '[data-ui-drawing-text-editor]' : '[data-ui-drawing-text-slot]',
      )
  // Without a node the opening text stands in, so an editor that has gone from the page doesn't
  // wipe the text.
  const read = (node: HTMLElement | null | undefined) => (node ? typedText(node) : editingText.value)

  async function open(elementId: string, slotId: string | undefined, text: string) {
    editingElementId.value = elementId
    editingTextSlotId.value = slotId
    editingText.value = text
    history = { past: [], current: text, future: [] }
    // Vue renders the editor only after the refs have changed; a lookup before that could find
    // nothing or the previous editor.
    await nextTick()
    const node = editorNode()
    if (!node) return
    node.focus({ preventScroll: true })
    getSelection()?.selectAllChildren(node)
  }

  function close() {
    editingElementId.value = editingTextSlotId.value = undefined
    editingText.value = ''
    history = undefined
  }

  function startTextEdit(event: Event | undefined, element: DrawingElement) {
    event?.preventDefault()
    event?.stopPropagation()
    if (canvas.isReadonly()) return
    canvas.select(element.id)
    void open(element.id, undefined, textOf(element))
  }

  function finishTextEdit(element: DrawingElement, isCommitted = true) {
    // After close() the id no longer matches, so finishing the same text twice writes only once.
    if (editingElementId.value !== element.id || editingTextSlotId.value !== undefined) return
    const text = read(editorNode())
    close()
    if (!isCommitted || text === textOf(element)) return
    const { textRuns } = element
    // The runs are rewritten along with the text so that both say the same; an element without
    // runs gets none.
    canvas.update({ ...element, text, ...(textRuns?.length && { textRuns: replaceRunsText(textRuns, text) }) })
  }

  function textEditorInput(event: Event) {
    const text = read(event.currentTarget as HTMLElement)
    history ??= { past: [], current: editingText.value, future: [] }
    // An input that leaves the text as it was adds no step and keeps what can be redone.
    if (text === history.current) return
    history.past.push(history.current)
    if (history.past.length > HISTORY_LENGTH) history.past.shift()
    history.current = text
    history.future = []
  }

  /** The editor's own steps; the browser's would not survive them. */
  function undoOrRedo(event: KeyboardEvent): boolean {
    const letter = event.key.toLowerCase()
    if (!history || !(event.ctrlKey || event.metaKey) || event.altKey || !/^[yz]$/.test(letter)) return false
    event.preventDefault()
    const isRedo = letter === 'y' || event.shiftKey
    // The text moves from one list to the other: with A in the past and AB current, undo makes A
    // current and puts AB in the future.
    const [from, to] = isRedo ? [history.future, history.past] : [history.past, history.future]
    const text = from.pop()
    // Still counts as handled when there is no step left, so the browser's own undo doesn't run
    // instead.
    if (text === undefined) return true
    to.push(history.current)
    history.current = text
    const node = event.currentTarget as HTMLElement
    // Setting the content from code fires no input event, so this adds no step to the history.
    node.textContent = textForField(text)
    const selection = getSelection()
    selection?.selectAllChildren(node)
    selection?.collapseToEnd()
    return true
  }

  function leaveEditor() {
    canvas.node()?.focus({ preventScroll: true })
  }

  function textEditorKeydown(event: KeyboardEvent, element: DrawingElement) {
    event.stopPropagation()
    if (undoOrRedo(event) || event.key !== 'Escape') return
    event.preventDefault()
    finishTextEdit(element, false)
    leaveEditor()
  }

  const slotsOf = (element: DrawingElement) => element.geometry?.textSlots ?? []
  const isOpen = (element: DrawingElement, slot: GeometryTextSlot) =>
    editingElementId.value === element.id && editingTextSlotId.value === slot.id

  /** Writes what is typed into the slot that is open; answers the element as it is then. */
  function finishGeometryTextEdit(element: DrawingElement, slot: GeometryTextSlot, isCommitted = true): DrawingElement {
    if (!isOpen(element, slot)) return element
    const text = read(editorNode())
    close()
    // An unchanged or discarded text returns the same object, without an update.
    if (!isCommitted || text === (slot.text ?? '') || !element.geometry?.textSlots) return element
    const textSlots = slotsOf(element).map((other) => (other.id === slot.id ? { ...other, text } : other))
    const changed = { ...element, geometry: { ...element.geometry, textSlots } }
    canvas.update(changed)
    return changed
  }

  function startGeometryTextEdit(event: Event, element: DrawingElement, slot: GeometryTextSlot) {
    if (canvas.isReadonly()) return
    event.stopPropagation()
    // The slot is open already: the default action stays allowed, so the browser can still place
    // the caret.
    if (isOpen(element, slot)) return
    event.preventDefault()
    const current = slotsOf(element).find((other) => isOpen(element, other))
    // Another slot of this element is written first, because open() replaces the ids by which its
    // editor is found.
    if (current) finishGeometryTextEdit(element, current)
    canvas.select(element.id)
    void open(element.id, slot.id, slot.text ?? '')
  }

  function geometryTextSlotPointerDown(event: PointerEvent, element: DrawingElement, slot: GeometryTextSlot) {
    const isEditing = editingElementId.value === element.id && editingTextSlotId.value !== undefined
    // Outside of editing the press is only noted and travels on, so the canvas can still handle
    // it, for example as a drag.
    if (!isEditing) {
      const wasSelected = canvas.isSelected(element.id)
      pressedSlot = { press: event, elementId: element.id, slotId: slot.id, wasSelected, hasMoved: false }
      return
    }
    pressedSlot = undefined
    event.stopPropagation()
    if (!isOpen(element, slot)) startGeometryTextEdit(event, element, slot)
  }

  function trackGeometryTextSlotPointer(event: PointerEvent) {
    if (pressedSlot?.press.pointerId !== event.pointerId) return
    // Once 4 or more away, the press counts as moved even if the pointer comes back.
    pressedSlot.hasMoved ||= screenDistance(event, pressedSlot.press) >= 4
  }

  function cancelGeometryTextSlotPointer(event: PointerEvent) {
    if (pressedSlot?.press.pointerId === event.pointerId) pressedSlot = undefined
  }

  function geometryTextSlotClick(event: MouseEvent, element: DrawingElement, slot: GeometryTextSlot) {
    const pressed = pressedSlot
    // Cleared before any check, so that one press serves one click at most.
    pressedSlot = undefined
    if (pressed?.elementId !== element.id || pressed.slotId !== slot.id || pressed.hasMoved) return
    // A single click opens the slot only if the element was selected before; otherwise it takes a
    // double click.
    if (pressed.wasSelected || event.detail >= 2) startGeometryTextEdit(event, element, slot)
  }

  function geometryTextEditorKeydown(event: KeyboardEvent, element: DrawingElement, slot: GeometryTextSlot) {
    event.stopPropagation()
    if (undoOrRedo(event)) return
    if (event.key === 'Tab') {
      const slots = slotsOf(element)
      const next = slots[slots.findIndex(({ id }) => id === slot.id) + (event.shiftKey ? -1 : 1)]
      // Past the first or last slot, Tab keeps its usual effect and moves the focus out of the
      // editor.
      if (!next) return
      event.preventDefault()
      finishGeometryTextEdit(element, slot)
      // The next slot's text can come from the old element, since finishing changed only the slot
      // being left.
      void open(element.id, next.id, next.text ?? '')
    } else if (event.key === 'Escape') {
      event.preventDefault()
      finishGeometryTextEdit(element, slot, false)
      leaveEditor()
    }
  }

  return {
    editingElementId,
    editingTextSlotId,
    editingText,
    startTextEdit,
    finishTextEdit,
    textEditorInput,
    textEditorKeydown,
    startGeometryTextEdit,
    finishGeometryTextEdit,
    geometryTextSlotPointerDown,
    trackGeometryTextSlotPointer,
    cancelGeometryTextSlotPointer,
    geometryTextSlotClick,
    geometryTextEditorKeydown,
  }
}
