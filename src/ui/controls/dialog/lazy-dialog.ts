import type { Component } from 'vue'
import { holdKeys, lazyPart } from '@/ui/base'

type Load = () => Promise<{ readonly default: Component } | Component>

/** A dialog whose code is loaded when it first opens. */
export const lazyDialog = (load: Load): Component =>
  lazyPart(async () => {
    const release = holdKeys()
    try {
      const loaded = await load()
      release()
      return loaded as Component
    } catch (error) {
      release(false)
      throw error
    }
  }, load)

/** What all dialogs and questions need. */
export const loadDialogFrame = (): Promise<unknown> =>
  Promise.all([import('./DialogPanel.vue'), import('./render-question')])

/** Loads what opens by keys while the page has nothing else to do. What can't be fetched is left to its opening. */
export function fetchDialogsAhead(...loads: readonly Load[]): void {
  const fetch = () => void Promise.allSettled([loadDialogFrame, ...loads].map((load) => load()))
  // The document itself goes first.
  setTimeout(() => (typeof requestIdleCallback === 'function' ? requestIdleCallback(fetch) : fetch()), 1000)
}
