import { commandKeys, runCommand } from '@/ui/commands'
import type { WorkbookEditor } from '../editor-context'
import { fileCommands, stepCommands } from './edit'

export interface EditorKeyPorts {
  readonly editor: WorkbookEditor
  /** The grid's own keys. */
  readonly onGridKey: (event: KeyboardEvent) => void
  /** Answers whether the key was meant for what is around the document. */
  readonly takesKey: (event: KeyboardEvent) => boolean
}

const commandOf = commandKeys(fileCommands, stepCommands)

/** Keys pressed anywhere in the editor that the grid didn't take. */
export function createEditorKeys({ editor, onGridKey, takesKey }: EditorKeyPorts): (event: KeyboardEvent) => void {
  const { editing, panels, hasFind } = editor
  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const hasControl = event.ctrlKey || event.metaKey
    const target = event.target as Element
    const isInGrid = target.closest('.qrn-kit-xlsx-grid') !== null
    const isField = target.closest('input, textarea, [contenteditable="true"]') !== null
    const isTyping = isInGrid ? editing.cell.value !== undefined : isField
    const isFree = !isInGrid && !isTyping && !panels.isOpen.value
    const command = commandOf(event)
    const isForAll = command && (command.id in fileCommands || (command.id === 'edit.find' && hasFind.value))
    if (isForAll) {
      event.preventDefault()
      event.stopPropagation()
      void runCommand(editor, command)
      return
    }
    // Beside the grid, plain keys belong to the control that has the focus.
    const isForGrid = hasControl || /^F\d+$/.test(event.key) || (event.altKey && event.key === 'ArrowDown')
    if (isFree && isForGrid) onGridKey(event)
    if (!event.defaultPrevented) takesKey(event)
  }
}
