import { holdKeys } from '@/ui/base'

/** A menu or popover that takes longer than this to come doesn't come. */
const PATIENCE_MS = 8000

/**
 * What is typed between the press that opens a menu and the moment when the menu has the keyboard is meant for it, not
 * for the text behind. Answers with what ends the waiting for a menu that won't come; so does a press anywhere. Other
 * things that open so are named by `selector`.
 */
export function keepKeysForMenu(selector = '[role="menu"]'): () => void {
  const release = holdKeys()
  const listening = new AbortController()
  function end(hasOpened: boolean) {
    clearTimeout(patience)
    listening.abort()
    release(hasOpened)
  }
  const giveUp = () => end(false)
  const patience = setTimeout(giveUp, PATIENCE_MS)
  const options = { capture: true, signal: listening.signal }
  const isMenu = (target: EventTarget | null) => target instanceof Element && !!target.closest(selector)
  window.addEventListener('focusin', ({ target }) => isMenu(target) && end(true), options)
  window.addEventListener('pointerdown', giveUp, options)
  return giveUp
}
