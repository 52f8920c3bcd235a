/*
 * Turns keys, templates and dialog drafts into document commands for equations. An edit on the
 * page takes the tree and the caret, gets a new pair from the math functions, and is sent as one
 * replacement of the whole tree; the caret is stored only when that change was accepted. The caret
 * lives outside the document, so two watchers drop it or carry it over when the selected equation
 * or its tree changes. Edits inside an equation first ask `treeOf`, which answers nothing where
 * the parts may not be changed.
 */
import { computed, type ComputedRef, ref, type Ref, shallowRef, type ShallowRef, watch } from 'vue'
import {
  applyMathOperatorKey,
  createMathRoot,
  deleteMathBackward,
  deleteMathForward,
  finishTypedMath,
  type EquationTemplate,
  insertEquationTemplate,
  insertMathText,
  isMathOperatorKey,
  keptMathCaret,
  lastMathCaret,
  leaveTypedMath,
  type MathAst,
  type MathCaret,
  type MathEdit,
  type MathEquationDraft,
  mathSlotContent,
  type MathSyntax,
  moveMathCaret,
  moveMathCaretByLine,
  nextMathPlaceholder,
  wrapInEquationTemplate,
} from '@/text/equations'
import type { EquationCaret, MathOperation, MathSlot } from '@/word/canvas'
import {
  type DocxCommand,
  type EquationInput,
  type EquationNode,
  findInlineNode,
  findParagraph,
  inlineLength,
  isStruckOut,
  paragraphText,
  type TextRange,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { selectedMatrix } from './matrix'

export interface EquationDialog {
  /** Changed by the dialog; a new one is inserted without it. */
  readonly node?: EquationNode
}

/** Equations: typed on the page, or as a line of text in a dialog. */
export interface DocxEquations {
  /** Where keys go while somebody types in an equation. */
  readonly equationCaret: Readonly<ShallowRef<EquationCaret | undefined>>
  readonly selectedMath: ComputedRef<EquationNode | undefined>
  readonly equationDialog: ShallowRef<EquationDialog | undefined>
  readonly equationViewMode: Ref<'professional' | 'linear'>
  readonly selectedMatrixContext: ComputedRef<ReturnType<typeof selectedMatrix>>
  openEquationDialog(): void
  /** Writes what the dialog holds. */
  submitEquation(draft: Required<MathEquationDraft>, isTextChanged: boolean): void
  insertEquation(text: string, syntax: MathSyntax): void
  /** One with the caret in it: of the selected words, as if they had been typed there, or an empty one. */
  insertEmptyEquation(): void
  applyEquationTemplate(template: EquationTemplate): void
  setEquationDisplay(display: boolean): void
  editSelectedMatrix(type: MatrixEdit): void
  handleMathEdit(mathId: string, operation: MathOperation): void
  selectMathSlot(slot: MathSlot): void
}

export type MatrixEdit = 'matrix.insertRow' | 'matrix.insertColumn' | 'matrix.deleteRow' | 'matrix.deleteColumn'

/**
 * Line ends are unified first. The pair `\r\n` is matched as a whole, so it becomes one line break
 * and not two.
 */
const linear = (text: string, syntax: MathSyntax): EquationInput => ({
  kind: 'linear',
  syntax,
  text: text.replace(/\r\n?/g, '\n'),
  multiline: true,
})

export function useDocxEquations(
  editor: Pick<
    DocxEditorController,
    | 'props'
    | 'snapshot'
    | 'readonlySurface'
    | 'applyChange'
    | 'applyChanges'
    | 'selectObject'
    | 'setEditorSelection'
    | 'focusDocument'
  >,
): DocxEquations {
  const equationCaret = shallowRef<EquationCaret>()
  const equationDialog = shallowRef<EquationDialog>()
  // Exactly one selected object counts. With two, `others` isn't empty and no equation is
  // selected, even if both are equations.
  const selectedMath = computed(() => {
    const { selection, document } = editor.snapshot.value
    const [id, ...others] = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
    const node = id !== undefined && others.length === 0 ? findInlineNode(document, id)?.node : undefined
    return node?.type === 'math' ? node : undefined
  })
  watch(
    () => selectedMath.value?.id,
    (id) => {
      // This watcher isn't synchronous, so it runs after `placeCaret` has both selected the
      // equation and stored its caret. The ids then agree and the new caret stays; only a caret of
      // another equation is dropped.
      if (equationCaret.value && equationCaret.value.mathId !== id) equationCaret.value = undefined
    },
  )
  // Synchronous, so that the caret already fits the new tree when the code behind a change goes
  // on. After the editor's own edit, `write` then puts the caret of that edit in its place.
  watch(
    selectedMath,
    (node, before) => {
      const { value: place } = equationCaret
      // Trees are compared by identity: the same tree needs no new caret. A change from one
      // equation to another is no edit either, which the ids on the next line rule out.
      if (!node?.ast || !before?.ast || node.ast === before.ast) return
      if (place?.mathId !== node.id || before.id !== node.id) return
      equationCaret.value = { mathId: node.id, caret: keptMathCaret(before.ast, node.ast, place.caret) }
    },
    { flush: 'sync' },
  )
  /** Deleted equations wait as they are until somebody decides. */
  function isDeleted(node: EquationNode | undefined): boolean {
    const found = node && findInlineNode(editor.snapshot.value.document, node.id)
    return found !== undefined && isStruckOut(found.paragraph.children, found.node.id)
  }
  /** Equations of other programs that can't be edited part by part have no tree to work on. */
  const treeOf = (node: EquationNode | undefined): MathAst | undefined =>
    node?.compatibility?.level === 'opaque' ||
    editor.readonlySurface.value ||
    editor.props.equations === false ||
    isDeleted(node)
      ? undefined
      : node?.ast

  // Selects the equation if it isn't yet, and then stores the caret. If the equation is no longer
  // in the document, nothing happens.
  function placeCaret(mathId: string, caret: MathCaret) {
    const place = findInlineNode(editor.snapshot.value.document, mathId)
    if (!place) return
    if (selectedMath.value?.id !== mathId) editor.selectObject(mathId, place.paragraph.id)
    equationCaret.value = { mathId, caret }
  }
  // Replaces the whole tree in one command. If the change is refused, the caret stays where it
  // was, as the new one belongs to a tree that never came into the document.
  function write(mathId: string, { root, caret }: MathEdit) {
    const command: DocxCommand = { type: 'math.edit', mathId, operations: [{ type: 'replace', root }] }
    if (editor.applyChange(command)) placeCaret(mathId, caret)
  }
  // Ends typing and collapses the selection to its focus. A selection that has moved on to
  // something else in the meantime is left alone.
  function leave(mathId: string) {
    equationCaret.value = undefined
    const { selection } = editor.snapshot.value
    if (selection?.objectIds?.[0] !== mathId) return
    editor.setEditorSelection({ anchor: selection.focus, focus: selection.focus })
  }
  /**
   * Text behind an equation that has its own line begins a paragraph: in the same one, other programs would put both on
   * one line.
   */
  function goOnBehind(mathId: string) {
    leave(mathId)
    const { document, selection } = editor.snapshot.value
    const place = findInlineNode(document, mathId)
    if (place?.node.type !== 'math' || !place.node.display || !selection) return
    // A paragraph with nothing but the equation has length 1, so a focus at 1 is its end and the
    // paragraph is split there. With text behind the equation the focus isn't last, and the caret
    // merely goes on in front of that text.
    const isLast = selection.focus.offset === inlineLength(place.paragraph.children)
    if (isLast) editor.applyChange({ type: 'paragraph.split', at: selection.focus })
  }
  /** Answers the new equation's id. `instead`: the words that it takes the place of. */
  function insert(input: EquationInput, display = false, instead?: TextRange): string | undefined {
    const { selection } = editor.snapshot.value
    if (!selection || editor.readonlySurface.value) return undefined
    // Deletion and insertion go out together. The equation goes to the start of the deleted range,
    // a place that the deletion doesn't shift: with 5 to 10 taken out, offset 5 is still right.
    const written = editor.applyChanges([
      ...(instead ? [{ type: 'text.delete' as const, range: instead }] : []),
      { type: 'math.insert', at: instead?.anchor ?? selection.anchor, input, display },
    ])
    // Read again after the change, because the new equation isn't in the earlier snapshot.
    const { document } = editor.snapshot.value
    return written?.affectedNodeIds.find((id) => findInlineNode(document, id)?.node.type === 'math')
  }

  /** Selected text within a line that an equation can hold. */
  function selectedWords(): { readonly text: string; readonly range: TextRange } | undefined {
    const { document, selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text') return undefined
    // Puts a selection that was made backwards in order. Offsets of different paragraphs can't be
    // compared, but the next line turns such selections down anyway.
    const [anchor, focus] = [selection.anchor, selection.focus].toSorted((a, b) => a.offset - b.offset)
    const paragraph = anchor!.blockId === focus!.blockId && findParagraph(document, anchor!.blockId)
    const text = paragraph ? paragraphText(paragraph).slice(anchor!.offset, focus!.offset) : ''
    // Blank text, or text with a line break, a tab or an object replacement character, counts as
    // no words. `insertEmptyEquation` then deletes nothing and puts an empty equation at the
    // anchor.
    const isPlain = text.trim() !== '' && !/[\n\t\uFFFC]/.test(text)
    return isPlain ? { text, range: { anchor: anchor!, focus: focus! } } : undefined
  }

  return {
    equationCaret,
    equationDialog,
    selectedMath,
    equationViewMode: ref('professional'),
    selectedMatrixContext: computed(() => {
      const tree = treeOf(selectedMath.value)
      return tree && selectedMatrix(tree, equationCaret.value?.caret)
    }),
    openEquationDialog() {
      if (isDeleted(selectedMath.value)) return
      // An empty object opens the dialog for a new equation; `submitEquation` tells the two cases
      // apart by the missing `node`.
      equationDialog.value = selectedMath.value ? { node: selectedMath.value } : {}
    },
    submitEquation({ text, syntax, display }, isTextChanged) {
      const { node } = equationDialog.value ?? {}
      equationDialog.value = undefined
      if (!node) return void insert(linear(text, syntax), display)
      // Holds only what really changed. A node without `display` counts as false, so a draft with
      // false adds no command for it, and with unchanged text too nothing is sent.
      const commands: DocxCommand[] = [
        ...(isTextChanged ? [{ type: 'math.replace' as const, mathId: node.id, input: linear(text, syntax) }] : []),
        ...(display === (node.display === true)
          ? []
          : [{ type: 'math.setDisplay' as const, mathId: node.id, display }]),
      ]
      // Dropped before the commands go out, so that the synchronous watcher finds no caret to
      // carry into the replaced tree.
      equationCaret.value = undefined
      if (commands.length) editor.applyChanges(commands)
    },
    insertEquation(text, syntax) {
      insert(linear(text, syntax))
    },
    insertEmptyEquation() {
      const words = selectedWords()
      const { root, caret } = typedEquation(words?.text ?? '')
      const id = insert({ kind: 'ast', root }, false, words?.range)
      if (id !== undefined) placeCaret(id, caret)
      editor.focusDocument()
    },
    applyEquationTemplate(template) {
      const node = selectedMath.value
      const tree = treeOf(node)
      const caret = equationCaret.value?.caret
      // With a caret the template goes in at that place; without one it is put around the whole
      // equation. A selected equation that has no tree to work on stays as it is, and only with
      // nothing selected is a new one made.
      if (node && tree) {
        write(node.id, caret ? insertEquationTemplate(tree, caret, template) : wrapInEquationTemplate(tree, template))
      } else if (!node) {
        const made = wrapInEquationTemplate(createMathRoot([]), template)
        const id = insert({ kind: 'ast', root: made.root })
        if (id !== undefined) placeCaret(id, made.caret)
      }
      editor.focusDocument()
    },
    setEquationDisplay(display) {
      const node = selectedMath.value
      if (node) editor.applyChange({ type: 'math.setDisplay', mathId: node.id, display })
    },
    editSelectedMatrix(type) {
      const node = selectedMath.value
      const tree = treeOf(node)
      const matrix = tree && selectedMatrix(tree, equationCaret.value?.caret)
      if (!node || !matrix) return
      const at = type.endsWith('Row') ? matrix.rowIndex : matrix.columnIndex
      // Insertion goes behind the caret's row or column, deletion takes that one itself: with the
      // caret in row 1, a row is inserted at 2 or deleted at 1.
      const index = type.startsWith('matrix.insert') ? at + 1 : at
      const operation = { type, matrixId: matrix.matrixId, index }
      if (!editor.applyChange({ type: 'math.edit', mathId: node.id, operations: [operation] })) return
      // The caret's path may lead through the cell that was just deleted, so it goes back to the
      // start of the equation.
      if (type.startsWith('matrix.delete')) placeCaret(node.id, { slot: [], at: 0 })
      editor.focusDocument()
    },
    handleMathEdit(mathId, operation) {
      const found = findInlineNode(editor.snapshot.value.document, mathId)?.node
      const tree = found?.type === 'math' ? treeOf(found) : undefined
      if (!tree) return
      const known = equationCaret.value?.mathId === mathId ? equationCaret.value.caret : undefined
      // Without a known caret, as when the equation was only selected, editing goes on at its end.
      const caret = known ?? lastMathCaret(tree)
      // What was typed last is finished before the caret goes. This has to come before `leave`, as
      // `write` stores a caret again that `leave` then clears.
      if (known && (operation.type === 'leave' || operation.type === 'enter')) {
        const root = leaveTypedMath(tree, caret)
        if (root !== tree) write(mathId, { root, caret: lastMathCaret(root) })
      }
      if (operation.type === 'leave') leave(mathId)
      else if (operation.type === 'enter') goOnBehind(mathId)
      else if (operation.type === 'move') {
        const next = moveMathCaret(tree, caret, operation.delta)
        // The same caret back means that there was nowhere to go. Forwards that leads out of the
        // equation; backwards the caret stays at the start.
        if (next === caret && operation.delta > 0) leave(mathId)
        else placeCaret(mathId, next)
      } else if (operation.type === 'moveLine') {
        const next = moveMathCaretByLine(tree, caret, operation.delta)
        if (next) placeCaret(mathId, next)
        else leave(mathId)
      } else if (operation.type === 'moveSlot') placeCaret(mathId, nextMathPlaceholder(tree, caret, operation.delta))
      else if (operation.type === 'moveEnd') {
        placeCaret(mathId, operation.delta > 0 ? lastMathCaret(tree) : { slot: [], at: 0 })
      } else {
        const edit = editOf(tree, caret, operation)
        // An unchanged tree means that at most the caret moved, so no command is sent.
        if (edit.root === tree) placeCaret(mathId, edit.caret)
        else write(mathId, edit)
      }
    },
    selectMathSlot({ mathId, runId, offset }) {
      const found = findInlineNode(editor.snapshot.value.document, mathId)?.node
      const tree = found?.type === 'math' ? treeOf(found) : undefined
      const place = tree && caretInRun(tree, runId, offset)
      if (place) placeCaret(mathId, place)
    },
  }
}

/** Signs come in one by one, as if they had been typed. */
function typedInto(edit: MathEdit, text: string): MathEdit {
  let next = edit
  // Iterates by code point, so a sign made of two UTF-16 units arrives whole. Each round works on
  // the tree and caret of the one before: `x+s/t` takes five.
  for (const sign of text) next = editOf(next.root, next.caret, { type: 'insert', text: sign })
  return finishTypedMath(next.root, next.caret)
}

function typedEquation(text: string): MathEdit {
  const empty: MathEdit = { root: createMathRoot([]), caret: { slot: [], at: 0 } }
  return text ? typedInto(empty, text.trim()) : empty
}

function editOf(tree: MathAst, caret: MathCaret, operation: MathOperation): MathEdit {
  if (operation.type === 'backspace') return deleteMathBackward(tree, caret)
  // Whatever is neither backspace nor insertion deletes forwards, so moves, `leave` and `enter`
  // have to be dealt with before this is called.
  if (operation.type !== 'insert') return deleteMathForward(tree, caret)
  const { text } = operation
  // Counted in code points, as `typedInto` splits them. With `text.length`, a single sign of two
  // units would be sent back and forth between the two functions without end.
  if ([...text].length > 1) return typedInto({ root: tree, caret }, text)
  if (isMathOperatorKey(text)) return applyMathOperatorKey(tree, caret, text)
  if (text === ' ') return finishTypedMath(tree, caret)
  return insertMathText(tree, caret, text)
}

/**
 * Searches depth first for the run and turns an offset in it into a caret: the child indexes that
 * lead to its slot, and a position counted across the whole slot.
 */
function caretInRun(tree: MathAst, runId: string, offset: number): MathCaret | undefined {
  const visit = (children: MathAst['children'], slot: readonly number[]): MathCaret | undefined => {
    let units = 0
    for (const [index, node] of children.entries()) {
      if (node.id === runId) return { slot, at: units + offset }
      const inside = visit(node.children, [...slot, index])
      if (inside) return inside
      // A run counts its code points, any other node counts one. Behind a run `ab` and a fraction,
      // offset 1 in the next run becomes 2 + 1 + 1 = 4.
      units += node.kind === 'run' ? [...(node.text ?? '')].length : 1
    }
    return undefined
  }
  const found = visit(tree.children, [])
  if (!found) return undefined
  // The box of an empty place counts as a character on the screen.
  const length = lastMathCaret({ ...tree, children: mathSlotContent(tree, found) }).at
  // Clamped to the length of the slot: offset 1 in a place of length 0 becomes 0.
  return { ...found, at: Math.min(found.at, length) }
}
