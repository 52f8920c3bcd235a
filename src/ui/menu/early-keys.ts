/** A menu that takes longer than this to come doesn't come. */
const PATIENCE_MS = 3000

/**
 * Letters typed between the click that opens a menu and the moment when the menu has the keyboard are meant for it, not
 * for the text behind. They are held and then given to the menu in their order. Answers with what ends the waiting.
 */
export function keepKeysForMenu(): () => void {
  const held: KeyboardEvent[] = []
  let isGiving = false
  const patience = setTimeout(end, PATIENCE_MS)

  function hold(event: KeyboardEvent) {
    const isText = event.key.length === 1 || event.key === 'Enter'
    if (!event.isTrusted || !isText || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    event.preventDefault()
    event.stopImmediatePropagation()
    held.push(event)
  }
  async function give({ target }: FocusEvent) {
    if (isGiving || !(target instanceof Element) || !target.closest('[role="menu"]')) return
    isGiving = true
    for (let next = held.shift(); next; next = held.shift()) {
      const { key, code, shiftKey } = next
      const again = new KeyboardEvent('keydown', { key, code, shiftKey, bubbles: true, cancelable: true })
      document.activeElement?.dispatchEvent(again)
      // The menu moves its focus only after each key.
      await new Promise((resolve) => setTimeout(resolve))
    }
    end()
  }
  function end() {
    clearTimeout(patience)
    window.removeEventListener('keydown', hold, true)
    window.removeEventListener('focusin', give)
  }
  window.addEventListener('keydown', hold, true)
  window.addEventListener('focusin', give)
  return end
}
