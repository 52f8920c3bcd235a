import { effectScope } from 'vue'
import type { DiagramEditor } from '../editor-context'

/** State that belongs to one open editor: made when it is first asked for, gone with the editor. */
export function perEditor<State>(make: (editor: DiagramEditor) => State): (editor: DiagramEditor) => State {
  const states = new WeakMap<DiagramEditor, { readonly state: State }>()
  return (editor) => {
    let held = states.get(editor)
    if (!held) {
      // It outlives the component that asks first.
      held = { state: effectScope(true).run(() => make(editor))! }
      states.set(editor, held)
    }
    return held.state
  }
}
