import {
  type Component,
  defineComponent,
  h,
  inject,
  type InjectionKey,
  onBeforeUnmount,
  onErrorCaptured,
  provide,
} from 'vue'
import { holdKeys, lazyPart } from '@/ui/base'

type Load = () => Promise<{ readonly default: Component } | Component>

/** A part of dialogs whose code is loaded when it is first drawn. Keys wait for it. */
export const lazyDialogPart = (load: Load): Component =>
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

/** Whether somebody went on typing after a dialog couldn't be fetched. */
interface Waiting {
  isGivenUp: boolean
}
const waitingKey: InjectionKey<Waiting> = Symbol('waiting dialog')

/**
 * A dialog whose code is loaded when it first opens. One that couldn't be fetched opens once there is a connection,
 * unless somebody has typed by then: their next words would go into it.
 */
export const lazyDialog = (load: Load): Component => {
  const Part = lazyDialogPart(load)
  return defineComponent({
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      const waiting: Waiting = { isGivenUp: false }
      provide(waitingKey, waiting)
      const giveUp = () => (waiting.isGivenUp = true)
      onErrorCaptured(() => window.addEventListener('keydown', giveUp, { capture: true, once: true }))
      onBeforeUnmount(() => window.removeEventListener('keydown', giveUp, true))
      return () => h(Part, attrs, slots)
    },
  })
}

/** True once for a dialog that comes too late. It closes instead of opening. */
export function useGivenUp(): boolean {
  const waiting = inject(waitingKey, undefined)
  if (!waiting?.isGivenUp) return false
  waiting.isGivenUp = false
  return true
}

/** What all dialogs and questions need. */
export const loadDialogFrame = (): Promise<unknown> =>
  Promise.all([import('./DialogPanel.vue'), import('./render-question')])

/** Loads what opens by keys while the page has nothing else to do. What can't be fetched is left to its opening. */
export function fetchDialogsAhead(...loads: readonly Load[]): void {
  const fetch = () => void Promise.allSettled([loadDialogFrame, ...loads].map((load) => load()))
  // The document itself goes first.
  setTimeout(() => (typeof requestIdleCallback === 'function' ? requestIdleCallback(fetch) : fetch()), 1000)
}
