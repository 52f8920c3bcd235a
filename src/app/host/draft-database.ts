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

/** The connection that all share. After a failure the next call tries again. */
export async function openDraftDatabase(): Promise<IDBDatabase> {
  if (!globalThis.indexedDB) throw new AppFailure('drafts.noDatabase')
  return database.open()
}

/** One transaction on the records. Resolves with the work's answer when everything is safely stored. */
export async function withDrafts<T>(
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | undefined> {
  try {
    await openDraftDatabase()
    return await database.run(STORE, mode, async (store) => {
      const request = work(store)
      return request && (await answerOf(request))
    })
  } catch (cause) {
    // That the device is full is said in words of its own.
    const isSaid = cause instanceof AppFailure || (cause instanceof DOMException && cause.name === 'QuotaExceededError')
    throw isSaid ? cause : new AppFailure('drafts.databaseFailed', {}, { cause })
  }
}
