import { getCurrentInstance } from 'vue'
import { type FileDeliveryRequest, requestFileDelivery } from '@/core/host'
import { noteSaveFailure, useDocumentId } from '@/ui/base'

export interface FileFate {
  /** The browser has taken the file as a download, and tells nobody how that ends. */
  readonly isDownload: boolean
  /** Whether the document counts as saved: a workspace has confirmed it, or the host gets the file by an event. */
  readonly isKept: boolean
}

/** Gives away the files of the editor in whose setup it is called. The host learns which of its documents they are. */
export function useFileDelivery() {
  const editor = getCurrentInstance()
  const ownId = useDocumentId()
  return async (request: FileDeliveryRequest): Promise<FileFate> => {
    // A host may name the document, and listen, at any time.
    const props = editor?.vnode.props ?? {}
    const documentId = ownId ?? String(props.documentId ?? props['document-id'] ?? '').trim()
    const given = { ...request, ...(documentId && { documentId }) }
    const isDownload = await requestFileDelivery(given).catch((error: unknown) => {
      if (request.intent === 'save' || request.intent === 'save-as') noteSaveFailure(error)
      throw error
    })
    return { isDownload, isKept: !isDownload || Boolean(props.onSaved ?? props['onUpdate:modelValue']) }
  }
}
