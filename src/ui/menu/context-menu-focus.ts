import { nextTick, onBeforeUnmount, ref } from 'vue'

/**
 * The open state of a context menu that gives the focus back to where the menu was asked for, unless something
 * else took the focus or another menu opened in the meantime.
 */
export function useContextMenuFocus() {
  const active = ref(false)
  let returnTo: HTMLElement | null = null
  let generation = 0
  let disposed = false

  onBeforeUnmount(() => {
    disposed = true
    generation++
    returnTo = null
  })

  return {
    active,
    rememberReturnFocus(element: HTMLElement | null): void {
      generation++
      returnTo = element
    },
    async setActive(open: boolean): Promise<void> {
      if (disposed || open === active.value) return
      const current = ++generation
      active.value = open
      if (open) return
      const target = returnTo
      returnTo = null
      if (!target?.isConnected) return
      const focused = document.activeElement
      await nextTick()
      if (disposed || current !== generation || active.value || !target.isConnected) return
      const now = document.activeElement
      if (now === focused || now === document.body) target.focus({ preventScroll: true })
    },
  }
}
