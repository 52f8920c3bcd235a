/*
 * Switches the editor into a readonly web view with both side panels closed, and back again. One
 * record holds the view and panels from before; whether it is filled is what reading mode means,
 * so flag and memory cannot disagree. Entering fills it, leaving empties it and puts its contents
 * back.
 */
import { computed, type ComputedRef, shallowRef } from 'vue'
import type { DocxEditorController } from '../editor-context'
import type { DocxView } from './view-modes'

/** The text alone, as wide as the window: nothing can be changed until it ends. */
export interface DocxReadingMode {
  readonly readingMode: ComputedRef<boolean>
  toggleReadingMode(): void
  setLayout(layout: 'reading' | DocxView): void
}

export function useDocxReadingMode(
  editor: Pick<
    DocxEditorController,
    | 'controller'
    | 'props'
    | 'handOverText'
    | 'localView'
    | 'setView'
    | 'navigationOpen'
    | 'inspectorOpen'
    | 'setLeftPanelOpen'
    | 'setRightPanelOpen'
  >,
): DocxReadingMode {
  const before = shallowRef<{ readonly view: DocxView; readonly left: boolean; readonly right: boolean }>()
  const readingMode = computed(() => before.value !== undefined)

  function toggleReadingMode() {
    const kept = before.value
    if (kept) {
      before.value = undefined
      editor.controller.setMode(editor.props.readonly ? 'readonly' : (editor.props.mode ?? 'edit'))
      editor.setView(kept.view)
      editor.setLeftPanelOpen(kept.left)
      editor.setRightPanelOpen(kept.right)
      return
    }
    editor.handOverText()
    // Taken before the calls below change view and panels, or leaving would have nothing to return
    // to.
    before.value = {
      view: editor.localView.value,
      left: editor.navigationOpen.value,
      right: editor.inspectorOpen.value,
    }
    editor.controller.setMode('readonly')
    editor.setView('web')
    editor.setLeftPanelOpen(false)
    editor.setRightPanelOpen(false)
  }

  return {
    readingMode,
    toggleReadingMode,
    setLayout(layout) {
      // Asking twice for 'reading' changes nothing. On leaving, the kept view comes back first and
      // the asked one then replaces it.
      if (readingMode.value !== (layout === 'reading')) toggleReadingMode()
      if (layout !== 'reading') editor.setView(layout)
    },
  }
}
