/**
 * Calls back when the page's selection may have changed. A busy browser tells of that only after the keys and presses that
 * follow, which are meant for what is selected by then: before these it is looked at, too.
 */
export function followSelection(look: () => void, signal: AbortSignal): void {
  document.addEventListener('selectionchange', look, { signal })
  for (const next of ['keydown', 'pointerdown']) window.addEventListener(next, look, { capture: true, signal })
}
