import { holdKeys, putKeysAside } from '@/ui/base'

const SURFACE = '[data-document-id]'
/** Takes text, as the sheet, page or slide of an editor does. */
const TEXT_TARGET = 'textarea, [contenteditable="true"], [role="application"]'
/** What has keys of its own, or opens something that has, once it is pressed. */
const CONTROL = 'button:not([role="tab"]), input, select, a[href]'
/** Over a slow line an editor takes its time. */
const LONGEST = 60_000

/**
 * Whoever makes a new document writes at once, though its editor may still be on its way: keys wait until it has the
 * keyboard. So they do when somebody presses its page or a tab of its ribbon meanwhile. A pressed button has keys of its
 * own, and what was typed before still comes into the document. Any press elsewhere means something else.
 */
export function keepEarlyTyping(): void {
  const release = holdKeys(LONGEST)
  const openBefore = new Set(document.querySelectorAll(SURFACE))
  const isNew = (surface: Element | null) => surface !== null && !openBefore.has(surface)
  const listening = new AbortController()
  const stop = (hasOpened: boolean) => {
    listening.abort()
    release(hasOpened)
  }
  let giveBack: (() => void) | undefined
  const onFocus = ({ target }: FocusEvent) => {
    const surface = target instanceof HTMLElement && target.matches(TEXT_TARGET) && target.closest(SURFACE)
    if (!surface) return
    stop(isNew(surface))
    if (isNew(surface)) giveBack?.()
  }
  const onPress = ({ target }: PointerEvent) => {
    const pressed = target instanceof Element ? target : undefined
    const isInMenu = giveBack !== undefined && pressed?.closest('[data-ui-overlay]')
    if (!isInMenu && !isNew(pressed?.closest(SURFACE) ?? null)) return stop(false)
    if (!isInMenu && !pressed!.closest(CONTROL)) return
    giveBack ??= putKeysAside()
    release(false)
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', onFocus, options)
  window.addEventListener('pointerdown', onPress, options)
  setTimeout(() => listening.abort(), LONGEST)
}
