import { nativeHost } from '@/core/host'
import type { DraftRecord } from '../host/draft-record'
import { putDraft } from '../host/draft-store'
import { saveNativeNotes } from '../host/native-notes'
import { sourceRefOf } from '../host/opened-document'
import { loadFormatContributions } from './formats/format-loaders'
import type { OpenOptions } from './document-tab'
import { keepRecord } from './kept/recent-list'
import { HOME, type Workspace } from './workspace'

/**
 * Opens a notebook on the phone's own notes screen and takes back what the person wrote there. The notebook lives in the
 * recent list; there is no tab for it.
 */
export async function openNativeNotebook(
  workspace: Workspace,
  fileName: string,
  source: Blob | undefined,
  options: OpenOptions,
): Promise<void> {
  const id = options.autosaveId ?? `draft-${crypto.randomUUID()}`
  const known = workspace.state.records.find((record) => record.id === id)
  // Copies, because the system takes back the handles of files that it lent.
  const copy = async (blob: Blob) => new Blob([await blob.arrayBuffer()], { type: blob.type })
  const blob = source ? await copy(source) : await emptyNotebook(workspace)
  const { originalBlob = source } = options
  const record: DraftRecord = {
    ...known,
    id,
    format: 'notes',
    fileName,
    blob,
    savedAt: known?.savedAt ?? Date.now(),
    sourceRef: structuredClone(options.sourceRef ?? sourceRefOf(source)),
    originalBlob: originalBlob && (originalBlob === source ? blob : await copy(originalBlob)),
    originalName: options.originalName ?? fileName,
    favorite: options.favorite ?? known?.favorite ?? false,
    isDraft: options.isDraft ?? !source,
    sourceSavedRevision: options.sourceSavedRevision,
    deliveryStatus: options.deliveryStatus,
    deliveryRevision: options.deliveryRevision,
    exportedAt: options.exportedAt,
  }
  if (!known) await storeRecord(workspace, record)

  const mode = options.mobileMode ?? (source ? 'reading' : 'editing')
  const { changed, blob: written, preview, digest } = await saveNativeNotes(blob, fileName, id, mode !== 'editing')
  await storeRecord(workspace, {
    ...record,
    ...(preview && { preview }),
    ...(changed &&
      written && {
        blob: written,
        savedAt: Date.now(),
        isDraft: true,
        sourceSavedRevision: undefined,
        deliveryRevision: undefined,
      }),
  })
  nativeHost()?.ackNativeNotes?.(id, digest)
  workspace.state.activeId = HOME
}

async function storeRecord(workspace: Workspace, record: DraftRecord): Promise<void> {
  await putDraft(record)
  keepRecord(workspace, record)
}

/** The notebook editor knows what an empty one looks like. */
async function emptyNotebook(workspace: Workspace): Promise<Blob> {
  await loadFormatContributions(workspace, 'notes')
  const notebook = await workspace.registry.engine.create({ format: 'notes' })
  try {
    return await notebook.export()
  } finally {
    await notebook.close()
  }
}

/** Takes over the notebooks that the phone's notes screen holds, and tells it so. */
export async function loadNativeNotebooks(workspace: Workspace): Promise<void> {
  const host = nativeHost()
  if (!workspace.platform.nativeNotes || !host?.listNativeNotes || !host.readNativeNotes) return
  for (const { id, fileName, savedAt } of await host.listNativeNotes()) {
    if (workspace.deleted.has(id)) continue
    const { blob, digest } = await host.readNativeNotes(id)
    const known = workspace.state.records.find((record) => record.id === id)
    const preview = await previewOf(blob)
    await storeRecord(workspace, {
      favorite: false,
      ...known,
      ...(preview && { preview }),
      id,
      format: 'notes',
      fileName,
      blob,
      savedAt: savedAt || Date.now(),
      isDraft: true,
      sourceSavedRevision: undefined,
      deliveryRevision: undefined,
    })
    host.ackNativeNotes?.(id, digest)
  }
}

/** A picture of the first page. A notebook that can't be read keeps the picture that it has. */
async function previewOf(notebook: Blob): Promise<string | undefined> {
  const { captureNotesBoardPreview, readNotebook } = await import('@/notebook')
  try {
    return await captureNotesBoardPreview(readNotebook(new Uint8Array(await notebook.arrayBuffer())).pages[0]!)
  } catch (error) {
    console.warn('Notebook preview unavailable', error)
    return undefined
  }
}
