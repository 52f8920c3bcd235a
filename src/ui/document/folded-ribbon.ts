import type { Ref } from 'vue'

/** Lower than that, in pixels, the commands would leave the document hardly any room. */
const LOW = 410

/**
 * Folds an editor's commands away while the keyboard on a tablet's screen leaves it little room. A press on a tab shows
 * them, as ever. Gives the undo.
 */
export function foldRibbonForKeyboard(root: HTMLElement, isCollapsed: Ref<boolean>): () => void {
  if (!matchMedia('(pointer: coarse)').matches) return () => {}
  let before: boolean | undefined
  const sizes = new ResizeObserver(() => {
    // Other documents hide it.
    if (root.offsetHeight === 0) return
    const isLow = root.offsetHeight < LOW
    if (isLow && before === undefined) {
      before = isCollapsed.value
      isCollapsed.value = true
    } else if (!isLow && before !== undefined) {
      isCollapsed.value &&= before
      before = undefined
    }
  })
  sizes.observe(root)
  return () => sizes.disconnect()
}
