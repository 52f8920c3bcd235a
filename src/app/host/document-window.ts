import { nativeHost } from '@/core/host'
import { restoreFiles, storeFiles } from '@/core/recovery'
import { AppFailure } from '../failure'
import { withDrafts } from './draft-database'
import type { DraftRecord } from './draft-record'
import { WINDOW_REQUEST_PREFIX } from './draft-store'

/** What a new document window needs to open its document. It waits in the draft store until the window takes it. */
export interface NativeWindowRequest extends Partial<
  Pick<DraftRecord, 'sourceRef' | 'originalBlob' | 'originalName' | 'favorite' | 'isDraft'>
> {
  readonly id: string
  readonly format: string
  readonly fileName: string
  /** Nothing for a new document. */
  readonly source?: Blob
  readonly autosaveId?: string
  readonly autosavedAt?: number
  readonly mobileMode?: 'reading' | 'editing'
  /** The source is in no file yet. */
  readonly isUnsaved?: boolean
}

/** Asks the host for a window with this document. */
export async function openNativeDocumentWindow(document: Omit<NativeWindowRequest, 'id'>): Promise<void> {
  const host = nativeHost()
  if (!host?.openNativeTab) throw new AppFailure('host.noWindows')
  const { source } = document
  const request: NativeWindowRequest = {
    ...document,
    id: `${WINDOW_REQUEST_PREFIX}${crypto.randomUUID()}`,
    // A copy that this page owns: the file behind the original may vanish before the window reads it.
    ...(source && { source: new Blob([await source.arrayBuffer()], { type: source.type }) }),
  }
  await storeFiles(request, (kept) => withDrafts('readwrite', (store) => store.put(kept)))
  try {
    await host.openNativeTab(JSON.stringify({ id: request.id, fileName: request.fileName }))
  } catch (error) {
    await forgetWindowRequest(request.id)
    throw error
  }
}

export async function readWindowRequest(id: string): Promise<NativeWindowRequest | undefined> {
  return restoreFiles(await withDrafts('readonly', (store) => store.get(id) as IDBRequest<NativeWindowRequest>))
}

export async function forgetWindowRequest(id: string): Promise<void> {
  await withDrafts('readwrite', (store) => store.delete(id))
}
