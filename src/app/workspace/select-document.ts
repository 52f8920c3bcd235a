const typed = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

const shown = (selector: string) => Array.from(document.querySelectorAll(selector)).find((one) => one.checkVisibility())

/** "Select all" in a document that is only shown takes its text, and nothing of the program around it. */
export function selectDocument(event: KeyboardEvent): void {
  const target = event.target as Element
  if (target.closest(typed)) return
  const surface = shown('[data-document-id]')
  // Without a document, or while it opens, there is nothing to select.
  if (!surface?.childElementCount || surface.querySelector('.qrn-kit-ui-loading-overlay')) return event.preventDefault()
  const stage = shown('[data-editor-shell] [data-workspace-region="stage"]')
  if (!stage) return
  // Several texts may stand side by side.
  const pane = stage.contains(target) ? target.closest('[tabindex]') : null
  event.preventDefault()
  document.getSelection()?.selectAllChildren(pane && stage.contains(pane) ? pane : stage)
}
