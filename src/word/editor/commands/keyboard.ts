import { holdKey } from '@/ui/controls'
import { handleFindShortcut, handleUndoRedoShortcut } from '@/ui/tools'
import type { DocxEditorController } from '../editor-context'
import { writingOfKey } from './writing-keys'

export interface KeyboardPorts {
  readonly focusDocumentSearch: () => void
}

const PAGES = '.qrn-kit-docx-word-canvas__document'

/** Keys pressed anywhere in the editor. The pages have taken theirs before. */
export function createDocxKeyboard(editor: DocxEditorController, ports: KeyboardPorts): (event: KeyboardEvent) => void {
  const { props } = editor

  function toggleFormat(letter: string): boolean {
    const { bold, italic, underline } = editor.selectionFormat.value
    if (letter === 'b') editor.applyTextFormat({ bold: !bold })
    else if (letter === 'i') editor.applyTextFormat({ italic: !italic })
    else if (letter === 'u') editor.applyTextFormat({ underline: underline === 'single' ? 'none' : 'single' })
    else return false
    return true
  }

  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey
    const letter = event.key.toLowerCase()
    const isOff = editor.readonlySurface.value
    const take = () => {
      event.preventDefault()
      event.stopPropagation()
    }
    const target = event.target instanceof Element ? event.target : undefined
    const isInPages = target?.closest(PAGES) !== null && target !== undefined
    // With AltGr the same keys write a letter.
    const isAltCommand = (event.ctrlKey || event.metaKey) && event.altKey && !event.getModifierState('AltGraph')
    if (isAltCommand && event.code === 'KeyM' && !isOff) {
      take()
      if (!event.repeat) void editor.openNewCommentComposer()
      return
    }
    const isLetter = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey
    if (isLetter && isInPages && !isOff && !editor.textRegion.value && editor.canTypeIntoShape.value) {
      editor.editShapeText()
      holdKey(event)
      return
    }
    const isText = (editor.snapshot.value.selection?.kind ?? 'text') !== 'object'
    const writing = isInPages && !isOff && isText ? writingOfKey(event) : undefined
    if (writing) {
      take()
      if (!event.repeat) writing(editor)
    } else if (isCommand && isInPages && !isOff && isText && 'biu'.includes(letter)) {
      take()
      if (!event.repeat) toggleFormat(letter)
    } else if (isCommand && letter === 's') {
      take()
      // The reading view only keeps people from typing.
      const canSave = !isOff || (editor.readingMode.value && !props.readonly)
      if (!event.repeat && canSave && !editor.loading.value && editor.frame.document.isOpen())
        void editor.files.deliverFromUi('docx', event.shiftKey ? 'save-as' : 'save')
    } else if (isCommand && letter === 'p' && !event.shiftKey) {
      // The browser would print the whole application.
      take()
      if (!event.repeat && !editor.loading.value) void editor.print()
    } else if (isCommand && event.shiftKey && letter === 'e') {
      take()
      if (!event.repeat && !isOff) editor.toggleTrackChanges()
    } else if (isCommand && letter === 'k' && isInPages && !isOff && editor.canInsertLink.value) {
      take()
      editor.openLinkDialog()
    } else {
      // Fields of dialogs and panels take back their own typing.
      const isField = !isInPages && target?.closest('input, textarea, [contenteditable="true"]')
      if (!isField && handleUndoRedoShortcut(event, editor.historyTarget, isOff)) return
      if (props.search && handleFindShortcut(event, ports.focusDocumentSearch, { stopPropagation: true })) return
      editor.frame.takesKey(event)
    }
  }
}
