import { answerOf, BrowserDatabase } from '@/core/recovery'
import { AppFailure } from '../failure'

const STORE = 'drafts'

/** The page's own database of documents. */
const database = new BrowserDatabase({
  name: 'vornhall.documents',
  version: 1,
  upgrade(opened) {
    if (opened.objectStoreNames.contains(STORE)) return
    opened.createObjectStore(STORE, { keyPath: 'id' }).createIndex('savedAt', 'savedAt')
  },
})

export const openDraftDatabase = (): Promise<IDBDatabase> => database.open()

/** One transaction on the records. Resolves with the work's answer when everything is safely stored. */
export async function withDrafts<T>(
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | undefined> {
  if (!globalThis.indexedDB) throw new AppFailure('drafts.noDatabase')
  try {
    return await database.run(STORE, mode, async (store) => {
      const request = work(store)
      return request && (await answerOf(request))
    })
  } catch (cause) {
    // That the device is full is said in words of its own.
    if (cause instanceof DOMException && cause.name === 'QuotaExceededError') throw cause
    throw new AppFailure('drafts.databaseFailed', {}, { cause })
  }
}
