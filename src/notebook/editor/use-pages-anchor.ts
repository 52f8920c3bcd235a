import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { clamp } from '../model'

/** The host's button under which the list of pages opens, where a host has one of its own. */
export function usePagesAnchor(isOpen: Readonly<Ref<boolean>>, panelId: string) {
  const anchor = shallowRef<HTMLElement>()
  function tell(element: HTMLElement | undefined, isExpanded: boolean) {
    element?.setAttribute('aria-haspopup', 'dialog')
    element?.setAttribute('aria-controls', panelId)
    element?.setAttribute('aria-expanded', String(isExpanded))
  }
  watch([anchor, isOpen] as const, ([now, isExpanded], [before]) => {
    if (before !== now) tell(before, false)
    tell(now, isExpanded)
  })
  onScopeDispose(() => tell(anchor.value, false))

  return {
    anchor,
    /** In the editor's frame, as large as the pages need and the window has room for. */
    place(frame: DOMRect, pageCount: number): Readonly<Record<string, string>> {
      if (!anchor.value?.isConnected) return {}
      const { left, width: across, bottom } = anchor.value.getBoundingClientRect()
      const view = window.visualViewport
      const [start, end] = [view?.offsetLeft ?? 0, (view?.offsetLeft ?? 0) + (view?.width ?? innerWidth)]
      const [above, below] = [view?.offsetTop ?? 0, (view?.offsetTop ?? 0) + (view?.height ?? innerHeight)]
      const width = Math.min(320, end - start - 24)
      const top = Math.max(above + 12, bottom + 8)
      const height = Math.max(0, Math.min(560, below - top - 12, 216 + 184 * Math.ceil(pageCount / 2)))
      const middle = left + across / 2
      return {
        left: `${clamp(middle - width / 2, start + 12, Math.max(start + 12, end - width - 12)) - frame.left}px`,
        right: 'auto',
        top: `${top - frame.top}px`,
        width: `${width}px`,
        height: `${height}px`,
      }
    },
  }
}
