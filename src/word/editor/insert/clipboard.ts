/*
 * Runs cut, copy and paste from buttons. Cutting and copying are left to the browser's own
 * command, whereas pasting reads the system clipboard and hands the content to the pages as a
 * paste event. Only pictures take another way and are inserted directly. Reading is asynchronous,
 * so focus is compared before and after it, and problems are shown as a status.
 */
import { hasPasteableContent, readSystemClipboard, toDataTransfer } from '@/ui/canvas'
import { pasteEvent, type TextIn } from '@/ui/base'
import { MATCHING_PASTE_MIME, renderTextAsPicture, TEXT_PICTURE_DENSITY } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'

export type PasteOption = 'source' | 'match' | 'picture' | 'text'

/** Cut, copy and paste by button. Keys and the browser's own menu go to the pages. */
export interface DocxClipboard {
  runClipboardCommand(command: 'cut' | 'copy' | 'paste'): Promise<void>
  runPasteOption(option: PasteOption): Promise<void>
}

export function useDocxClipboard(
  editor: Pick<
    DocxEditorController,
    'editorRoot' | 'focusDocument' | 'insertPictures' | 'readonlySurface' | 'snapshot' | 'showClipboardStatus' | 'tr'
  >,
): DocxClipboard {
  const { tr } = editor
  const SURFACE = '.qrn-kit-docx-word-canvas__document'

  /** Somebody writes in a comment, say, since the browser was asked for its clipboard. */
  const isWritingElsewhere = (before: Element | null) => {
    const { activeElement: field } = document
    return field !== before && !!field?.matches('input, textarea, [contenteditable="true"]') && !field.closest(SURFACE)
  }

  /** The text with the keyboard takes it as it takes Ctrl+V: the pages, or a note or text box on them. */
  function pasteIntoPages(data: DataTransfer) {
    // If the focus is outside of the pages, the first surface in the editor takes the paste.
    const surface = document.activeElement?.closest(SURFACE) ?? editor.editorRoot.value?.querySelector(SURFACE)
    surface?.dispatchEvent(pasteEvent(data))
  }

  async function runPasteOption(option: PasteOption) {
    if (editor.readonlySurface.value || !editor.snapshot.value.selection) return
    // Noted before the wait, because the focus can move while the browser reads or asks for
    // permission.
    const { activeElement: asked } = document
    const content = await readSystemClipboard()
    // Without content the read status picks the message, which tells an empty clipboard from a
    // refused or failed read.
    if (!hasPasteableContent(content)) {
      const { readStatus } = content
      const key = {
        success: 'empty',
        denied: 'pasteDenied',
        unavailable: 'pasteUnavailable',
        failed: 'pasteFailed',
      } as const
      return editor.showClipboardStatus(tr(`docx.clipboard.${key[readStatus]}`), 'warning')
    }
    const { plainText: text, images } = content
    const say = (key: TextIn<'docx.clipboard'>, count = 1) =>
      editor.showClipboardStatus(tr(`docx.clipboard.${key}`, { count }))
    const at = editor.snapshot.value.selection.anchor
    if (option === 'picture') {
      if (images.length === 0 && !text) return editor.showClipboardStatus(tr('docx.clipboard.empty'), 'warning')
      // Pictures on the clipboard win over its text, which is drawn as a picture only when there
      // are none.
      if (images.length > 0) await editor.insertPictures(images, at)
      else await editor.insertPictures([await renderTextAsPicture(text)], at, TEXT_PICTURE_DENSITY)
      return say(images.length > 1 ? 'pastedPictures' : 'pastedPicture', images.length)
    }
    // Pressing a button may have taken the focus from the pages, so it is given back, but not when
    // someone has started typing in another field meanwhile.
    if (!isWritingElsewhere(asked)) editor.focusDocument()
    if (option === 'text' && !text) return editor.showClipboardStatus(tr('docx.clipboard.empty'), 'warning')
    // For plain text the HTML and images are emptied, leaving the pages nothing else to choose
    // from.
    const data = toDataTransfer(option === 'text' ? { ...content, html: '', images: [] } : content)
    // The additional type marks the data as a matching paste for the pages; its content stays the
    // same.
    if (option === 'match') data.setData(MATCHING_PASTE_MIME, 'yes')
    pasteIntoPages(data)
    // An ordinary paste isn't announced; the other options report the number of characters.
    if (option !== 'source') say('pastedCharacters', text.length)
  }

  return {
    runPasteOption,
    async runClipboardCommand(command) {
      if (command === 'paste') return runPasteOption('source')
      // The browser's command acts on what has the focus, so the pages need it first.
      editor.focusDocument()
      // The pages answer the event that this raises, as they answer the keys.
      if (!document.execCommand(command)) editor.showClipboardStatus(tr('docx.clipboard.copyFailed'), 'warning')
    },
  }
}
