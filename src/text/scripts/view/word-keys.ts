/*
 * Moves the caret or deletes by one word where scripts put no spaces between words. Both commands
 * get their target from endOfUnspacedWord, which has the letters around the caret cut by
 * unspacedWordAt. Without a target they return false, which leaves the key to the next binding.
 */
import { EditorSelection } from '@codemirror/state'
import type { Command, EditorView, KeyBinding } from '@codemirror/view'
import { unspacedWordAt } from '../words'

/** Where the word beside the caret ends; nothing where spaces and marks tell it, which the code editor knows itself. */
function endOfUnspacedWord({ state }: EditorView, isForward: boolean): number | undefined {
  const { head } = state.selection.main
  const line = state.doc.lineAt(head)
  const at = head - line.from
  const before = /[\p{L}\p{N}_]*$/u.exec(line.text.slice(0, at))![0]
  const after = /^[\p{L}\p{N}_]*/u.exec(line.text.slice(at))![0]
  if ((isForward ? after : before) === '') return undefined
  const letters = before + after
  // The offset must lie on a letter: going back, that is the one before the caret, hence the 1
  // less.
  const { start, end } = unspacedWordAt(letters, before.length - (isForward ? 0 : 1))
  // With the caret at 10, two letters before it and a word that ends at 4 among them, the target
  // is 10 - 2 + 4 = 12.
  return end - start === letters.length ? undefined : head - before.length + (isForward ? end : start)
}

const move =
  (isForward: boolean, isExtending: boolean): Command =>
  (view) => {
    const { ranges, main } = view.state.selection
    // Without Shift, a selection that isn't empty gives no target, and several carets never do.
    const end = ranges.length === 1 && (main.empty || isExtending) ? endOfUnspacedWord(view, isForward) : undefined
    if (end === undefined) return false
    const selection = isExtending ? EditorSelection.range(main.anchor, end) : EditorSelection.cursor(end)
    view.dispatch({ selection, scrollIntoView: true, userEvent: 'select' })
    return true
  }

const remove =
  (isForward: boolean): Command =>
  (view) => {
    const { ranges, main } = view.state.selection
    if (view.state.readOnly || ranges.length > 1 || !main.empty) return false
    const end = endOfUnspacedWord(view, isForward)
    if (end === undefined) return false
    // The target lies before the caret or behind it, but a change needs its smaller end first.
    const changes = { from: Math.min(main.head, end), to: Math.max(main.head, end) }
    view.dispatch({ changes, scrollIntoView: true, userEvent: isForward ? 'delete.forward' : 'delete.backward' })
    return true
  }

/** The keys for whole words in a code editor, for scripts without spaces. They stand before its own ones. */
export const unspacedWordKeys: readonly KeyBinding[] = [
  { key: 'Mod-ArrowLeft', mac: 'Alt-ArrowLeft', run: move(false, false), shift: move(false, true) },
  { key: 'Mod-ArrowRight', mac: 'Alt-ArrowRight', run: move(true, false), shift: move(true, true) },
  { key: 'Mod-Backspace', mac: 'Alt-Backspace', run: remove(false) },
  { key: 'Mod-Delete', mac: 'Alt-Delete', run: remove(true) },
]
