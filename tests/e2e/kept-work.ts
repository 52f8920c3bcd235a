import type { Page } from 'playwright'
import { expect } from 'vitest'

const PLACES = {
  /** What an editor keeps while somebody types. */
  snapshots: ['vornhall-recovery', 'createdAt'],
  /** What phones keep of every document. */
  drafts: ['vornhall.documents', 'savedAt'],
} as const

/** When the latest work in the browser's database was kept; 0 when there is none. */
export function lastKept(page: Page, store: keyof typeof PLACES): Promise<number> {
  const [name, field] = PLACES[store]
  return page.evaluate(
    async ([databaseName, storeName, fieldName]) => {
      const database = await new Promise<IDBDatabase>((resolve, reject) => {
        const request = indexedDB.open(databaseName)
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error ?? new Error('No database')))
      })
      if (!database.objectStoreNames.contains(storeName)) return 0
      const rows = await new Promise<Record<string, string | number>[]>((resolve) => {
        const request = database.transaction(storeName).objectStore(storeName).getAll()
        request.addEventListener('success', () => resolve(request.result))
      })
      database.close()
      return Math.max(0, ...rows.map((row) => new Date(row[fieldName] ?? 0).getTime()))
    },
    [name, store, field] as const,
  )
}

/** Waits until the browser's database holds work that is newer than the given moment. */
export async function keptAfter(page: Page, store: keyof typeof PLACES, moment: number): Promise<void> {
  await expect.poll(() => lastKept(page, store)).toBeGreaterThan(moment)
}
