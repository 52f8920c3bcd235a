import { hasPasteableContent, readSystemClipboard } from '@/ui/canvas'
import type { DocxEditorController } from '../editor-context'

export type PasteOption = 'source' | 'text'

/** Cut, copy and paste by button. Keys and the browser's own menu go to the pages. */
export interface DocxClipboard {
  runClipboardCommand(command: 'cut' | 'copy' | 'paste'): Promise<void>
  runPasteOption(option: PasteOption): Promise<void>
}

export function useDocxClipboard(
  editor: Pick<
    DocxEditorController,
    | 'editorRoot'
    | 'focusDocument'
    | 'insertTextAtSelection'
    | 'readonlySurface'
    | 'snapshot'
    | 'showClipboardStatus'
    | 'tr'
  >,
): DocxClipboard {
  const { tr } = editor

  /** The pages take it as they take Ctrl+V. */
  function pasteIntoPages(data: DataTransfer) {
    const surface = editor.editorRoot.value?.querySelector('.qrn-kit-docx-word-canvas__document')
    const event = new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true })
    surface?.dispatchEvent(event)
  }

  async function runPasteOption(option: PasteOption) {
    if (editor.readonlySurface.value || !editor.snapshot.value.selection) return
    const content = await readSystemClipboard()
    if (!hasPasteableContent(content)) {
      const { readStatus } = content
      const key = { success: 'empty', denied: 'pasteDenied', unavailable: 'pasteUnavailable', failed: 'pasteFailed' }
      return editor.showClipboardStatus(tr(`docx.clipboard.${key[readStatus]}`), 'warning')
    }
    editor.focusDocument()
    const data = new DataTransfer()
    if (content.plainText) data.setData('text/plain', content.plainText)
    if (option === 'source') {
      if (content.html) data.setData('text/html', content.html)
      for (const [index, image] of content.images.entries()) {
        data.items.add(
          new File([image], `clipboard-${index + 1}.${image.type.split('/')[1] || 'png'}`, { type: image.type }),
        )
      }
    } else if (!content.plainText) return editor.showClipboardStatus(tr('docx.clipboard.empty'), 'warning')
    pasteIntoPages(data)
  }

  return {
    runPasteOption,
    async runClipboardCommand(command) {
      if (command === 'paste') return runPasteOption('source')
      editor.focusDocument()
      // The pages answer the event that this raises, as they answer the keys.
      if (!document.execCommand(command)) editor.showClipboardStatus(tr('docx.clipboard.copyFailed'), 'warning')
    },
  }
}
