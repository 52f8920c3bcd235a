import { commandKeys, runCommand, whyNot } from '@/ui/commands'
import { DRAWING_COMMANDS } from './commands'
import { carriedFormat, textCommands } from './commands/formats'
import { cancelLayoutPreview } from './commands/layout'
import type { DiagramEditor } from './editor-context'
import { withLaneContents } from './stage/lanes'
import { moveWithRoom } from './stage/moving-room'

export interface EditorKeyPorts {
  readonly editor: DiagramEditor
  /** The space bar is held, or let go. */
  readonly armPan: (isArmed: boolean) => void
  /** True when a drag was given up. */
  readonly cancelGesture: () => boolean
  /** Writes what is being typed into the drawing. */
  readonly finishTyping: () => void
  /** The event with what is on the clipboard comes right after. */
  readonly preparePaste: () => void
  readonly openMenu: () => void
  /** Gives the keyboard back to the drawing; true when that is a text being typed. */
  readonly takeFocus: () => boolean
  /** Types into the element; `letters` take the place of its text. */
  readonly type: (elementId: string, letters?: string) => boolean
}

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

const isField = (target: Element) => target.closest('input, textarea, select, [contenteditable]') !== null
const isOnStage = (target: Element) => target.closest('.qrn-kit-vsdx-stage') !== null || target === document.body

const commandOf = commandKeys(DRAWING_COMMANDS)
/** Nobody has to hear that there is nothing to undo. */
const isStep = (id: string) => id === 'edit.undo' || id === 'edit.redo'
/** The browser's own steps don't know of the text that the first letter replaced. */
const isForText = (id: string) => isStep(id) || id in textCommands
/** Nobody who presses these keys amid a comment means the browser's own search, or its print of the page. */
const isForDocument = (id: string) => id === 'edit.find' || id === 'file.print'
const isMeantInField = (id: string, field: Element) =>
  id === 'file.save' ||
  (isForDocument(id) && !field.closest('[role="dialog"]')) ||
  (isForText(id) && field.closest('[data-editor-editing]') !== null)

/** A button that does something and is done. */
const isCommand = (target: Element) =>
  target.matches('button:not([role], [aria-expanded="true"])') &&
  !target.closest('[role="dialog"], [role="menu"], [role="listbox"]')

/** What the keys do in the whole editor. Fields keep theirs. */
export function createEditorKeys(ports: EditorKeyPorts): {
  readonly down: (event: KeyboardEvent) => void
  readonly up: (event: KeyboardEvent) => void
  readonly click: (event: MouseEvent) => void
} {
  const { editor } = ports
  const { selection, tool, isReadOnly, page, pages } = editor

  function stepPage(step: number): boolean {
    const shown = pages.value.filter(({ isBackground }) => !isBackground)
    const at = shown.findIndex(({ id }) => id === page.value?.id)
    // Backgrounds have their tabs behind the last page.
    const next = at < 0 ? shown.at(Math.min(0, step)) : shown[at + step]
    if (next) editor.openPage(next.id)
    return true
  }

  /** Keys that go somewhere, and don't change anything. */
  function withControl({ key, altKey }: KeyboardEvent): boolean {
    if (altKey || (key !== 'PageUp' && key !== 'PageDown')) return false
    return stepPage(key === 'PageUp' ? -1 : 1)
  }

  function nudge([x, y]: readonly [number, number], { shiftKey }: KeyboardEvent): boolean {
    const chosen = selection.elements.value.filter(({ locked }) => !locked)
    if (!chosen.length || isReadOnly.value || !page.value) return false
    const elementIds = withLaneContents(page.value, chosen).map(({ id }) => id)
    const step = shiftKey ? 10 : 1
    moveWithRoom(editor, elementIds, { x: x * step, y: y * step })
    return true
  }

  function stepElement(step: 1 | -1): boolean {
    const shown = page.value?.elements.filter(({ hidden }) => !hidden) ?? []
    if (!shown.length) return false
    const at = shown.findIndex(({ id }) => id === selection.elementIds.value.at(-1))
    const next = at < 0 ? (step > 0 ? 0 : shown.length - 1) : at + step
    // Behind the last one the keyboard goes on to what follows the page.
    if (!shown[next]) return false
    selection.select([shown[next].id], { single: true })
    return true
  }

  function escape(): boolean {
    if (ports.cancelGesture()) return true
    if (editor.layoutPreview.value) cancelLayoutPreview(editor)
    else if (tool.value !== 'pointer') tool.value = 'pointer'
    else if (carriedFormat(editor).value) carriedFormat(editor).value = undefined
    else selection.clear()
    return true
  }

  function onStage(event: KeyboardEvent): boolean {
    const { key } = event
    const [only, another] = selection.elements.value
    const arrow = ARROWS[key]
    if (arrow) return nudge(arrow, event)
    switch (key) {
      case 'Escape':
        return escape()
      case 'Delete':
      case 'Backspace':
        if (!isReadOnly.value) editor.clipboard.remove()
        return only !== undefined
      case 'F2':
      case 'Enter':
        if (only === undefined || another) return false
        // As a letter would, the key begins a new line in the text, which has the caret by then.
        if (key === 'Enter' && editor.clipboard.isPastedText(only)) return (ports.type(only.id, ''), false)
        return ports.type(only.id)
      case 'Tab':
        return stepElement(event.shiftKey ? -1 : 1)
      case ' ':
        if (only && !another && editor.clipboard.isPastedText(only)) return ports.type(only.id, key)
        return (ports.armPan(true), true)
      default: {
        const isLetter = key.length === 1 && !event.altKey
        return isLetter && only !== undefined && !another && ports.type(only.id, key)
      }
    }
  }

  /** What was used last, and whether by mouse or finger. */
  let used: { readonly button: Element | null; readonly isClicked: boolean } | undefined

  return {
    click({ target, detail }) {
      used = { button: (target as Element).closest('button'), isClicked: detail > 0 }
    },
    down(event) {
      const target = event.target as Element
      if (event.defaultPrevented || event.isComposing || event.keyCode === 229) return
      const hasControl = event.ctrlKey || event.metaKey
      // After a click on a command, the keys are meant for the drawing again; letters are after Enter, too.
      const isMeant = used?.isClicked ? event.key !== 'Tab' : event.key.length === 1 && event.key !== ' '
      const isForDrawing = !hasControl && isMeant && target === used?.button && isCommand(target)
      if (isForDrawing && ports.takeFocus()) return
      const command = commandOf(event)
      let isDone = false
      if (command && (!isField(target) || isMeantInField(command.id, target))) {
        // The browser would do something of its own when the command can't run.
        isDone = true
        // Commands make the next value of a shape from the present one, with its text.
        ports.finishTyping()
        const reason = whyNot(editor, command)
        if (reason !== undefined && !isStep(command.id)) editor.notify(reason)
        // A layout that is only shown is the latest that people see.
        if (command.id === 'edit.undo' && editor.layoutPreview.value) cancelLayoutPreview(editor)
        else void runCommand(editor, command)
      } else if (isField(target)) return
      else if (event.key === 'ContextMenu' || (event.shiftKey && event.key === 'F10')) {
        isDone = isOnStage(target) && (ports.openMenu(), true)
      } else if (hasControl && event.key.toLowerCase() === 'v' && !event.shiftKey && !event.altKey) {
        if (!isReadOnly.value) ports.preparePaste()
        return
      } else if (hasControl) isDone = withControl(event)
      else if (isForDrawing || (isOnStage(target) && !target.closest('button'))) isDone = onStage(event)
      if (!isDone) return
      event.preventDefault()
      event.stopPropagation()
    },
    up(event) {
      if (event.key === ' ') ports.armPan(false)
    },
  }
}
