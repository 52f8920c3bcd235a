import { holdKey, holdKeys, putKeysAside } from '@/ui/base'

const SURFACE = '[data-document-id]'
/** Takes text, as the sheet, page or slide of an editor does. */
const TEXT_TARGET = 'textarea, [contenteditable="true"], [role="application"]'
const FAILED = '.qrn-kit-ui-document-open-error'
/** What has keys of its own. */
const TAKING = `${TEXT_TARGET}, input, select, [data-ui-overlay] *`
/** Has keys of its own, or opens something that has, once it is pressed. */
const CONTROL = 'button:not([role="tab"]), input, select, a[href]'
/** Over a slow line an editor takes its time. */
const LONGEST = 60_000

/**
 * Whoever makes a new document writes at once, though its editor may still be on its way: keys wait until it has the
 * keyboard, whatever is pressed meanwhile. Only what was pressed and has keys of its own gets those that follow.
 *
 * `isOpening` says whether the document is on its way as long as it isn't in the page.
 */
export function keepEarlyTyping(isOpening: () => boolean): void {
  const openBefore = new Set(document.querySelectorAll(SURFACE))
  const listening = new AbortController()
  let release: ReturnType<typeof holdKeys> | undefined = holdKeys(LONGEST)
  let giveBack: (() => void) | undefined
  function pause() {
    if (!release) return
    giveBack = putKeysAside()
    release(false)
    release = undefined
  }
  const onFocus = ({ target }: FocusEvent) => {
    const surface = target instanceof Element && target.matches(TEXT_TARGET) && target.closest(SURFACE)
    if (!surface) return
    if (openBefore.has(surface)) return pause()
    listening.abort()
    release?.()
    giveBack?.()
  }
  const onPress = ({ target }: PointerEvent) => {
    const pressed = target instanceof Element ? target : undefined
    const surface = pressed?.closest(SURFACE)
    // There is nothing to press in a page that isn't there yet.
    if (!surface || openBefore.has(surface) || pressed!.closest(CONTROL)) pause()
  }
  // Nobody else lets keys wait if they come as far as the document.
  const onKey = (event: KeyboardEvent) => {
    const opened = [...document.querySelectorAll(SURFACE)].find((surface) => !openBefore.has(surface))
    const isComing = opened ? opened.checkVisibility() && !opened.querySelector(FAILED) : isOpening()
    if (!isComing || document.activeElement?.matches(TAKING)) return
    release = holdKeys(LONGEST)
    giveBack?.()
    giveBack = undefined
    holdKey(event)
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', onFocus, options)
  window.addEventListener('pointerdown', onPress, options)
  document.addEventListener('keydown', onKey, options)
  setTimeout(() => listening.abort(), LONGEST)
}
