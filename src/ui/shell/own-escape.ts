import { onBeforeUnmount, onMounted } from 'vue'

/** Where the page around, or a host's dialog with an editor in it, has something of the editor. */
export const OURS = '[data-editor-shell], [data-ui-overlay-root]'

function keepDialog(event: KeyboardEvent) {
  if (event.key !== 'Escape' || !(event.target instanceof Element)) return
  const isOurs = event.target.closest('dialog')?.querySelector('[data-editor-shell]') && event.target.closest(OURS)
  // Added on the way down, it comes last on the way up: whoever asks whether the key was taken has asked by then.
  if (isOurs) window.addEventListener('keydown', (last) => last.preventDefault(), { once: true })
}

/**
 * Escape closes a menu, ends typing, or does nothing in an editor. Browsers would also close the dialog in which a host
 * shows it, and the document with it.
 */
export function useOwnEscape() {
  onMounted(() => window.addEventListener('keydown', keepDialog, true))
  onBeforeUnmount(() => window.removeEventListener('keydown', keepDialog, true))
}
