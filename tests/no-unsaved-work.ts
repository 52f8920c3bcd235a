import { beforeEach } from 'vitest'

// Editors offer the unsaved work of documents of the same name, which another test has left.
beforeEach(
  () =>
    new Promise<void>((resolve, reject) => {
      const request = indexedDB.deleteDatabase('vornhall-recovery')
      request.onsuccess = () => resolve()
      request.onerror = () => reject(request.error!)
    }),
)
