import { shallowRef, type ShallowRef } from 'vue'
import type { WordDocument } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

export interface DocxPrinting {
  /** The document whose pages are being made for paper. */
  readonly printedDocument: Readonly<ShallowRef<WordDocument | undefined>>
  /** Opens the system's dialog once all pages are there. */
  print(): Promise<void>
  finishPrinting(): void
}

export function useDocxPrinting(
  editor: Pick<DocxEditorController, 'controller' | 'reportFailure' | 'captureDocumentOperation'>,
): DocxPrinting {
  const printedDocument = shallowRef<WordDocument>()
  return {
    printedDocument,
    async print() {
      if (printedDocument.value) return
      const isCurrent = editor.captureDocumentOperation()
      try {
        const { document } = await editor.controller.capturePrintDocument()
        if (isCurrent()) printedDocument.value = document
      } catch (error) {
        if (isCurrent()) editor.reportFailure(error)
      }
    },
    finishPrinting: () => (printedDocument.value = undefined),
  }
}
