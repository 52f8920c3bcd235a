import type { Ref } from 'vue'

/** Lower than that, in pixels, the commands would leave the document hardly any room. */
const LOW = 410

/**
 * Folds an editor's commands away while the keyboard on a tablet's screen leaves it little room. A press on a tab shows
 * them until somebody types on. Gives the undo.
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
  const typeOn = ({ target }: Event) => {
    const isInCommand = target instanceof Element && target.closest('.qrn-kit-ui-ribbon-surface') !== null
    if (before !== undefined && !isInCommand) isCollapsed.value = true
  }
  root.addEventListener('beforeinput', typeOn)
  return () => {
    sizes.disconnect()
    root.removeEventListener('beforeinput', typeOn)
  }
}
