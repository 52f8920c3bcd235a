const typed = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** "Select all" in a document that is only shown takes its text, and nothing of the program around it. */
export function selectDocument(event: KeyboardEvent): void {
  const target = event.target as Element
  if (target.closest(typed)) return
  const stages = document.querySelectorAll('[data-editor-shell] [data-workspace-region="stage"]')
  const stage = Array.from(stages).find((one) => one.checkVisibility())
  if (!stage) return
  // Several texts may stand side by side.
  const pane = stage.contains(target) ? target.closest('[tabindex]') : null
  event.preventDefault()
  document.getSelection()?.selectAllChildren(pane && stage.contains(pane) ? pane : stage)
}
