import { getWriteCapability } from '@/word/model'
import type { CommittedIntent, CommittedLogEntry, HistoryEntry, WordTransaction } from '../model'
import type { EditingState } from '../state'
import { historyEntryKey, mergeEntries, shouldCoalesceTyping } from './typing-coalescing'

/*
 * The log of transactions since the last save, and from it whether there is anything to save. Steps that are older than
 * the save stay on the stacks, but not in the log.
 */

const logEntry = ({ revision, id, intents, affectedNodeIds }: WordTransaction): CommittedLogEntry => ({
  revision,
  transactionId: id,
  intents,
  affectedNodeIds,
})

const isEntryOf = ({ transaction }: HistoryEntry, logged: CommittedLogEntry | undefined) =>
  logged?.transactionId === transaction.id && logged.revision === transaction.revision

/** Files a committed transaction: as a step that can be undone, or only in the log. */
export function appendTransaction(
  state: EditingState,
  entry: HistoryEntry,
  isUndoable: boolean,
  continuesStep = false,
): void {
  const { undoStack, log } = state
  const { transaction } = entry
  if (!isUndoable) {
    state.log = [...log, logEntry(transaction)]
    return
  }
  const previous = undoStack.at(-1)
  const isContinued =
    previous !== undefined &&
    ((continuesStep && !state.savedEntryKeys.has(historyEntryKey(previous))) ||
      shouldCoalesceTyping(previous, entry, state.savedEntryKeys))
  if (isContinued && isEntryOf(previous, log.at(-1))) {
    const merged = mergeEntries(previous, entry)
    undoStack[undoStack.length - 1] = merged
    state.log = log.with(-1, logEntry(merged.transaction))
  } else {
    undoStack.push(isContinued ? { ...entry, continuedId: previous.transaction.id } : entry)
    state.log = [...log, logEntry(transaction)]
  }
}

/** Takes an undone step out of the log. One that is older than the last save isn't there. */
export function removeFromLog(state: EditingState, entry: HistoryEntry): void {
  const index = state.log.findLastIndex((logged) => isEntryOf(entry, logged))
  if (index >= 0) state.log = state.log.toSpliced(index, 1)
}

export function returnToLog(state: EditingState, entry: HistoryEntry): void {
  if (state.savedEntryKeys.has(historyEntryKey(entry))) return
  const index = state.log.findLastIndex(({ revision }) => revision <= entry.transaction.revision)
  state.log = state.log.toSpliced(index + 1, 0, logEntry(entry.transaction))
}

const topEntryKey = ({ undoStack }: EditingState) => {
  const top = undoStack.at(-1)
  return top ? historyEntryKey(top) : ''
}

/** Whether the document differs from what was last saved or loaded. */
export const isDirty = (state: EditingState): boolean =>
  state.hasOtherChanges || state.log.length > 0 || topEntryKey(state) !== state.savedEntryKey

export function markSaved(state: EditingState): void {
  state.savedEntryKey = topEntryKey(state)
  state.savedEntryKeys = new Set([...state.undoStack, ...state.redoStack].map(historyEntryKey))
  state.log = []
  state.hasOtherChanges = false
}

const documentIntents = new WeakMap<readonly CommittedLogEntry[], readonly CommittedIntent[]>()

/** Intents of the log that changed the document itself, not only the session. */
export function semanticLogOf(log: readonly CommittedLogEntry[]): readonly CommittedIntent[] {
  let intents = documentIntents.get(log)
  if (!intents) {
    intents = log.flatMap((entry) =>
      entry.intents.filter(({ capabilityIds }) =>
        capabilityIds.every((id) => getWriteCapability(id)?.scope === 'document'),
      ),
    )
    documentIntents.set(log, intents)
  }
  return intents
}
