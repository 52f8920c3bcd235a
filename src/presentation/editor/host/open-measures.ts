/*
 * Records how long a presentation takes to open, as performance measures that share one start
 * time. The watcher on loading sets that time and measures the first slide and the end; the
 * watcher on the opening stage measures the parsing in between.
 */
import { nextTick, watch } from 'vue'
import type { PresentationEditor } from '../editor-context'

/** Hosts read from the page's performance timeline how long a presentation took to open. */
export function useOpenMeasures({ deck, view }: Pick<PresentationEditor, 'deck' | 'view'>): void {
  let start: number | undefined
  const measure = (name: 'parsed' | 'first-slide' | 'ready') =>
    performance.measure(`qrn-pptx:open:${name}`, { start: start! })
  watch(
    deck.loading,
    async (isLoading) => {
      // Both watchers run synchronously, so the times are those of the change itself and not of
      // Vue's next flush.
      if (isLoading) return void (start = performance.now())
      // Without a start no loading was seen, as when the immediate run finds nothing being loaded.
      if (start === undefined || deck.openError.value || !deck.document.value) return
      await nextTick()
      const { value: slide } = view.rendered
      if (slide) measure('first-slide')
      await slide?.ready()
      measure('ready')
      start = undefined
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    () => deck.opening.value?.stage,
    (stage) => stage === 'rendering' && start !== undefined && measure('parsed'),
    { flush: 'sync' },
  )
}
