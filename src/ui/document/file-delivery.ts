import { getCurrentInstance } from 'vue'
import { type FileDeliveryRequest, requestFileDelivery } from '@/core/host'

export interface FileFate {
  /** The browser has taken the file as a download, and tells nobody how that ends. */
  readonly isDownload: boolean
  /** Whether the document counts as saved: a workspace has confirmed it, or the host gets the file by an event. */
  readonly isKept: boolean
}

/** Gives away the files of the editor in whose setup it is called. The host learns which of its documents they are. */
export function useFileDelivery() {
  const editor = getCurrentInstance()
  return async (request: FileDeliveryRequest): Promise<FileFate> => {
    // A host may name the document, and listen, at any time.
    const given = editor?.vnode.props ?? {}
    const documentId = String(given.documentId ?? given['document-id'] ?? '').trim()
    const isDownload = await requestFileDelivery({ ...request, ...(documentId && { documentId }) })
    return { isDownload, isKept: !isDownload || Boolean(given.onSaved ?? given['onUpdate:modelValue']) }
  }
}
