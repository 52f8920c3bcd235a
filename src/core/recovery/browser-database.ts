export interface DatabaseLayout {
  readonly name: string
  readonly version: number
  /** Makes the stores that the layout lacks. */
  readonly upgrade: (database: IDBDatabase, transaction: IDBTransaction) => void
  readonly factory?: IDBFactory | undefined
}

/** A new layout of the database can't be made. `isBlocked` when another tab holds on to the old one. */
export class UpgradeFailure extends Error {
  override readonly name = 'UpgradeFailure'

  constructor(
    readonly isBlocked: boolean,
    options?: ErrorOptions,
  ) {
    super(
      isBlocked ? 'Another tab uses the old layout of the database.' : 'The database could not be upgraded.',
      options,
    )
  }
}

/** Until a browser gives its database, in milliseconds. With a damaged profile it may never answer. */
const LONGEST_OPENING = 10_000

/**
 * One database of this browser, opened with its first use. Browsers close connections by themselves, when storage is
 * cleared or its process ends: work that meets a dead connection is done once more on a new one. Where the browser doesn't
 * answer, work fails after a while, and from then on at once until the answer comes.
 */
export class BrowserDatabase {
  private opening: Promise<IDBDatabase> | undefined

  constructor(private readonly layout: DatabaseLayout) {}

  /** Resolves with the work's answer when everything is safely stored. The work may run twice. */
  async run<T>(storeName: string, mode: IDBTransactionMode, work: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    const attempt = async () => {
      const opening = this.open()
      try {
        return await transact(await opening, storeName, mode, work)
      } catch (error) {
        if (!isConnectionLost(error)) throw error
        this.forget(opening)
        throw new ConnectionLost('The browser closed its database.', { cause: error })
      }
    }
    return attempt().catch((error: unknown) => {
      if (error instanceof ConnectionLost) return attempt()
      throw error
    })
  }

  /** The connection, which all share until it is closed. */
  open(): Promise<IDBDatabase> {
    return (this.opening ??= this.connect())
  }

  async close(): Promise<void> {
    const { opening } = this
    this.opening = undefined
    const database = await opening?.catch(() => undefined)
    database?.close()
  }

  private forget(opening: Promise<IDBDatabase>): void {
    if (this.opening === opening) this.opening = undefined
  }

  private connect(): Promise<IDBDatabase> {
    const { name, version, upgrade, factory = indexedDB } = this.layout
    let isLate = false
    let opening = new Promise<IDBDatabase>((resolve, reject) => {
      const request = factory.open(name, version)
      let isBlocked = false
      const timer = setTimeout(() => {
        isLate = !isBlocked
        reject(new DOMException('The browser does not open its database.', 'TimeoutError'))
      }, LONGEST_OPENING)
      request.onupgradeneeded = () => {
        try {
          upgrade(request.result, request.transaction!)
        } catch (cause) {
          request.transaction!.abort()
          reject(new UpgradeFailure(false, { cause }))
        }
      }
      request.onblocked = () => {
        isBlocked = true
        reject(new UpgradeFailure(true))
      }
      request.onerror = () => {
        clearTimeout(timer)
        reject(request.error ?? new Error('IndexedDB open failed'))
        this.forget(opening)
      }
      request.onsuccess = () => {
        clearTimeout(timer)
        const database = request.result
        if (isBlocked || (isLate && this.opening !== opening)) return database.close()
        // Another tab brings a newer layout.
        database.onversionchange = () => {
          database.close()
          this.forget(opening)
        }
        database.onclose = () => this.forget(opening)
        resolve(database)
        if (isLate) this.opening = opening = Promise.resolve(database)
      }
    })
    opening.catch(() => isLate || this.forget(opening))
    return opening
  }
}

class ConnectionLost extends Error {}

/** Nothing here aborts a transaction: if one is aborted without a reason of its own, its connection was closed. */
const isConnectionLost = (error: unknown): boolean =>
  error instanceof DOMException && ['InvalidStateError', 'AbortError'].includes(error.name)

async function transact<T>(
  database: IDBDatabase,
  storeName: string,
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => Promise<T>,
): Promise<T> {
  const transaction = database.transaction(storeName, mode)
  const completed = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = transaction.onerror = () =>
      reject(transaction.error ?? new DOMException('Transaction failed', 'AbortError'))
  })
  // One of the two may fail without anybody waiting for the other.
  completed.catch(() => {})
  const result = await work(transaction.objectStore(storeName))
  await completed
  return result
}

export function answerOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('Request failed'))
  })
}
