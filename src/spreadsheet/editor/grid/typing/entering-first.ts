import type { WorkbookState } from '../../../session'
import type { WorkbookBinding } from '../../workbook-binding'
import type { CellEditing } from './cell-editing'

export interface CommandedWorkbook extends WorkbookBinding {
  readonly isTyping: () => boolean
  /** Leaves alone what is being typed: for what took a while to arrive, such as large pictures. */
  readonly applyBesideTyping: WorkbookBinding['apply']
  /** For what somebody does on the way to the cells that a formula shall read, such as opening a group: it goes on. */
  readonly besideFormula: Pick<WorkbookBinding, 'apply' | 'run'>
}

/**
 * The workbook for commands: what is being typed is entered before they change anything, so that it stays in its cell
 * wherever they move that. Where the cell refuses it, nothing else happens. To undo takes back the typing alone.
 * `onTravel` is called after a step was undone or redone, which selects what it changed, with the workbook of before.
 */
export function enteringFirst(
  workbook: WorkbookBinding,
  editing: CellEditing,
  onTravel: (before: WorkbookState) => void,
): CommandedWorkbook {
  const isEntered = () => !editing.cell.value || editing.commit()
  function travel(step: 'undo' | 'redo') {
    if (!isEntered()) return
    const before = workbook.snapshot.value.workbook
    workbook[step]()
    onTravel(before)
  }
  const isFormula = () => editing.cell.value !== undefined && editing.text.value.startsWith('=')
  return {
    ...workbook,
    isTyping: () => editing.cell.value !== undefined,
    applyBesideTyping: workbook.apply,
    besideFormula: {
      apply: (actions, step) => (isFormula() || isEntered() ? workbook.apply(actions, step) : undefined),
      run: async (actions, select) => (isFormula() || isEntered() ? workbook.run(actions, select) : undefined),
    },
    apply: (actions, step) => (isEntered() ? workbook.apply(actions, step) : undefined),
    applyOrThrow: (actions) => (isEntered() ? workbook.applyOrThrow(actions) : undefined),
    run: async (actions, select) => (isEntered() ? workbook.run(actions, select) : undefined),
    attempt: (actions) => (isEntered() ? workbook.attempt(actions) : workbook.message.value),
    attemptInSteps: async (actions) => (isEntered() ? workbook.attemptInSteps(actions) : workbook.message.value),
    undo() {
      if (editing.pendingActions().length) editing.cancel()
      else travel('undo')
    },
    redo: () => travel('redo'),
  }
}
