import type { WordPosition } from '@/word/model'
import { takesText, takesWords } from './commands/conditions'
import type { DocxEditorController } from './editor-context'
import { placePicture } from './pictures/pictures'

/** What the workspace's own tools on phones work on, beside what every host uses. */
export function createPhoneInterface(editor: DocxEditorController) {
  const { controller } = editor
  return {
    writePort: { dispatchCommand: editor.applyChange },
    /** With the formats chosen for the next typed character. */
    editor: {
      getSelectionFormat: () => editor.selectionFormat.value,
      isReadOnly: () => editor.readonlySurface.value,
      takesFormats: () => takesWords(editor) === true,
      takesPictures: () => takesText(editor) === true,
    },
    /**
     * Resolves with the place behind the picture when it stands in the text. The caret is there, too, unless somebody has
     * written on elsewhere meanwhile.
     */
    async insertPicture(
      file: File,
      at: WordPosition,
      { fileName, altText }: { readonly fileName: string; readonly altText: string },
    ): Promise<WordPosition | undefined> {
      const reading = controller.registerMediaAsset(file, { fileName })
      const { id: assetId } = await editor.frame.readingPictures(reading)
      const { kind = 'text', anchor } = editor.snapshot.value.selection ?? {}
      const hasGoneOn = kind === 'text' && !!anchor && (anchor.blockId !== at.blockId || anchor.offset !== at.offset)
      return placePicture(editor, { at, assetId, format: { altText } }, hasGoneOn)
    },
  }
}
