import { EditorSelection, type SelectionRange } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { unspacedWordAt } from '../words'

/** The word that a point of the window lies on, or the place there. */
function wordAtPoint(view: EditorView, { clientX: x, clientY: y }: MouseEvent): SelectionRange {
  const { pos, assoc } = view.posAndSideAtCoords({ x, y }, false)
  const letters = view.state.wordAt(pos)
  const letter = assoc < 0 ? pos - 1 : pos
  if (!letters || letter < letters.from || letter >= letters.to) return EditorSelection.cursor(pos)
  const { start, end } = unspacedWordAt(view.state.sliceDoc(letters.from, letters.to), letter - letters.from)
  return EditorSelection.range(letters.from + start, letters.from + end)
}

/** A double click in a code editor means one word also where no spaces part them, and dragging on takes further ones. */
export const unspacedWordClicks = EditorView.mouseSelectionStyle.of((view, event) => {
  const { button, detail, shiftKey, ctrlKey, metaKey, altKey } = event
  if (button !== 0 || detail !== 2 || shiftKey || ctrlKey || metaKey || altKey) return null
  let pressed = wordAtPoint(view, event)
  if (pressed.empty || view.state.wordAt(pressed.from)?.eq(pressed)) return null
  return {
    get(current) {
      const { from, to } = wordAtPoint(view, current)
      const isBackward = from < pressed.from
      const ends = [Math.min(from, pressed.from), Math.max(to, pressed.to)] as const
      return EditorSelection.single(ends[isBackward ? 1 : 0], ends[isBackward ? 0 : 1])
    },
    update({ changes }) {
      pressed = pressed.map(changes)
    },
  }
})
