import type { DraftRecord } from '../host/draft-record'
import { listDrafts, updateDraft } from '../host/draft-store'
import type { DocumentTab } from './document-tab'
import { reportError, type Workspace } from './workspace'

const histories = new WeakMap<Workspace, Promise<void>>()

/** Loads the recent list once. After a failure the next call tries again. */
export function loadDraftHistory(workspace: Workspace): Promise<void> {
  let history = histories.get(workspace)
  if (!history) {
    history = loadRecords(workspace).catch((error: unknown) => {
      histories.delete(workspace)
      reportError(workspace, error)
    })
    histories.set(workspace, history)
  }
  return history
}

async function loadRecords(workspace: Workspace): Promise<void> {
  const known = new Set<string>(workspace.appFormats.map(({ format }) => format))
  for (const record of await listDrafts()) {
    const isListed = workspace.state.records.some(({ id }) => id === record.id)
    if (known.has(record.format) && !isListed && !workspace.deleted.has(record.id)) keepRecord(workspace, record)
  }
}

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
