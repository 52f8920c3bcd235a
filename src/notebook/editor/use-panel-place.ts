import { nextTick, ref, type Ref } from 'vue'
import { clamp } from '../model'

interface PlaceOptions {
  readonly editor: Readonly<Ref<HTMLElement | null>>
  readonly panel: Readonly<Ref<HTMLElement | null>>
  /** The tray, and the button in it that opened the panel; nothing for panels of the top bar. */
  tray(): { readonly bounds: DOMRect; readonly anchor: DOMRect } | undefined
  /** Where a panel stands that doesn't belong to the tray. */
  elsewhere(frame: DOMRect): Readonly<Record<string, string>>
}

/** Panels of the tray stand above or below it, where there is more room, and by their button. */
export function usePanelPlace({ editor, panel, tray, elsewhere }: PlaceOptions) {
  const style = ref<Readonly<Record<string, string>>>({})
  async function place() {
    await nextTick()
    const frame = editor.value?.getBoundingClientRect()
    if (!panel.value || !frame) return
    const found = tray()
    if (!found) {
      style.value = elsewhere(frame)
      return
    }
    const { bounds, anchor } = found
    const [above, below] = [bounds.top - frame.top - 60, frame.bottom - bounds.bottom - 24]
    const isAbove = above >= below
    const width = panel.value.offsetWidth
    const middle = anchor.left + anchor.width / 2 - frame.left
    style.value = {
      left: `${clamp(middle - width / 2, 12, Math.max(12, frame.width - width - 12))}px`,
      right: 'auto',
      maxHeight: `${Math.max(120, isAbove ? above : below)}px`,
      ...(isAbove
        ? { top: 'auto', bottom: `${frame.bottom - bounds.top + 26}px` }
        : { top: `${bounds.bottom - frame.top + 12}px`, bottom: 'auto' }),
    }
  }
  return { style, place }
}
