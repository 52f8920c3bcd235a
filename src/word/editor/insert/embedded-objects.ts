import { requestFileDelivery } from '@/core/host'
import type { DocxEditorController } from '../editor-context'

export interface DocxEmbeddedObjects {
  /** Opens the file inside of a document beside it. The document keeps its own. */
  openEmbeddedObject(nodeId: string): Promise<void>
}

export function useDocxEmbeddedObjects(
  editor: Pick<DocxEditorController, 'controller' | 'tr' | 'reportFailure' | 'showClipboardStatus'>,
): DocxEmbeddedObjects {
  return {
    async openEmbeddedObject(nodeId) {
      try {
        const { data, fileName } = editor.controller.readEmbeddedObject(nodeId)
        await requestFileDelivery({ blob: new Blob([data]), fileName, intent: 'open' })
        editor.showClipboardStatus(editor.tr('docx.embedded.copyOpened', { name: fileName }))
      } catch (error) {
        editor.reportFailure(error)
      }
    },
  }
}
