import type { DocumentTab } from './document-tab'

/** The element that an open document is shown in. */
export function surfaceOf(tab: DocumentTab): HTMLElement | null {
  return document.querySelector(`.harmony-documents__surface[data-document-id="${CSS.escape(tab.id)}"]`)
}
