import type { FileDeliveryIntent } from '@/core/host'
import { handleCommandPaletteShortcut, handleFindShortcut } from '@/ui/tools'

export interface EditorKeyPorts {
  readonly isEditingCell: () => boolean
  readonly isPanelOpen: () => boolean
  readonly save: (intent: FileDeliveryIntent) => void
  readonly print: () => void
  /** Nothing where the feature is switched off. */
  readonly openFind?: () => void
  readonly openPalette?: () => void
  /** The grid's own keys. */
  readonly onGridKey: (event: KeyboardEvent) => void
}

/** Keys pressed anywhere in the editor that the grid didn't take. */
export function createEditorKeys(ports: () => EditorKeyPorts): (event: KeyboardEvent) => void {
  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const { isEditingCell, isPanelOpen, save, print, openFind, openPalette, onGridKey } = ports()
    const isCommand = event.ctrlKey || event.metaKey
    const target = event.target as Element
    const isInGrid = target.closest('.qrn-kit-xlsx-grid') !== null
    const isField = target.closest('input, textarea, [contenteditable="true"]') !== null
    const isTyping = isInGrid ? isEditingCell() : isField
    const isFree = !isTyping && !isPanelOpen()
    const take = () => {
      event.preventDefault()
      event.stopPropagation()
    }
    if (isCommand && !event.altKey && event.key.toLowerCase() === 's') {
      take()
      save(event.shiftKey ? 'save-as' : 'save')
      return
    }
    if (isCommand && !event.altKey && !event.shiftKey && event.key.toLowerCase() === 'p') {
      take()
      print()
      return
    }
    if (isFree && !isInGrid && event.altKey && !isCommand && event.key === 'ArrowDown') {
      onGridKey(event)
      return
    }
    // Beside the grid, plain keys belong to the control that has the focus.
    if (isFree && !isInGrid && (isCommand || /^F\d+$/.test(event.key))) onGridKey(event)
    if (event.defaultPrevented) return
    if (openFind && handleFindShortcut(event, openFind, { stopPropagation: true })) return
    if (openPalette) handleCommandPaletteShortcut(event, openPalette, { stopPropagation: true })
  }
}
