import type { DiagramEditor } from '../editor-context'

/** What the page tells of copying and pasting, anywhere in the editor. */
export function transferEvents(
  { clipboard, isReadOnly }: Pick<DiagramEditor, 'clipboard' | 'isReadOnly'>,
  onError: (error: unknown) => void,
) {
  /** Letters in a text are the browser's to copy. */
  const isFromStage = ({ target }: Event) => {
    const node = target instanceof Element ? target : document.activeElement
    return !node?.closest('input, textarea, [contenteditable], [role="dialog"]')
  }
  return {
    onCopy(event: ClipboardEvent) {
      if (!isFromStage(event) || !clipboard.copyTo(event.clipboardData)) return
      event.preventDefault()
      if (event.type === 'cut' && !isReadOnly.value) clipboard.remove(true)
    },
    onPaste(event: ClipboardEvent) {
      if (!isFromStage(event) || isReadOnly.value) return
      event.preventDefault()
      clipboard.pasteFrom(event.clipboardData).catch(onError)
    },
  }
}
