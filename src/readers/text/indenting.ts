import { indentLess, indentMore } from '@codemirror/commands'
import { indentUnit } from '@codemirror/language'
import { Compartment, EditorSelection, type EditorState, type Extension, Prec } from '@codemirror/state'
import { type EditorView, type KeyBinding, keymap } from '@codemirror/view'
import { languageForFileName } from './languages'

const steps = new Compartment()

/** So many lines around the cursor tell the steps of a text. */
const LINES_AROUND = 500
const stepOfLine = /^(?: {2,8}|\t)(?=\S)/

/** By what the text itself is indented, or else texts of its kind. */
function stepOf({ doc, selection }: EditorState, usual: string): string {
  const { number } = doc.lineAt(selection.main.head)
  const [first, last] = [Math.max(1, number - LINES_AROUND), Math.min(doc.lines, number + LINES_AROUND)]
  const found: string[] = []
  for (const line of doc.iterLines(first, last + 1)) found.push(...(stepOfLine.exec(line) ?? []))
  if (found.length === 0) return usual
  const tabs = found.filter((step) => step === '\t')
  if (tabs.length * 2 > found.length) return '\t'
  return found.filter((step) => step !== '\t').reduce((least, step) => (step.length < least.length ? step : least))
}

function usualStep(fileName: string, isPlain: boolean): string {
  if (isPlain || /(?:^|[/\\.])(?:makefile|mk|go)$/i.test(fileName)) return '\t'
  return /\.pyw?$/i.test(fileName) ? '    ' : '  '
}

/** At a line's beginning Tab moves it in; behind words it sets what follows apart. */
function insertTab(view: EditorView, isPlain: boolean): boolean {
  const { state } = view
  const isBehindWords = ({ empty, head }: { empty: boolean; head: number }) =>
    empty && /\S/.test(state.sliceDoc(state.doc.lineAt(head).from, head))
  if (state.readOnly || !state.selection.ranges.every(isBehindWords)) return indentMore(view)
  const step = isPlain ? '\t' : state.facet(indentUnit)
  const change = state.changeByRange(({ from }) => {
    const column = from - state.doc.lineAt(from).from
    const insert = step === '\t' ? step : ' '.repeat(step.length - (column % step.length))
    return { changes: { from, insert }, range: EditorSelection.cursor(from + insert.length) }
  })
  view.dispatch(state.update(change, { scrollIntoView: true, userEvent: 'input' }))
  return true
}

/** Tab, and the steps by which Enter and Backspace go, as the text has them. */
export function indenting(fileName: string): Extension {
  const isPlain = languageForFileName(fileName) === 'plaintext'
  const usual = usualStep(fileName, isPlain)
  const takeSteps = (view: EditorView): false => {
    const step = stepOf(view.state, usual)
    if (step !== view.state.facet(indentUnit)) view.dispatch({ effects: steps.reconfigure(indentUnit.of(step)) })
    return false
  }
  const first = (key: string): KeyBinding => ({ key, run: takeSteps, shift: takeSteps })
  return [
    steps.of(indentUnit.of(usual)),
    // Before the keys that all texts have.
    Prec.high(
      keymap.of([
        ...['Tab', 'Enter', 'Backspace'].map(first),
        { key: 'Tab', run: (view) => insertTab(view, isPlain), shift: indentLess },
      ]),
    ),
  ]
}
