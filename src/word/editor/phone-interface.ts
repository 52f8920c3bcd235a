import type { WordPosition } from '@/word/model'
import type { DocxEditorController } from './editor-context'

/** What the workspace's own tools on phones work on, beside what every host uses. */
export function createPhoneInterface(editor: DocxEditorController) {
  const { controller } = editor
  return {
    writePort: { dispatchCommand: editor.applyChange },
    /** With the formats chosen for the next typed character. */
    editor: { getSelectionFormat: () => editor.selectionFormat.value },
    /** Resolves when the picture stands in the text, with the caret behind it. */
    async insertPicture(
      file: File,
      at: WordPosition,
      { fileName, altText }: { readonly fileName: string; readonly altText: string },
    ): Promise<void> {
      const reading = controller.registerMediaAsset(file, { fileName })
      const { id: assetId } = await editor.frame.readingPictures(reading)
      editor.applyChange({ type: 'picture.insert', at, assetId, format: { altText } }, { source: 'user' })
    },
  }
}
