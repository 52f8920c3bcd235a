import type { WorkbookBinding } from '../../workbook-binding'
import type { CellEditing } from './cell-editing'

export interface CommandedWorkbook extends WorkbookBinding {
  readonly isTyping: () => boolean
  /** Leaves alone what is being typed: for what took a while to arrive, such as large pictures. */
  readonly applyBesideTyping: WorkbookBinding['apply']
}

/**
 * The workbook for commands: what is being typed is entered before they change anything, so that it stays in its cell
 * wherever they move that. Where the cell refuses it, nothing else happens. To undo takes back the typing alone.
 */
export function enteringFirst(workbook: WorkbookBinding, editing: CellEditing): CommandedWorkbook {
  const isEntered = () => !editing.cell.value || editing.commit()
  return {
    ...workbook,
    isTyping: () => editing.cell.value !== undefined,
    applyBesideTyping: workbook.apply,
    apply: (actions) => (isEntered() ? workbook.apply(actions) : undefined),
    applyOrThrow: (actions) => (isEntered() ? workbook.applyOrThrow(actions) : undefined),
    run: async (actions) => (isEntered() ? workbook.run(actions) : undefined),
    attempt: (actions) => (isEntered() ? workbook.attempt(actions) : workbook.message.value),
    attemptInSteps: async (actions) => (isEntered() ? workbook.attemptInSteps(actions) : workbook.message.value),
    undo() {
      if (editing.pendingActions().length) editing.cancel()
      else if (isEntered()) workbook.undo()
    },
    redo: () => void (isEntered() && workbook.redo()),
  }
}
