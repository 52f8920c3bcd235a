/*
 * Runs the equation composable without a mounted editor. Each test hands it a plain object with a
 * snapshot ref and a few recording callbacks, then looks at the commands that were sent or at the
 * selection that is left. `as never` lets this partial object pass for the controller, so a member
 * that the tested path begins to call has to be added here too.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import { createMathRoot, serializeMathLinear } from '@/text/equations'
import { createBlankDocument, createParagraph, type DocxCommand, type EquationNode } from '@/word/model'
import { useDocxEquations } from './equations'

test.each([
  [true, ['paragraph.split']],
  [false, []],
])('Enter goes on behind an equation; below one with its own line (%s) in a new paragraph', (display, expected) => {
  const math: EquationNode = { id: 'm', type: 'math', display, textFallback: '', ast: createMathRoot([]) }
  const document = { ...createBlankDocument('Report'), blocks: [{ ...createParagraph('p'), children: [math] }] }
  const place = (offset: number) => ({ blockId: 'p', offset })
  // The object selection spans the equation, from 0 to 1. Leaving collapses it to the focus, which
  // is the place behind the equation.
  const snapshot = ref({
    document,
    selection: { kind: 'object', anchor: place(0), focus: place(1), objectIds: ['m'] } as object,
  })
  const changed: DocxCommand[] = []
  const { handleMathEdit } = useDocxEquations({
    snapshot,
    props: {},
    readonlySurface: ref(false),
    setEditorSelection: (range: object) => (snapshot.value = { document, selection: { kind: 'text', ...range } }),
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never)
  // No caret has been placed in the equation, so the step that finishes typed signs is skipped and
  // Enter goes straight to leaving.
  handleMathEdit('m', { type: 'enter' })
  expect(snapshot.value.selection).toMatchObject({ kind: 'text', focus: place(1) })
  expect(changed.map(({ type }) => type)).toEqual(expected)
})

test('selected words become the equation, as if they had been typed in it', () => {
  const document = { ...createBlankDocument('Report'), blocks: [createParagraph('p', 'Then v=s/t.')] }
  const place = (offset: number) => ({ blockId: 'p', offset })
  // Selected backwards, from 10 to 5: the range has to come out as 5 to 10, which cuts `v=s/t`
  // from the text.
  const snapshot = ref({ document, selection: { anchor: place(10), focus: place(5) } })
  let changed: readonly DocxCommand[] = []
  const { insertEmptyEquation } = useDocxEquations({
    snapshot,
    props: {},
    readonlySurface: ref(false),
    // Answers nothing, so no id of a new equation is found and no caret is placed.
    applyChanges: (commands: readonly DocxCommand[]) => void (changed = commands),
    focusDocument: () => {},
  } as never)
  insertEmptyEquation()
  const [removal, insertion] = changed
  expect(removal).toEqual({ type: 'text.delete', range: { anchor: place(5), focus: place(10) } })
  const root = (insertion as { input: { root: ReturnType<typeof createMathRoot> } }).input.root
  expect([(insertion as { at: object }).at, serializeMathLinear(root)]).toEqual([place(5), 'v=s/t'])
  expect(root.children.at(-1)!.kind).toBe('fraction')
})

test('a pasted formula is built up in the open equation', () => {
  const math: EquationNode = { id: 'm', type: 'math', textFallback: '', ast: createMathRoot([]) }
  const document = { ...createBlankDocument('Report'), blocks: [{ ...createParagraph('p'), children: [math] }] }
  const changed: DocxCommand[] = []
  const { handleMathEdit } = useDocxEquations({
    snapshot: ref({ document, selection: null }),
    props: {},
    readonlySurface: ref(false),
    applyChange: (command: DocxCommand) => void changed.push(command),
  } as never)
  handleMathEdit('m', { type: 'insert', text: 'x+s/t' })
  const root = { children: expect.arrayContaining([expect.objectContaining({ kind: 'fraction' })]) }
  expect(changed).toMatchObject([{ type: 'math.edit', mathId: 'm', operations: [{ type: 'replace', root }] }])
})
