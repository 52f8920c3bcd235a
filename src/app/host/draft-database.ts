import { AppFailure } from '../failure'

const NAME = 'vornhall.documents'
const STORE = 'drafts'

let opened: Promise<IDBDatabase> | undefined

/** The page's own database of documents, opened once. After a failure the next call tries again. */
export function openDraftDatabase(): Promise<IDBDatabase> {
  if (opened) return opened
  if (!globalThis.indexedDB) return Promise.reject(new AppFailure('drafts.noDatabase'))
  return (opened = new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(NAME, 1)
    request.addEventListener('upgradeneeded', () => {
      const database = request.result
      if (database.objectStoreNames.contains(STORE)) return
      database.createObjectStore(STORE, { keyPath: 'id' }).createIndex('savedAt', 'savedAt')
    })
    request.addEventListener('success', () => {
      const database = request.result
      // A newer version of the page, in another window, may need to change the database.
      database.addEventListener('versionchange', () => {
        database.close()
        opened = undefined
      })
      resolve(database)
    })
    request.addEventListener('error', () => {
      opened = undefined
      reject(request.error ?? new AppFailure('drafts.databaseFailed'))
    })
  }))
}

/** One transaction on the records. Resolves with the work's answer when everything is safely stored. */
export async function withDrafts<T>(
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | undefined> {
  const database = await openDraftDatabase()
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(STORE, mode)
    const request = work(transaction.objectStore(STORE))
    transaction.addEventListener('complete', () => resolve(request?.result))
    transaction.addEventListener('abort', () => reject(transaction.error ?? new AppFailure('drafts.databaseFailed')))
  })
}
