import type { DraftRecord } from '../../host/draft-record'
import { deleteDraft, updateDraft } from '../../host/draft-store'
import type { DocumentTab } from '../document-tab'
import { holdDraft } from './draft-lock'
import { revisionOf, type Workspace } from '../workspace'

export function keepRecord({ state }: Workspace, record: DraftRecord): void {
  const index = state.records.findIndex(({ id }) => id === record.id)
  state.records = index < 0 ? [...state.records, record] : state.records.with(index, record)
}

/** Changes fields of a record, in the store and then in the list. */
export async function updateRecord(
  workspace: Workspace,
  id: string,
  fields: Partial<Omit<DraftRecord, 'id'>>,
): Promise<void> {
  await updateDraft(id, fields)
  const record = workspace.state.records.find((one) => one.id === id)
  if (record) keepRecord(workspace, { ...record, ...fields })
}

/** Takes a record out of the store and of the list. */
export async function forgetDraft({ state }: Workspace, id: string): Promise<void> {
  await deleteDraft(id)
  state.records = state.records.filter((record) => record.id !== id)
}

export async function hasSameBytes(a: Blob | undefined, b: Blob): Promise<boolean> {
  if (a?.size !== b.size) return false
  const [one, other] = await Promise.all([a, b].map(async (blob) => new Uint8Array(await blob.arrayBuffer())))
  return one!.every((byte, index) => byte === other![index])
}

/** A file that is opened again and says the same as before stands in the list once, as what was opened last. */
export async function forgetEarlier(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const { records, tabs, recordsWithKeptWork } = workspace.state
  const open = new Set(tabs.map(({ autosaveId }) => autosaveId))
  const { fileName, format, source } = tab
  for (const record of records) {
    const { id, isDraft, isInFile, operations, comments } = record
    const isSameName = record.fileName === fileName && record.format === format
    const holdsMore = (isDraft && !isInFile) || operations?.length || comments?.length || recordsWithKeptWork.has(id)
    if (!source || !isSameName || holdsMore || open.has(id) || !(await hasSameBytes(record.blob, source))) continue
    const release = await holdDraft(id)
    // Another window has it open.
    if (!release) continue
    try {
      if (record.favorite) {
        tab.favorite = true
        await updateRecord(workspace, tab.autosaveId, { favorite: true })
      }
      await forgetDraft(workspace, id)
    } finally {
      release()
    }
  }
}

/** A large file stays on the disk. Whoever moves or changes it there takes the original away: no record can hold it then. */
export async function forgetLostOriginal(tab: DocumentTab): Promise<void> {
  const { originalBlob } = tab
  const reading = originalBlob?.slice(0, 1).arrayBuffer()
  await reading?.catch(() => tab.originalBlob === originalBlob && (tab.originalBlob = undefined))
}

/** What a draft record keeps of its tab besides the document itself. Plain values: the database copies them. */
export function recordFields(tab: DocumentTab) {
  const { preview, originalBlob, originalName, favorite, sourceSavedRevision } = tab
  const { deliveryStatus, deliveryRevision, exportedAt } = tab
  const sourceRef = tab.sourceRef && structuredClone(tab.sourceRef)
  return {
    preview,
    sourceRef,
    originalBlob,
    originalName,
    favorite,
    sourceSavedRevision,
    deliveryStatus,
    deliveryRevision,
    exportedAt,
  }
}

/** To be called once the editor has its document, before anything is written: as loaded, it equals its device file. */
export function noteLoaded(tab: DocumentTab): void {
  if (tab.loaded) return
  tab.loaded = true
  if (tab.originalBlob && !tab.isDraft) tab.sourceSavedRevision = revisionOf(tab.editor)
}
