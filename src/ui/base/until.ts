import { watch } from 'vue'

/** Settles once the condition over reactive state holds; at once if it does already. */
export function until(isReached: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const stop = watch(
      isReached,
      (reached) => {
        if (!reached) return
        resolve()
        // The first call comes before the watcher is there.
        queueMicrotask(() => stop())
      },
      { immediate: true, flush: 'sync' },
    )
  })
}
