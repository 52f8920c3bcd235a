import { onWatcherCleanup, watch } from 'vue'

/**
 * Menus and popovers close by presses that reach the document. What can be dragged keeps its press to itself, and they
 * would stay open over it: `close` is called for these, unless the trigger or something else that floats was pressed.
 */
export function useStoppedPresses(isOpen: () => boolean, close: () => void, trigger?: () => Element): void {
  function follow(isOpen: boolean) {
    if (!isOpen) return
    const listening = new AbortController()
    onWatcherCleanup(() => listening.abort())
    const { signal } = listening
    let isStopped = false
    const finish = () => {
      if (isStopped && !signal.aborted) close()
      isStopped = false
    }
    const begin = ({ target, pointerType }: PointerEvent) => {
      const isOwn = target instanceof Element && (target.closest('[data-ui-overlay]') ?? trigger?.().contains(target))
      isStopped = !isOwn
      // A finger may only scroll.
      if (pointerType !== 'touch') setTimeout(finish)
    }
    document.addEventListener('pointerdown', begin, { signal, capture: true })
    document.addEventListener('pointerdown', () => (isStopped = false), { signal })
    document.addEventListener('pointerup', finish, { signal, capture: true })
    document.addEventListener('pointercancel', () => (isStopped = false), { signal, capture: true })
  }
  watch(isOpen, follow, { immediate: true })
}
