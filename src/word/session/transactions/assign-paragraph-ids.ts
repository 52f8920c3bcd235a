/*
 * Runs a remote command that gives paragraphs new ids in the kernel, then carries the new ids
 * through the session's state. The kernel's receipt maps old block ids to new ones, and one
 * renamer made from it is applied to the undo and redo stacks and to the unconfirmed transactions.
 * The revision stays the same, and neither the log nor the saved keys are touched.
 */
import { type DocxCommand, idRenamer, paraIdOfBlockId, selectionSnapshot, WordEditorError } from '@/word/model'
import type { UnconfirmedTransaction } from '../collaboration/write-guard'
import type { HistoryEntry, TransactionIntent, TransactionOptions, WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import { buildTransaction } from './build-transaction'

export const assignsParagraphIds = ({ type }: DocxCommand): boolean => type === 'paragraph.assignParaIds'

/**
 * Paragraphs take the identifiers by which all participants know them. That changes no text: nothing becomes unsaved, no
 * step is added, and the steps that there are know the paragraphs by their new names.
 */
export function assignParagraphIds(
  state: EditingState,
  intents: readonly TransactionIntent[],
  options: TransactionOptions,
  isRemote: boolean,
): WordTransaction {
  if (!isRemote) throw new WordEditorError('PermissionDenied', 'Paragraph identity assignment is remote-only.')
  // The kernel options and the outcomes below each describe a single intent.
  if (intents.length > 1) throw new WordEditorError('InvalidArgument', 'System assignment must run alone.')
  const kernel = requireKernel(state, 'assigning paragraph IDs')
  const { document: before, selection } = state
  // This number serves as both baseRevision and revision of the transaction, which therefore
  // doesn't count as a further revision.
  const { revision } = before
  const { id = 'word-system-assign-para-ids', timestamp = 0, dryRun = false } = options
  const { document, receipt } = kernel.execute(
    intents.map(({ command }) => command),
    {
      intents: [{ tracked: false }],
      remote: true,
      selection,
      id,
      baseRevision: options.baseRevision ?? revision,
      ...(dryRun && { dryRun }),
    },
  )
  const transaction = buildTransaction({
    id,
    intents,
    outcomes: [{ tracked: false }],
    policy: { source: 'system', actorId: state.actorId, timestamp, untracked: false },
    options,
    baseRevision: revision,
    revision,
    beforeSelection: selection,
    afterSelection: receipt.selection,
    affectedNodeIds: [],
  })
  // A dry run has to leave here, before the session's state is touched.
  if (dryRun) return transaction
  // Without rekeyed ids the map is empty, and no id has a new name to take.
  const rename = idRenamer(new Map(Object.entries(receipt.rekeyed ?? {})))
  const selections = <Holder extends Pick<HistoryEntry, 'beforeSelection' | 'afterSelection'>>(holder: Holder) => ({
    ...holder,
    beforeSelection: rename(holder.beforeSelection),
    afterSelection: rename(holder.afterSelection),
  })
  const renamed = <Entry extends UnconfirmedTransaction>(entry: Entry) => ({
    ...entry,
    before: rename(entry.before),
    after: rename(entry.after),
    transaction: selections(entry.transaction),
  })
  // A step holds selections of its own besides those in its transaction, so both levels are
  // renamed.
  const renamedStep = (entry: HistoryEntry) => selections(renamed(entry))
  // Everything that refers to blocks is replaced together with the document. A step left with old
  // ids would point at paragraphs that no longer go by them.
  Object.assign(state, {
    document,
    selection: receipt.selection && selectionSnapshot(document, receipt.selection),
    undoStack: state.undoStack.map(renamedStep),
    redoStack: state.redoStack.map(renamedStep),
    unconfirmed: new Map([...state.unconfirmed].map(([key, entry]) => [key, renamed(entry)])),
  } satisfies Partial<EditingState>)
  const assigned = Object.values(receipt.rekeyed ?? {})
  // Reports the package ids now in use to the source, if there is one. Blocks that yield no such
  // id drop out through the empty array.
  state.paraIdSource?.reserve(assigned.flatMap((blockId) => paraIdOfBlockId(blockId) ?? []))
  return transaction
}
