import { type EditorState, type Extension, type Range, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view'
import { longData } from '../model'

/** Shorter lines hold no long data. */
const SHORTEST_LINE = 200

class Ellipsis extends WidgetType {
  override toDOM(): HTMLElement {
    const element = document.createElement('span')
    element.textContent = '…'
    return element
  }
  override eq(): boolean {
    return true
  }
}
const hidden = Decoration.replace({ widget: new Ellipsis() })

function dataIn({ doc }: EditorState, from: number, to: number): Range<Decoration>[] {
  const found: Range<Decoration>[] = []
  let at = doc.lineAt(from).from
  for (const text of doc.iterLines(doc.lineAt(from).number, doc.lineAt(to).number + 1)) {
    if (text.length >= SHORTEST_LINE) {
      for (const { start, end } of longData(text)) found.push(hidden.range(at + start, at + end))
    }
    at += text.length + 1
  }
  return found
}

const shortened = StateField.define<DecorationSet>({
  create: (state) => Decoration.set(dataIn(state, 0, state.doc.length)),
  update(before, { changes, docChanged, state }) {
    if (!docChanged) return before
    let after = before.map(changes)
    changes.iterChangedRanges((_from, _to, start, end) => {
      const [from, to] = [state.doc.lineAt(start).from, state.doc.lineAt(end).to]
      after = after.update({ filterFrom: from, filterTo: to, filter: () => false, add: dataIn(state, from, to) })
    })
    return after
  },
  provide: (field) => [
    EditorView.decorations.from(field),
    EditorView.atomicRanges.of((view) => view.state.field(field)),
  ],
})

/**
 * Shows the long data of pictures, which would fill hundreds of rows, as one sign that the caret steps over. They stay in
 * the text, also when it is copied.
 */
export const shortData: Extension = shortened
