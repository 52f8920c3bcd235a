import { nextTick } from 'vue'
import { holdKey, holdKeys } from '@/ui/base'
import { commandKeys, runCommand, whyNot } from '@/ui/commands'
import { goesOnInBox } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'
import { WORD_COMMANDS } from './index'
import { insertCommands } from './insert'
import { letterCommands, paragraphCommands } from './text'

const PAGES = '.qrn-kit-docx-word-canvas__document'

const commandOf = commandKeys(WORD_COMMANDS)
/** Elsewhere the browser has uses of its own for these keys. */
const isForText = (id: string) => id in letterCommands || id in paragraphCommands || id in insertCommands
const isStep = (id: string) => id === 'edit.undo' || id === 'edit.redo'

/** Keys pressed anywhere in the editor. The pages have taken theirs before. */
export function createDocxKeyboard(editor: DocxEditorController): (event: KeyboardEvent) => void {
  /** Fields of dialogs and panels take back their own typing. */
  function isMeant(id: string, target: Element | undefined): boolean {
    const isInPages = target?.closest(PAGES) != null
    if (isForText(id)) return isInPages && !editor.readonlySurface.value
    if (id === 'edit.find') return editor.props.search !== false
    const isField = !isInPages && target?.closest('input, textarea, [contenteditable="true"]') != null
    return !isStep(id) || (!isField && !editor.readonlySurface.value)
  }

  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const target = event.target instanceof Element ? event.target : undefined
    const isLetter = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey
    const isWritten =
      (isLetter || goesOnInBox(event)) &&
      !editor.readonlySurface.value &&
      !editor.textRegion.value &&
      target?.closest(PAGES)
    if (isWritten && editor.canTypeIntoShape.value) {
      editor.editShapeText()
      holdKey(event)
      return
    }
    if (isWritten && editor.openSmartArtText()) {
      const giveKeys = holdKeys()
      holdKey(event)
      // By then the pane has the keyboard, or holds the keys itself while it loads.
      void nextTick(giveKeys)
      return
    }
    const command = commandOf(event)
    if (!command || !isMeant(command.id, target)) return void editor.frame.takesKey(event)
    // The browser would do something of its own when the command can't run.
    event.preventDefault()
    event.stopPropagation()
    if (event.repeat && !isStep(command.id)) return
    const reason = isForText(command.id) ? whyNot(editor, command) : undefined
    if (reason === undefined) void runCommand(editor, command)
    else editor.showClipboardStatus(reason, 'warning')
  }
}
