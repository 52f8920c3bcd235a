import { getWriteCapability } from '@/word/model'
import type {
  CommittedIntent,
  CommittedLogEntry,
  HistoryEntry,
  TransactionIntent,
  TransactionOptions,
  WordTransaction,
} from '../model'
import type { EditingState } from '../state'
import { areApart, canGoFirst } from './others-work'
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

/** The place of the first of the steps that one undo takes back together with the one at a place. */
export function startOfStep(stack: readonly HistoryEntry[], place: number): number {
  let start = place
  while (start > 0 && stack[start]!.continuedId === stack[start - 1]!.transaction.id) start--
  return start
}

/**
 * The steps that can be taken again after an application's change: those that it left alone. What applications took back
 * themselves doesn't come again, as they may have written it anew.
 */
export function redoStepsBeside(redoStack: readonly HistoryEntry[], entry: HistoryEntry): HistoryEntry[] {
  const kept: HistoryEntry[] = []
  const gone = [entry]
  for (const step of redoStack.toReversed()) {
    const isOfGone = gone.some(({ transaction }) => transaction.id === step.continuedId)
    if (step.isWithdrawn || isOfGone) gone.push(step)
    else if (gone.every((one) => areApart(one, step))) kept.unshift(step)
    else if (step.transaction.source === 'ai') gone.push(step)
    else break
  }
  return kept
}

/** Files a committed transaction: as a step that can be undone, or only in the log. */
export function appendTransaction(
  state: EditingState,
  entry: HistoryEntry,
  isUndoable: boolean,
  { continuesStep = false, isBesideTyping = false }: TransactionOptions = {},
): void {
  const { undoStack, log } = state
  const { transaction } = entry
  if (!isUndoable) {
    state.log = [...log, logEntry(transaction)]
    return
  }
  const last = log.at(-1)
  // An application's step may lie below what a person was typing.
  const place = continuesStep ? undoStack.findLastIndex((one) => isEntryOf(one, last)) : -1
  const previous = undoStack.at(place)
  const isContinued =
    previous !== undefined &&
    ((continuesStep && !state.savedEntryKeys.has(historyEntryKey(previous))) ||
      shouldCoalesceTyping(previous, entry, state.savedEntryKeys))
  // An application may have changed something between the two, and taken it back.
  const follows = previous?.after.revision === entry.before.revision
  if (isContinued && follows && isEntryOf(previous, last)) {
    const merged = mergeEntries(previous, entry)
    undoStack[undoStack.lastIndexOf(previous)] = merged
    state.log = log.with(-1, logEntry(merged.transaction))
  } else {
    const below = isBesideTyping && previous ? startOfStep(undoStack, undoStack.length - 1) : undoStack.length
    const typed = undoStack.slice(below)
    const isBelow =
      typed.length > 0 && typed.every((one) => one.transaction.source === 'user') && canGoFirst(typed, entry)
    if (isBelow) {
      undoStack.splice(below, 0, entry)
      state.isHistoryScoped = true
    } else undoStack.push(isContinued ? { ...entry, continuedId: previous.transaction.id } : entry)
    state.log = [...log, logEntry(transaction)]
  }
}

/**
 * Words for a paragraph that others had removed were made anew with one of their own. From then on the step goes from
 * where they are now.
 */
export function followRemade(
  { undoStack }: EditingState,
  intents: readonly TransactionIntent[],
  { before, after }: Pick<HistoryEntry, 'before' | 'after'>,
): void {
  // What travelled together may be several steps.
  const place = undoStack.findLastIndex((one) =>
    intents.every(({ transactionId }) => one.transaction.intents.some((own) => own.transactionId === transactionId)),
  )
  const entry = undoStack[place]
  if (!entry) return
  const [first] = entry.transaction.intents
  const partsIn = (list: readonly TransactionIntent[]) =>
    list.filter(({ transactionId }) => transactionId === first!.transactionId).length
  const hasOneMore = partsIn(intents) > partsIn(entry.transaction.intents)
  if (hasOneMore || (entry.isRemade && partsIn(intents) > 0)) {
    undoStack[place] = { ...entry, before, after, isRemade: true }
  } else if (entry.isRemade) undoStack[place] = { ...entry, after }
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
  markSavedAt(state, placeNow(state))
  state.hasOtherChanges = false
}

/** What was changed until some moment. */
export interface SavedPlace {
  readonly entryKey: string
  readonly entryKeys: ReadonlySet<string>
  readonly log: readonly CommittedLogEntry[]
}

export const placeNow = (state: EditingState): SavedPlace => ({
  entryKey: topEntryKey(state),
  entryKeys: new Set([...state.undoStack, ...state.redoStack].map(historyEntryKey)),
  log: state.log,
})

/** The document was saved as it stood at that place. Somebody may have gone on since, or taken back what is in the file. */
export function markSavedAt(state: EditingState, { entryKey, entryKeys, log }: SavedPlace): void {
  const saved = new Set(log)
  state.savedEntryKey = entryKey
  state.savedEntryKeys = entryKeys
  state.log = state.log.filter((entry) => !saved.has(entry))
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
