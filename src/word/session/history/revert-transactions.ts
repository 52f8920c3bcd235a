/*
 * Takes unconfirmed local transactions out of an editing state, in two ways that share the same
 * pruning of the undo and redo stacks, the log and the map of unconfirmed ones. One way also
 * changes the document, with a restore for each run of adjoining changes, and emits a system
 * transaction. The other leaves the document alone and first puts back steps that were undone or
 * redone. Both go from the newest change to the oldest, and the joining of runs depends on that
 * order.
 */
import {
  commentLifecycle,
  type DocxCommand,
  findBlock,
  keepPlaces,
  resolveWriteCapabilities,
  selectionSnapshot,
  type WordDocument,
} from '@/word/model'
import type { UnconfirmedTransaction } from '../collaboration/write-guard'
import { DetachedReplay } from '../kernel/detached-replay'
import type { HistoryEntry, WordEditorEventType, WordTransaction } from '../model'
import { type EditingState, nextIdToken, requireKernel } from '../state'
import { removeFromLog, returnToLog } from './session-log'

/** Changes that follow one another without anything between them, taken back as one. */
interface Run {
  readonly before: WordDocument
  readonly after: WordDocument
  readonly affected: ReadonlySet<string>
}

/** The newest first. */
function runsOf(reverted: readonly UnconfirmedTransaction[]): readonly Run[] {
  const runs: Run[] = []
  for (const { before, after, transaction } of reverted) {
    const last = runs.at(-1)
    const affected = new Set(transaction.affectedNodeIds)
    // Compared by identity, so an equal copy of a document would start a new run. Changes 7→8, 6→7
    // and 3→4, given in this order, become two runs: 6→8 and 3→4.
    if (last?.before === after)
      runs[runs.length - 1] = { ...last, before, affected: new Set([...last.affected, ...affected]) }
    else runs.push({ before, after, affected })
  }
  return runs
}

/**
 * Takes back local changes that the co-authoring service refused, whatever happened since. Refuses, and changes nothing,
 * when somebody else has built on them. Nothing when none of them is still unconfirmed.
 */
export function revertTransactions(
  state: EditingState,
  emit: (type: WordEditorEventType, transaction?: WordTransaction) => void,
  transactionIds: readonly string[],
): WordTransaction | undefined {
  // Repeated ids count once and ids that aren't unconfirmed drop out, so the list may be shorter
  // than what was asked for.
  const reverted = unconfirmedOf(state, transactionIds)
  const oldest = reverted.at(-1)
  if (!oldest) return undefined
  const kernel = requireKernel(state, 'taking back changes')
  const replay = new DetachedReplay(kernel.session)
  const runs = runsOf(reverted)
  const { document: before, selection: beforeSelection, siteId } = state
  // Each plan is made from the run's own two documents and then fitted to the current one, which
  // may hold later work.
  const restores = runs.map((run): DocxCommand => ({
    type: 'document.restore',
    plan: keepPlaces(replay.plan(run.before, run.after, run.affected), run.before, run.after, before),
  }))
  const { document } = kernel.execute(restores, {
    intents: restores.map(() => ({ tracked: false })),
    remote: true,
    baseRevision: before.revision,
    sequence: state.sequence,
    ...(siteId !== undefined && { siteId }),
  })

  // This function assigns to the state only from here on, so an exception while planning or
  // executing leaves its stacks, log and selection unpruned.
  state.isHistoryScoped = true
  state.document = document
  forget(state, reverted, runs, replay)
  const isThere = (blockId: string | undefined) => blockId !== undefined && findBlock(document, blockId) !== undefined
  // Both ends must still have their block. Without a selection this is false too, and the one from
  // before the oldest change is used.
  const keepsPlace = isThere(beforeSelection?.anchor.blockId) && isThere(beforeSelection?.focus.blockId)
  const selection = keepsPlace ? beforeSelection : oldest.transaction.beforeSelection
  state.selection = selection && selectionSnapshot(document, selection)

  const transaction = revertTransaction(state, before, reverted)
  emit('history', transaction)
  return transaction
}

/** Leaves local changes out of the history that the document no longer contains. Steps among them can be made again. */
export function forgetTransactions(state: EditingState, transactionIds: readonly string[]): void {
  // Has to run before the stacks are filtered below, and runs even when none of the ids is
  // unconfirmed.
  returnSteps(state, new Set(transactionIds))
  const gone = unconfirmedOf(state, transactionIds)
  if (gone.length === 0) return
  const kernel = requireKernel(state, 'taking back changes')
  forget(state, gone, runsOf(gone), new DetachedReplay(kernel.session))
}

function returnSteps(state: EditingState, transactionIds: ReadonlySet<string>): void {
  const { undoStack, redoStack, openSteps } = state
  // Last opened first: if A and then B were redone, B is pushed back before A, which leaves A on
  // top as the next to redo.
  for (const [id, { entry, isUndo }] of [...openSteps].toReversed()) {
    if (!transactionIds.has(id)) continue
    openSteps.delete(id)
    const from = isUndo ? redoStack : undoStack
    const place = from.lastIndexOf(entry)
    if (place >= 0) from.splice(place, 1)
    if (isUndo) {
      // Goes back by revision, not on top: 5 lands between 3 and 8, and at the bottom when nothing
      // is older. This happens even if the redo stack no longer holds the entry.
      const isOlder = ({ transaction }: HistoryEntry) => transaction.revision < entry.transaction.revision
      undoStack.splice(undoStack.findLastIndex(isOlder) + 1, 0, entry)
      returnToLog(state, entry)
    } else if (place >= 0) {
      redoStack.push(entry)
      removeFromLog(state, entry)
    }
  }
}

/** Those that the service hasn't confirmed, the newest first. */
const unconfirmedOf = (state: EditingState, transactionIds: readonly string[]) =>
  [...new Set(transactionIds)]
    .flatMap((id) => state.unconfirmed.get(id) ?? [])
    .sort((a, b) => b.transaction.revision - a.transaction.revision)

/**
 * Expects the state's document to be settled already; it only prunes the records.
 */
function forget(
  state: EditingState,
  reverted: readonly UnconfirmedTransaction[],
  runs: readonly Run[],
  replay: DetachedReplay,
): void {
  const ids = new Set(reverted.map(({ transaction }) => transaction.id))
  state.unconfirmed = new Map([...state.unconfirmed].filter(([id]) => !ids.has(id)))
  // A merged step carries one id of its own but the intents of several transactions, so both are
  // checked.
  const names = (entry: HistoryEntry) =>
    ids.has(entry.transaction.id) || entry.transaction.intents.some((intent) => ids.has(intent.transactionId))
  // Steps to redo are dropped whole, while steps to undo keep what remains of them.
  state.redoStack = state.redoStack.filter((entry) => !names(entry))
  state.undoStack = state.undoStack.flatMap((entry) =>
    names(entry) ? withoutReverted(entry, ids, runs, replay) : [entry],
  )
  state.log = state.log.flatMap((logged) => {
    const intents = logged.intents.filter((intent) => !ids.has(intent.transactionId))
    return intents.length > 0 ? [{ ...logged, intents }] : []
  })
}

/** What is left of a step that several transactions had become. */
function withoutReverted(
  entry: HistoryEntry,
  ids: ReadonlySet<string>,
  runs: readonly Run[],
  replay: DetachedReplay,
): readonly HistoryEntry[] {
  // With intents of t1, t2 and t3 and t2 refused, t1 and t3 stay; with all refused the step
  // disappears.
  const intents = entry.transaction.intents.filter((intent) => !ids.has(intent.transactionId))
  if (intents.length === 0) return []
  let { after } = entry
  // Runs come newest first, each working on the result of the one before. The step's own before
  // stays as it was.
  for (const run of runs) after = replay.restore(after, run.before, run.after, run.affected, after.revision, false)
  const commands = intents.map((intent) => intent.command)
  return [{ ...entry, after, transaction: { ...entry.transaction, intents, commands } }]
}

function revertTransaction(
  state: EditingState,
  before: WordDocument,
  reverted: readonly UnconfirmedTransaction[],
): WordTransaction {
  // Reads the new document and selection, so the caller must have stored them first. The result
  // goes on no stack and not in the log here.
  const { document, selection, actorId, participantId } = state
  const id = `word-transaction-${nextIdToken(state)}`
  const command: DocxCommand<'history.undo'> = { type: 'history.undo' }
  const timestamp = Date.now()
  const lifecycle = commentLifecycle(before, document, [command], { transactionId: id, history: true })
  return {
    id,
    ...(participantId !== undefined && { participantId }),
    source: 'system',
    timestamp,
    baseRevision: before.revision,
    revision: document.revision,
    commands: [command],
    intents: [
      {
        ...resolveWriteCapabilities<DocxCommand>(command),
        transactionId: id,
        transactionIdGenerated: true,
        transactionSource: 'system',
        actorId,
        timestamp,
      },
    ],
    beforeSelection: null,
    afterSelection: selection,
    affectedNodeIds: [...new Set(reverted.flatMap(({ transaction }) => transaction.affectedNodeIds))],
    dryRun: false,
    ...(lifecycle.length > 0 && { commentLifecycle: lifecycle }),
  }
}
