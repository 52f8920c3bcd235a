import { holdKeys, isPartComing } from '@/ui/base'

/** A menu or popover whose code is there and that takes longer than this to come doesn't come. */
const PATIENCE_MS = 8000
/** That time is counted in so many steps: a page that is busy for long uses up one of them, and may open the menu next. */
const STEPS = 16
/** The longest that a browser's clock can count. */
const UNTIL_GIVEN_UP = 2 ** 31 - 1

/**
 * What is typed between the press that opens a menu and the moment when the menu has the keyboard is meant for it, not
 * for the text behind, however long its code takes to load. Answers with what ends the waiting for a menu that won't
 * come. So does a press anywhere but on its `trigger`: a menu that isn't there yet is then asked to `close`, so that it
 * doesn't come between what is typed elsewhere. Other things that open so are named by `selector`.
 */
export function keepKeysForMenu(close: () => void, trigger?: Element, selector = '[role="menu"]'): () => void {
  const release = holdKeys(UNTIL_GIVEN_UP)
  const listening = new AbortController()
  function end(hasOpened: boolean) {
    clearTimeout(timer)
    listening.abort()
    release(hasOpened)
  }
  const giveUp = () => end(false)
  let steps = 0
  const wait = () =>
    setTimeout(() => {
      if (!isPartComing()) steps++
      if (steps < STEPS) timer = wait()
      else giveUp()
    }, PATIENCE_MS / STEPS)
  let timer = wait()
  const options = { capture: true, signal: listening.signal }
  const isMenu = (target: EventTarget | null) => target instanceof Element && !!target.closest(selector)
  window.addEventListener('focusin', ({ target }) => isMenu(target) && end(true), options)
  function leave({ target }: Event) {
    if (target instanceof Node && trigger?.contains(target)) return
    giveUp()
    if (isPartComing() && !isMenu(target)) close()
  }
  window.addEventListener('pointerdown', leave, options)
  return giveUp
}
