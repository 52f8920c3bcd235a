import { holdKeys } from '@/ui/base'

const SURFACE = '[data-document-id]'
/** Takes text, as the sheet, page or slide of an editor does. */
const TEXT_TARGET = 'textarea, [contenteditable="true"], [role="application"]'
/** Over a slow line an editor takes its time. */
const LONGEST = 60_000

/**
 * Whoever makes a new document writes at once, though its editor may still be on its way: keys wait until it has the
 * keyboard. A click means something else.
 */
export function keepEarlyTyping(): void {
  const release = holdKeys(LONGEST)
  const openBefore = new Set(document.querySelectorAll(SURFACE))
  const listening = new AbortController()
  const stop = (hasOpened: boolean) => {
    listening.abort()
    release(hasOpened)
  }
  const onFocus = ({ target }: FocusEvent) => {
    const surface = target instanceof HTMLElement && target.matches(TEXT_TARGET) && target.closest(SURFACE)
    if (surface) stop(!openBefore.has(surface))
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', onFocus, options)
  window.addEventListener('pointerdown', () => stop(false), options)
  setTimeout(() => listening.abort(), LONGEST)
}
