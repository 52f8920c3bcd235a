import {
  commentLifecycle,
  type DocumentRestorePlan,
  type DocxCommand,
  resolveWriteCapabilities,
  selectionSnapshot,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import { DetachedReplay } from '../kernel/detached-replay'
import type { WordModelSession } from '../kernel/model-session'
import type { HistoryEntry, WordEditorEventType, WordTransaction } from '../model'
import { type EditingState, nextIdToken, requireKernel } from '../state'
import { removeFromLog, returnToLog } from './session-log'

type Direction = 'undo' | 'redo'

export interface HistoryPorts {
  emit(type: WordEditorEventType, transaction?: WordTransaction): void
}

/**
 * Steps back and forward. While the kernel's own history holds nothing but the steps of the stacks, it moves through them;
 * afterwards a step restores what it had changed, and refuses when somebody else changed that since.
 */
export class WordHistory {
  constructor(
    private readonly state: EditingState,
    private readonly ports: HistoryPorts,
  ) {}

  undo(): WordTransaction {
    return this.step('undo')
  }

  redo(): WordTransaction {
    return this.step('redo')
  }

  private step(direction: Direction): WordTransaction {
    const { state, ports } = this
    const isUndo = direction === 'undo'
    const [from, to] = isUndo ? [state.undoStack, state.redoStack] : [state.redoStack, state.undoStack]
    const entry = from.at(-1)
    if (!entry) {
      throw isUndo
        ? new WordEditorError('NothingToUndo', 'There is no transaction to undo.')
        : new WordEditorError('NothingToRedo', 'There is no transaction to redo.')
    }
    const kernel = requireKernel(state, 'stepping through the history')
    const before = state.document
    const { document, plan } = state.isHistoryScoped
      ? this.restore(kernel, entry, direction)
      : { document: kernel.navigate(isUndo, entry.kernelSteps), plan: undefined }

    from.pop()
    to.push(entry)
    state.document = document
    const selection = isUndo ? entry.beforeSelection : entry.afterSelection
    state.selection = selection && selectionSnapshot(document, selection)
    if (isUndo) removeFromLog(state, entry)
    else returnToLog(state, entry)
    const transaction = this.stepTransaction(entry, direction, before, plan)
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
    const [target, opposite] = direction === 'undo' ? [entry.before, entry.after] : [entry.after, entry.before]
    const plan = new DetachedReplay(kernel.session).plan(target, opposite, entry.transaction.affectedNodeIds)
    const { document } = kernel.execute([{ type: 'document.restore', plan }], {
      intents: [{ tracked: false }],
      remote: true,
      baseRevision: state.document.revision,
      sequence: state.sequence,
      ...(state.siteId !== undefined && { siteId: state.siteId }),
    })
    return { document, plan }
  }

  /** What listeners and peers learn of a step. */
  private stepTransaction(
    { transaction: undone }: HistoryEntry,
    direction: Direction,
    before: WordDocument,
    plan: DocumentRestorePlan | undefined,
  ): WordTransaction {
    const { state } = this
    const { document, selection, participantId } = state
    const { review: _, commentLifecycle: __, ...transaction } = undone
    const id = `word-transaction-${nextIdToken(state)}`
    const command: DocxCommand = { type: `history.${direction}` }
    const stamp = {
      transactionId: id,
      transactionIdGenerated: true,
      transactionSource: 'system',
      actorId: state.actorId,
      timestamp: transaction.timestamp,
    } as const
    const lifecycle = commentLifecycle(before, document, [command], { history: true })
    const restore: DocxCommand<'document.restore'> | undefined = plan && { type: 'document.restore', plan }
    return {
      ...transaction,
      id,
      source: 'system',
      baseRevision: before.revision,
      revision: document.revision,
      commands: [command],
      intents: [{ ...resolveWriteCapabilities(command), ...stamp }],
      ...(restore && {
        replicatedIntents: [
          { ...resolveWriteCapabilities(restore), ...(participantId !== undefined && { participantId }) },
        ],
      }),
      beforeSelection: direction === 'undo' ? transaction.afterSelection : transaction.beforeSelection,
      afterSelection: selection,
      ...(lifecycle.length > 0 && { commentLifecycle: lifecycle }),
    }
  }
}
