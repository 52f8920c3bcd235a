/** Stores an entry; a map that already holds `limit` entries first drops its oldest one. */
export function setBoundedCacheEntry<Key, Value>(cache: Map<Key, Value>, key: Key, value: Value, limit: number): void {
  if (cache.size >= limit) {
    for (const oldest of cache.keys()) {
      cache.delete(oldest)
      break
    }
  }
  cache.set(key, value)
}
