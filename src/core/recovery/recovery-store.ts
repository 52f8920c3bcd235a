import { normalizeRecoveryError, RecoveryError, recoveryError } from './recovery-error'

/** Unsaved work of one document, as a whole file. */
export interface RecoveryRecord {
  readonly documentId: string
  /** "docx", "pptx" or "xlsx" */
  readonly format: string
  /** The editor's revision when the snapshot began. */
  readonly revision: number
  /** ISO 8601, UTC. */
  readonly createdAt: string
  readonly blob: Blob
  /** The remote version that the work started from. */
  readonly baseVersionId?: string
  readonly etag?: string
  readonly fileName?: string
  readonly mimeType?: string
}

type Row = RecoveryRecord & { readonly key: string; readonly schemaVersion: number }

const DATABASE_VERSION = 1
const SCHEMA_VERSION = 1

/** Two texts can't be joined into the same key in two ways. */
const keyOf = (documentId: string, format: string): string => JSON.stringify([documentId, format])

const isText = (value: unknown): value is string => typeof value === 'string'
const OPTIONAL_TEXTS = ['baseVersionId', 'etag', 'fileName', 'mimeType'] as const

function isRow(value: unknown, key?: string): value is Row {
  if (typeof value !== 'object' || value === null) return false
  const row = value as Partial<Record<keyof Row, unknown>>
  return (
    isText(row.key) &&
    (key === undefined || row.key === key) &&
    isText(row.documentId) &&
    row.documentId !== '' &&
    isText(row.format) &&
    row.format !== '' &&
    Number.isSafeInteger(row.revision) &&
    (row.revision as number) >= 0 &&
    isText(row.createdAt) &&
    Number.isFinite(Date.parse(row.createdAt)) &&
    row.blob instanceof Blob &&
    OPTIONAL_TEXTS.every((name) => row[name] === undefined || isText(row[name]))
  )
}

export interface RecoveryStoreOptions {
  readonly databaseName?: string
  readonly storeName?: string
  readonly indexedDB?: IDBFactory
}

/** Keeps one record for each document and format in the browser's database. */
export class RecoveryStore {
  private opening: Promise<IDBDatabase> | undefined
  private readonly databaseName: string
  private readonly storeName: string

  constructor(private readonly options: RecoveryStoreOptions = {}) {
    this.databaseName = options.databaseName ?? 'vornhall-recovery'
    this.storeName = options.storeName ?? 'snapshots'
  }

  async put(record: RecoveryRecord): Promise<void> {
    const given = Object.entries(record).filter(([, value]) => value !== undefined)
    const key = keyOf(record.documentId, record.format)
    const row = { key, schemaVersion: SCHEMA_VERSION, ...Object.fromEntries(given) }
    await this.run('readwrite', (store) => answer(store.put(row)))
  }

  /** A record that can't be read is removed, so that it fails only once. */
  async get(documentId: string, format: string): Promise<RecoveryRecord | undefined> {
    const key = keyOf(documentId, format)
    const row = await this.run('readonly', (store) => answer<unknown>(store.get(key)))
    if (row === undefined) return undefined
    if (!isRow(row, key)) {
      await this.delete(documentId, format)
      throw recoveryError('corrupt-record')
    }
    const { key: _, schemaVersion: __, ...record } = row
    return record
  }

  async delete(documentId: string, format: string): Promise<void> {
    await this.run('readwrite', (store) => answer(store.delete(keyOf(documentId, format))))
  }

  /** Removes what is too old, and the oldest of what is too much. */
  async prune(maxAgeMs: number, maxBytes: number, now = Date.now()): Promise<void> {
    const oldest = now - Math.max(0, maxAgeMs)
    const budget = Math.max(0, maxBytes)
    await this.run('readwrite', async (store) => {
      const rows = await answer<unknown[]>(store.getAll())
      const timeOf = (row: unknown) => (isRow(row) ? Date.parse(row.createdAt) : -Infinity)
      const deletions: Promise<unknown>[] = []
      let total = 0
      for (const row of rows.toSorted((a, b) => timeOf(b) - timeOf(a) || 0)) {
        if (isRow(row) && timeOf(row) >= oldest && total + row.blob.size <= budget) {
          total += row.blob.size
          continue
        }
        const { key } = (row ?? {}) as { readonly key?: unknown }
        if (isText(key)) deletions.push(answer(store.delete(key)))
      }
      await Promise.all(deletions)
    })
  }

  async close(): Promise<void> {
    const { opening } = this
    this.opening = undefined
    const database = await opening?.catch(() => undefined)
    database?.close()
  }

  private async run<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    try {
      const transaction = (await this.open()).transaction(this.storeName, mode)
      const completed = new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve()
        transaction.onabort = transaction.onerror = () => reject(transaction.error ?? new Error('Transaction failed'))
      })
      // One of the two may fail without anybody waiting for the other.
      completed.catch(() => {})
      const result = await work(transaction.objectStore(this.storeName))
      await completed
      return result
    } catch (error) {
      throw normalizeRecoveryError(error)
    }
  }

  private open(): Promise<IDBDatabase> {
    const factory = this.options.indexedDB ?? globalThis.indexedDB
    if (!factory) throw recoveryError('indexeddb-unavailable')
    this.opening ??= this.connect(factory)
    return this.opening
  }

  private connect(factory: IDBFactory): Promise<IDBDatabase> {
    const forget = () => (this.opening = undefined)
    return new Promise((resolve, reject) => {
      const fail = (error: unknown) => {
        forget()
        reject(error)
      }
      const request = factory.open(this.databaseName, DATABASE_VERSION)
      let isBlocked = false
      request.onupgradeneeded = () => {
        try {
          const store = request.result.objectStoreNames.contains(this.storeName)
            ? request.transaction!.objectStore(this.storeName)
            : request.result.createObjectStore(this.storeName, { keyPath: 'key' })
          if (!store.indexNames.contains('createdAt')) store.createIndex('createdAt', 'createdAt')
        } catch (cause) {
          request.transaction?.abort()
          fail(new RecoveryError('migration-failed', 'Local recovery storage could not be upgraded.', { cause }))
        }
      }
      request.onblocked = () => {
        isBlocked = true
        const message = 'Local recovery storage upgrade is blocked by another editor tab.'
        fail(new RecoveryError('migration-failed', message))
      }
      request.onerror = () => fail(request.error ?? new Error('IndexedDB open failed'))
      request.onsuccess = () => {
        const database = request.result
        if (isBlocked) return database.close()
        // Another tab brings a newer layout.
        database.onversionchange = () => {
          database.close()
          forget()
        }
        resolve(database)
      }
    })
  }
}

function answer<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('Request failed'))
  })
}
