import { restoreFiles, storeFiles } from '@/core/recovery'
import { withDrafts } from './draft-database'
import type { DraftRecord } from './draft-record'

/** Requests for document windows lie in the same store, under ids of this kind. */
export const WINDOW_REQUEST_PREFIX = 'document-'

export async function listDrafts(): Promise<DraftRecord[]> {
  const records = await withDrafts<DraftRecord[]>('readonly', (store) => store.getAll() as IDBRequest<DraftRecord[]>)
  return records!.filter(({ id }) => !id.startsWith(WINDOW_REQUEST_PREFIX)).map(restoreFiles)
}

export async function putDraft(record: DraftRecord): Promise<void> {
  await storeFiles(record, (kept) => withDrafts('readwrite', (store) => store.put(kept)))
}

export async function deleteDraft(id: string): Promise<void> {
  await withDrafts('readwrite', (store) => store.delete(id))
}

/** Stores the record unless there is one with its id. Gives the one that is then there. */
export async function addDraft(record: DraftRecord): Promise<DraftRecord> {
  let stored: DraftRecord | undefined
  const add = (kept: DraftRecord) =>
    withDrafts('readwrite', (store) => {
      const found = store.get(record.id) as IDBRequest<DraftRecord | undefined>
      found.addEventListener('success', () => {
        stored = found.result
        if (!stored) store.put(kept)
      })
      return undefined
    })
  await storeFiles(record, add)
  return restoreFiles(stored) ?? record
}

/** Changes fields of a record; does nothing when it is gone. */
export async function updateDraft(id: string, fields: Partial<Omit<DraftRecord, 'id'>>): Promise<void> {
  const update = (kept: typeof fields) =>
    withDrafts('readwrite', (store) => {
      const found = store.get(id) as IDBRequest<DraftRecord | undefined>
      found.addEventListener('success', () => {
        if (found.result) store.put({ ...found.result, ...kept })
      })
      return undefined
    })
  await storeFiles(fields, update)
}
