/**
 * Browsers tell the page's body of copying and pasting while the caret last stood in a field that was left since. An editor
 * with the keyboard gets those events, too. Gives the undo.
 */
export function takeStrayClipboard(root: HTMLElement): () => void {
  const ended = new AbortController()
  function pass(event: ClipboardEvent) {
    const { activeElement, body } = document
    if (event.target !== body || event.defaultPrevented || !activeElement || !root.contains(activeElement)) return
    const { type, clipboardData } = event
    const passed = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true, composed: true })
    if (!activeElement.dispatchEvent(passed)) event.preventDefault()
  }
  for (const type of ['copy', 'cut', 'paste'] as const) document.addEventListener(type, pass, { signal: ended.signal })
  return () => ended.abort()
}
