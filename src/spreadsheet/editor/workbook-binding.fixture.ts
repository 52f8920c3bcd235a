/*
 * Gives tests a binding that isn't read-only, has no actor and no shared state, and ignores what
 * it is told except errors, which go to `onError`.
 */
import { createDefaultWorkbookState } from '../session'
import { useWorkbookBinding } from './workbook-binding'

const nothing = () => undefined

/** A workbook as its editor holds it, without a page around it. */
export const bindWorkbook = (onError: (error: Error) => void = nothing) =>
  useWorkbookBinding({
    isReadOnly: () => false,
    actor: nothing,
    openOptions: () => ({}),
    collaborationState: nothing,
    describeConflict: () => 'conflict',
    // The message is the error's own text, so tests can compare it.
    describeFailure: (reason) => (reason as Error).message,
    onLoaded: nothing,
    onChange: nothing,
    onSelection: nothing,
    onError,
    onProgress: nothing,
    createWorkbook: () => createDefaultWorkbookState('new'),
  })
