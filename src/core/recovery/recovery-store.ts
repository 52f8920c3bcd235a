import { answerOf, BrowserDatabase, UpgradeFailure } from './browser-database'
import { normalizeRecoveryError, RecoveryError, recoveryError } from './recovery-error'
import { heldSnapshots, snapshotPlaces } from './snapshot-places'
import { restoreFiles, storeFiles } from './stored-files'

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
  /** Names what the document's host had kept of it on the way here. Whoever opens that has the document, too. */
  readonly draftEtag?: string
  /** That has all of this work, and perhaps more. */
  readonly isInDraft?: boolean
  readonly fileName?: string
  readonly mimeType?: string
  /** What connected applications did to get there, as the document's host keeps it. */
  readonly operations?: readonly unknown[]
  /** Comments that were written and not sent, as the editor keeps them. */
  readonly comments?: readonly unknown[]
}

type Row = RecoveryRecord & {
  readonly key: string
  readonly schemaVersion: number
  /** When work that was left behind was first listed, in milliseconds. */
  readonly offeredAt?: number
}

const DATABASE_VERSION = 1
const SCHEMA_VERSION = 1

/** Two texts can't be joined into the same key in two ways. */
const keyOf = (documentId: string, format: string): string => JSON.stringify([documentId, format])

const isText = (value: unknown): value is string => typeof value === 'string'
const OPTIONAL_TEXTS = ['baseVersionId', 'etag', 'draftEtag', 'fileName', 'mimeType'] as const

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
  private database: BrowserDatabase | undefined
  private readonly storeName: string

  constructor(private readonly options: RecoveryStoreOptions = {}) {
    this.storeName = options.storeName ?? 'snapshots'
  }

  async put(record: RecoveryRecord): Promise<void> {
    const given = Object.entries(record).filter(([, value]) => value !== undefined)
    const key = keyOf(record.documentId, record.format)
    const row = { key, schemaVersion: SCHEMA_VERSION, ...Object.fromEntries(given) }
    await storeFiles(row, (kept) => this.run('readwrite', (store) => answerOf(store.put(kept))))
  }

  /** A record that can't be read is removed, so that it fails only once. */
  async get(documentId: string, format: string): Promise<RecoveryRecord | undefined> {
    const key = keyOf(documentId, format)
    const row = restoreFiles(await this.run('readonly', (store) => answerOf<unknown>(store.get(key))))
    if (row === undefined) return undefined
    if (!isRow(row, key)) {
      await this.delete(documentId, format)
      throw recoveryError('corrupt-record')
    }
    const { key: _, schemaVersion: __, offeredAt: ___, ...record } = row
    return record
  }

  /** What no window of this browser works on, the newest first. */
  async listLeftBehind(): Promise<readonly RecoveryRecord[]> {
    const rows = await this.run('readonly', (store) => answerOf<unknown[]>(store.getAll()))
    const isOpen = await heldSnapshots()
    const left = rows.map(restoreFiles).filter((row): row is Row => isRow(row) && !isOpen(row))
    const unseen = left.filter(({ offeredAt }) => offeredAt === undefined).map(({ key }) => key)
    // Where there is no room for the note, the work is offered all the same.
    if (unseen.length > 0) await this.noteOffer(unseen).catch(() => {})
    return left.toSorted((one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt))
  }

  private async noteOffer(keys: readonly string[]): Promise<void> {
    await this.run('readwrite', async (store) => {
      for (const key of keys) {
        const row = await answerOf<object | undefined>(store.get(key))
        if (row) await answerOf(store.put({ ...row, offeredAt: Date.now() }))
      }
    })
  }

  /** Puts work that was left behind where its document looks for it, which has another name by now. */
  async rename({ documentId, format }: RecoveryRecord, fileName: string): Promise<void> {
    const places = snapshotPlaces(fileName)
    if (places.includes(documentId)) return
    const isOpen = await heldSnapshots()
    if (isOpen({ documentId, format })) return
    await this.run('readwrite', async (store) => {
      const before = keyOf(documentId, format)
      const row = await answerOf<object | undefined>(store.get(before))
      if (!row) return
      for (const place of places) {
        const key = keyOf(place, format)
        if (isOpen({ documentId: place, format }) || (await answerOf(store.get(key)))) continue
        await answerOf(store.put({ ...row, key, documentId: place, fileName }))
        await answerOf(store.delete(before))
        return
      }
    })
  }

  /** Says what the document's host has kept since of the work that a snapshot holds. */
  async noteDraft(
    snapshot: Pick<RecoveryRecord, 'documentId' | 'format' | 'revision'>,
    draft: Pick<RecoveryRecord, 'draftEtag' | 'isInDraft'>,
  ) {
    await this.run('readwrite', async (store) => {
      const row = await answerOf<Row | undefined>(store.get(keyOf(snapshot.documentId, snapshot.format)))
      if (row?.revision === snapshot.revision) await answerOf(store.put({ ...row, ...draft }))
    })
  }

  async delete(documentId: string, format: string): Promise<void> {
    await this.run('readwrite', (store) => answerOf(store.delete(keyOf(documentId, format))))
  }

  /**
   * Removes what is too old, and the oldest of what is too much. Whoever comes back after weeks has the same time from
   * when the work was offered, and until then nothing that people have seen there vanishes. The work of documents that are
   * open, in whichever window, stays and counts for nothing, too; so does the latest snapshot if it is larger than all the
   * room.
   */
  async prune(maxAgeMs: number, maxBytes: number, now = Date.now()): Promise<void> {
    const oldest = now - Math.max(0, maxAgeMs)
    const budget = Math.max(0, maxBytes)
    const isOpen = await heldSnapshots()
    await this.run('readwrite', async (store) => {
      const rows = (await answerOf<unknown[]>(store.getAll())).map(restoreFiles)
      const timeOf = (row: unknown) => (isRow(row) ? Date.parse(row.createdAt) : -Infinity)
      const isOffered = ({ offeredAt = -Infinity }: Row) => offeredAt >= oldest
      const isFresh = (row: Row) => isOffered(row) || timeOf(row) >= oldest
      const deletions: Promise<unknown>[] = []
      let total = 0
      for (const [index, row] of rows.toSorted((a, b) => timeOf(b) - timeOf(a) || 0).entries()) {
        if (isRow(row) && (isOpen(row) || isOffered(row) || (index === 0 && isFresh(row) && row.blob.size > budget)))
          continue
        if (isRow(row) && isFresh(row) && total + row.blob.size <= budget) {
          total += row.blob.size
          continue
        }
        const { key } = (row ?? {}) as { readonly key?: unknown }
        if (isText(key)) deletions.push(answerOf(store.delete(key)))
      }
      await Promise.all(deletions)
    })
  }

  async close(): Promise<void> {
    await this.database?.close()
  }

  private async run<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    try {
      return await this.connect().run(this.storeName, mode, work)
    } catch (error) {
      throw error instanceof UpgradeFailure ? migrationFailure(error) : normalizeRecoveryError(error)
    }
  }

  private connect(): BrowserDatabase {
    const factory = this.options.indexedDB ?? globalThis.indexedDB
    if (!factory) throw recoveryError('indexeddb-unavailable')
    return (this.database ??= new BrowserDatabase({
      name: this.options.databaseName ?? 'vornhall-recovery',
      version: DATABASE_VERSION,
      factory,
      upgrade: (database, transaction) => {
        const store = database.objectStoreNames.contains(this.storeName)
          ? transaction.objectStore(this.storeName)
          : database.createObjectStore(this.storeName, { keyPath: 'key' })
        if (!store.indexNames.contains('createdAt')) store.createIndex('createdAt', 'createdAt')
      },
    }))
  }
}

function migrationFailure(cause: UpgradeFailure): RecoveryError {
  const message = cause.isBlocked
    ? 'Local recovery storage upgrade is blocked by another editor tab.'
    : 'Local recovery storage could not be upgraded.'
  return new RecoveryError('migration-failed', message, { cause })
}
