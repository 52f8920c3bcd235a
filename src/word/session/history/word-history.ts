import { isEqual } from '@/schema'
import {
  commentLifecycle,
  type DocumentRestorePlan,
  type DocxCommand,
  findInlineNode,
  keepPlaces,
  rebaseReviewRanges,
  resolveWriteCapabilities,
  type SelectionSnapshot,
  type WordDocument,
  WordEditorError,
  type WordSelection,
} from '@/word/model'
import { analyzeTransactionImpact } from '../collaboration/transaction-impact'
import { DetachedReplay } from '../kernel/detached-replay'
import type { WordModelSession } from '../kernel/model-session'
import type { HistoryEntry, TransactionOptions, WordEditorEventType, WordTransaction } from '../model'
import { areZoneMarks, enforceReviewPolicy } from '../review/enforce-review'
import { type EditingState, nextIdToken, requireKernel } from '../state'
import { survivingSelection } from '../transactions/surviving-selection'
import { checkProtection } from '../transactions/transaction-policy'
import { changedBlocks } from './changed-blocks'
import { withPresentLists } from './list-names'
import { withOthersWork, withoutWordsBehindOthers } from './others-work'
import { removeFromLog, returnToLog, startOfStep } from './session-log'
import { historyEntryKey, mergeEntries } from './typing-coalescing'

type Direction = 'undo' | 'redo'

export interface HistoryPorts {
  emit(type: WordEditorEventType, transaction?: WordTransaction): void
}

/**
 * Steps back and forward. While the kernel's own history holds nothing but the steps of the stacks, it moves through them;
 * afterwards a step restores what it had changed, and refuses when somebody else changed that since.
 */
export class WordHistory {
  /** Steps that others' changes keep from being made. Whoever wanted to make them was told. */
  private readonly refused = new Set<string>()

  constructor(
    private readonly state: EditingState,
    private readonly ports: HistoryPorts,
  ) {}

  undo(options: TransactionOptions = {}): WordTransaction {
    return this.stepPast('undo', options)
  }

  redo(options: TransactionOptions = {}): WordTransaction {
    return this.stepPast('redo', options)
  }

  /** Whoever knows already that a step can't be made comes to the one behind it. */
  private stepPast(direction: Direction, options: TransactionOptions): WordTransaction {
    let place = this.placeOfNext(direction, options)
    for (;;) {
      if (direction === 'undo') place = this.joinParts(place)
      const entry = this.stackOf(direction)[place]
      try {
        return this.step(direction, options, place)
      } catch (error) {
        const isOverwriting = error instanceof WordEditorError && error.details?.reason === 'historyConflict'
        if (!entry || !isOverwriting || options.source === 'ai') throw error
        if (direction === 'undo' && this.divide(place, this.state.document)) {
          place++
          continue
        }
        const key = historyEntryKey(entry)
        const isKnown = this.refused.has(key)
        this.refused.add(key)
        place = startOfStep(this.stackOf(direction), place) - 1
        if (!isKnown || place < 0) throw error
      }
    }
  }

  nextStep(direction: Direction, options: TransactionOptions): HistoryEntry | undefined {
    return this.stackOf(direction)[this.placeOfNext(direction, options)]
  }

  private stackOf(direction: Direction): HistoryEntry[] {
    return direction === 'undo' ? this.state.undoStack : this.state.redoStack
  }

  /**
   * People go back through all steps. Applications go through their own and those that followed from them, such as page
   * numbers: what others did since stays. -1 for none.
   */
  private placeOfNext(direction: Direction, { source, actorId }: TransactionOptions): number {
    const stack = this.stackOf(direction)
    if (source !== 'ai') return stack.length - 1
    return stack.findLastIndex((_, index) => {
      const { transaction } = stack[startOfStep(stack, index)]!
      return transaction.source === 'system' || (transaction.source === 'ai' && transaction.actorId === actorId)
    })
  }

  /** Typing between which others' changes came becomes one step, without what they did. Tells where that stands. */
  private joinParts(end: number): number {
    let last = end
    const { state } = this
    const { undoStack, kernel } = state
    const parts: HistoryEntry[] = []
    let document = state.document
    const first = last < 0 ? 0 : startOfStep(undoStack, last)
    while (kernel && first < last && parts.length <= last - first) {
      const entry = undoStack[last - parts.length]!
      try {
        const plan = this.plan(kernel, entry.before, entry.after, document)
        document = new DetachedReplay(kernel.session).apply(document, plan, document.revision)
      } catch {
        // Somebody has replaced what was typed first: only the rest can go.
        if (!this.divide(last - parts.length, document)) break
        last++
        continue
      }
      parts.unshift(entry)
    }
    if (parts.length < 2) return last
    const whole = parts.reduce((previous, next) => mergeEntries(previous, next))
    // Others may have written before these places.
    const beforeSelection = placeIn(document, whole.beforeSelection, whole.before)
    const afterSelection = placeIn(state.document, whole.afterSelection, whole.after)
    const joined: HistoryEntry = { ...whole, before: document, after: state.document, beforeSelection, afterSelection }
    for (const part of parts) removeFromLog(state, part)
    returnToLog(state, joined)
    const place = last + 1 - parts.length
    undoStack.splice(place, parts.length, joined)
    return place
  }

  /** Makes two steps of typing in which somebody has replaced something: the later one can be taken back. */
  private divide(place: number, current: WordDocument): boolean {
    const { state } = this
    const entry = state.undoStack[place]!
    const middle = withoutWordsBehindOthers(entry, current)
    if (!middle) return false
    const transaction = { ...entry.transaction, id: `word-transaction-${nextIdToken(state)}` }
    const selection = placeIn(middle, entry.afterSelection, entry.after)
    const part = { ...entry, isDivided: true }
    const first: HistoryEntry = { ...part, after: middle, afterSelection: selection, transaction }
    const second: HistoryEntry = { ...part, before: middle, beforeSelection: selection, continuedId: transaction.id }
    state.undoStack.splice(place, 1, first, second)
    returnToLog(state, first)
    return true
  }

  private step(direction: Direction, options: TransactionOptions, place: number): WordTransaction {
    const { state, ports } = this
    const isUndo = direction === 'undo'
    const [from, to] = isUndo ? [state.undoStack, state.redoStack] : [state.redoStack, state.undoStack]
    const entry = from[place]
    if (!entry) {
      if (from.length > 0) {
        const message = `No change of yours is left to ${direction}. What people did stays; write what you want to differ.`
        throw new WordEditorError(isUndo ? 'NothingToUndo' : 'NothingToRedo', message)
      }
      throw isUndo
        ? new WordEditorError('NothingToUndo', 'There is no transaction to undo.')
        : new WordEditorError('NothingToRedo', 'There is no transaction to redo.')
    }
    assertHistoryAcknowledged(state, entry)
    const kernel = requireKernel(state, 'stepping through the history')
    const before = state.document
    // What was allowed when the step was made may be protected by now.
    if (!isEqual(entry.after.documentProtection, before.documentProtection)) {
      checkProtection(entry.before, entry.transaction.commands, before.documentProtection)
    }
    // Others learn of a step by its plan.
    const isShared = state.participantId !== undefined || Boolean(state.writeGuard ?? state.reviewPolicy)
    const isAmongOthers = place < from.length - 1
    const isScoped =
      state.isHistoryScoped || isShared || state.isHistoryUnreconciled || isAmongOthers || options.dryRun === true
    const commands = [{ type: `history.${direction}` } as const]
    const restored = isScoped
      ? this.restore(kernel, entry, direction)
      : { document: kernel.navigate(isUndo, entry.kernelSteps), plan: undefined }
    const { document, plan } = restored
    const selection = isUndo ? entry.beforeSelection : entry.afterSelection
    const next =
      entry.transaction.source === 'ai' && state.selection
        ? // An application wrote elsewhere: the person stays where they are.
          placeIn(document, state.selection, before)
        : placeIn(document, selection, isUndo ? entry.before : entry.after)
    const transaction = this.stepTransaction(entry, commands[0]!, before, document, next, plan)
    const guard = state.writeGuard
    const impact = guard && analyzeTransactionImpact(before, transaction, document)
    try {
      if (state.reviewPolicy && !areZoneMarks(entry.transaction.commands)) {
        const change = { before, after: document, commands, untracked: false, isHistory: true }
        enforceReviewPolicy(state.reviewPolicy, change)
      }
      if (impact) guard.check(transaction, impact, { history: direction })
    } catch (error) {
      kernel.abortHeld()
      throw error
    }
    if (options.dryRun) {
      kernel.abortHeld()
      options.onPlanned?.(document)
      return transaction
    }
    kernel.commitHeld()

    // From now on the kernel's own history holds steps of another kind.
    if (isScoped) state.isHistoryScoped = true
    from.splice(place, 1)
    const isWithdrawn = isUndo && options.source === 'ai'
    const chosen = isUndo && entry.after === before ? choiceAfter(entry, state.selection) : undefined
    const isSame = isWithdrawn === (entry.isWithdrawn ?? false) && !chosen
    const moved = isSame ? entry : { ...entry, isWithdrawn, ...(chosen && { afterSelection: chosen }) }
    to.push(moved)
    state.document = document
    state.selection = next
    if (isUndo) removeFromLog(state, entry)
    else returnToLog(state, entry)
    if (impact) {
      state.openSteps.set(transaction.id, { entry: moved, isUndo })
      guard.committed(transaction, impact)
    }
    if (state.reviewPolicy) {
      const { commands: undone } = entry.transaction
      state.reviewPolicy = rebaseReviewRanges(before, document, state.reviewPolicy, undone)
    }
    ports.emit('history', transaction)
    return transaction
  }

  /** Puts back what the step changed, by a plan that refuses to overwrite other changes. */
  private restore(
    kernel: WordModelSession,
    entry: HistoryEntry,
    direction: Direction,
  ): { readonly document: WordDocument; readonly plan: DocumentRestorePlan } {
    const { state } = this
    const [to, from] = direction === 'undo' ? [entry.before, entry.after] : [entry.after, entry.before]
    const plan = this.plan(kernel, to, from, state.document)
    const { document } = kernel.execute([{ type: 'document.restore', plan }], {
      intents: [{ tracked: false }],
      remote: true,
      hold: true,
      // The file tells who changed it last.
      actor: state.actorName ?? state.actorId,
      baseRevision: state.document.revision,
      sequence: state.sequence,
      ...(state.siteId !== undefined && { siteId: state.siteId }),
    })
    return { document, plan }
  }

  private plan(kernel: WordModelSession, to: WordDocument, from: WordDocument, current: WordDocument) {
    return planStep(this.state, kernel, { to, from, current })
  }

  /** What listeners and peers learn of a step. */
  private stepTransaction(
    { transaction: undone }: HistoryEntry,
    command: DocxCommand<'history.undo'> | DocxCommand<'history.redo'>,
    before: WordDocument,
    document: WordDocument,
    selection: SelectionSnapshot | null,
    plan: DocumentRestorePlan | undefined,
  ): WordTransaction {
    const { state } = this
    const { participantId } = state
    const { review: _, commentLifecycle: __, ...transaction } = undone
    const id = `word-transaction-${nextIdToken(state)}`
    const stamp = {
      transactionId: id,
      transactionIdGenerated: true,
      transactionSource: 'system',
      actorId: state.actorId,
      timestamp: transaction.timestamp,
    } as const
    const lifecycle = commentLifecycle(before, document, [command], { transactionId: id, history: true })
    const restore: DocxCommand<'document.restore'> | undefined = plan && { type: 'document.restore', plan }
    return {
      ...transaction,
      id,
      source: 'system',
      baseRevision: before.revision,
      revision: document.revision,
      commands: [command],
      intents: [{ ...resolveWriteCapabilities<DocxCommand>(command), ...stamp }],
      ...(restore && {
        replicatedIntents: [
          { ...resolveWriteCapabilities(restore), ...(participantId !== undefined && { participantId }) },
        ],
      }),
      beforeSelection: command.type === 'history.undo' ? transaction.afterSelection : transaction.beforeSelection,
      afterSelection: selection,
      ...(lifecycle.length > 0 && { commentLifecycle: lifecycle }),
    }
  }
}

/** The selection of an object that a step has put where it is: it gets selected once it is there. */
function choiceAfter({ before, after }: HistoryEntry, selection: WordSelection | null): WordSelection | undefined {
  const holder = (document: WordDocument, id: string) => findInlineNode(document, id)?.paragraph.id
  const isPlaced = selection?.objectIds?.some((id) => holder(after, id) !== holder(before, id))
  return selection?.kind === 'object' && isPlaced ? selection : undefined
}

/** Where a selection of another state of the document stands in this one. */
const placeIn = (document: WordDocument, selection: WordSelection | null, of: WordDocument) =>
  survivingSelection(selection, of, document, { followsText: true })

/** Changes `current` as a step did that led from one document to another. */
export function planStep(
  state: EditingState,
  kernel: WordModelSession,
  { to, from, current }: { readonly to: WordDocument; readonly from: WordDocument; readonly current: WordDocument },
): DocumentRestorePlan {
  const newId = (of: string) => `${of}-${nextIdToken(state)}`
  const [target, opposite] = withOthersWork(...withPresentLists(to, from, current), current, newId)
  const plan = new DetachedReplay(kernel.session).plan(target, opposite, changedBlocks(opposite, target))
  return keepPlaces(plan, target, opposite, current)
}

/** In a shared document under review, nothing is taken back that the service doesn't know as it stands. */
function assertHistoryAcknowledged(
  { reviewPolicy, writeGuard, isHistoryUnreconciled, unconfirmed }: EditingState,
  { transaction }: HistoryEntry,
): void {
  if (!reviewPolicy || !writeGuard) return
  const refuse = (message: string, reason: string) => new WordEditorError('PermissionDenied', message, { reason })
  if (isHistoryUnreconciled) {
    const message = 'Undo history no longer matches what the co-authoring service recorded.'
    throw refuse(message, 'historyUnreconciled')
  }
  if ([...unconfirmed.values()].some((one) => one.transaction.revision <= transaction.revision)) {
    const message = 'Undo waits until the co-authoring service has acknowledged the edits it restores.'
    throw refuse(message, 'historyUnacknowledged')
  }
}
