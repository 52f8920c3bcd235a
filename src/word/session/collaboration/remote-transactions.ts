/*
 * Runs the intents of a transaction received from the co-authoring service against the local
 * editing state. applyRemoteTransaction first refuses what can't be replayed, then has the
 * declared capabilities of each intent checked, and only then calls transactions.run. During that
 * call transactions.remote holds the context of the remote change, and it is put back whether the
 * run succeeds or throws. With onPlanned the run is a dry one.
 */
import {
  assertSemanticWriteIntent,
  type DocxCommand,
  paraIdOfBlockId,
  type SemanticWriteIntent,
  WordEditorError,
} from '@/word/model'
import type { TransactionIntent, TransactionOptions, WordTransaction } from '../model'
import type { EditingState } from '../state'
import type { SemanticTransactions } from '../transactions/semantic-transactions'

/** A change that another participant has made, as the co-authoring service passes it on. */
export interface RemoteTransaction {
  readonly id: string
  readonly participantId?: string
  readonly intents: readonly TransactionIntent[]
  readonly actorId?: string
  readonly actorName?: string
  /** For comments. */
  readonly actorInitials?: string
  /** Milliseconds since the epoch. */
  readonly timestamp?: number
}

const PAGE_NUMBER_FIELDS: ReadonlySet<string> = new Set(['type', 'listId', 'mode', 'markDirty', 'resolvedPages'])
/**
 * Compared as joined text, so number and order count: an intent that already declares
 * toc.update:resolvedPages, or names these two the other way round, doesn't match and is checked
 * as it stands.
 */
const PAGE_NUMBER_CAPABILITIES = ['toc.update:$operation', 'toc.update:mode']

/** New page numbers of a contents list bring their labels along, which only whoever has laid out the pages knows. */
function bringsPageLabels({ command, capabilityIds }: SemanticWriteIntent): boolean {
  if (command.type !== 'toc.update' || command.mode !== 'pageNumbers') return false
  // The default turns an absent markDirty into null, so that one test below covers both.
  const { listId, resolvedPages, markDirty = null } = command as DocxCommand<'toc.update'> & { markDirty?: unknown }
  return (
    typeof listId === 'string' &&
    listId !== '' &&
    Array.isArray(resolvedPages) &&
    (markDirty === null || typeof markDirty === 'boolean') &&
    capabilityIds.join() === PAGE_NUMBER_CAPABILITIES.join() &&
    Object.keys(command).every((key) => PAGE_NUMBER_FIELDS.has(key))
  )
}

/** Checks what an intent of another participant declares. */
export function assertDispatchIntent(intent: SemanticWriteIntent): void {
  // The extra capability goes into a copy made for the check alone; the intent that runs later
  // keeps what its sender declared.
  const { capabilityIds } = intent
  assertSemanticWriteIntent(
    bringsPageLabels(intent) ? { ...intent, capabilityIds: [...capabilityIds, 'toc.update:resolvedPages'] } : intent,
  )
}

/**
 * Applies another participant's change, which never becomes a step of one's own undoing; or one's own once more, which is
 * one already.
 */
export function applyRemoteTransaction(
  state: EditingState,
  transactions: SemanticTransactions,
  remote: RemoteTransaction,
  { isRecorded = false, onPlanned }: { readonly isRecorded?: boolean } & Pick<TransactionOptions, 'onPlanned'> = {},
): WordTransaction {
  const { id, participantId, intents } = remote
  const [first] = intents
  if (!first) throw new WordEditorError('InvalidArgument', 'A remote transaction requires at least one intent.')
  if (intents.some(({ command }) => command.type === 'history.undo' || command.type === 'history.redo')) {
    const message = 'Undo and redo name the sender’s own history; relay their replicatedIntents instead.'
    throw new WordEditorError('InvalidArgument', message, { transactionId: id })
  }
  // An id missing on either side is no contradiction here. Intents of 'a' and 'b' in one
  // transaction are still refused below, since each has to agree with the first.
  const isForeign =
    participantId !== undefined && first.participantId !== undefined && participantId !== first.participantId
  if (isForeign || intents.some((intent) => intent.participantId !== first.participantId)) {
    const message = 'A remote transaction’s intents must be recorded under the participant it came from.'
    throw new WordEditorError('InvalidArgument', message, {
      transactionId: id,
      ...(participantId && { participantId }),
    })
  }
  // All intents are checked before the run, so one that fails stops the whole transaction while
  // nothing has changed yet.
  intents.forEach(assertDispatchIntent)
  // Details of the transaction itself win; the first intent fills in those that are undefined.
  const { actorId = first.actorId, actorName = first.actorName, timestamp = first.timestamp } = remote
  // Kept so that a call made within another one gives the outer call its context back, which
  // clearing the field would lose.
  const previous = transactions.remote
  transactions.remote = { selection: state.selection, isRecorded }
  try {
    const transaction = transactions.run(intents, {
      id,
      source: 'remote',
      ...(actorId !== undefined && { actorId }),
      ...(actorName !== undefined && { actorName }),
      ...(remote.actorInitials !== undefined && { actorInitials: remote.actorInitials }),
      ...(timestamp !== undefined && { timestamp }),
      ...(first.untracked && { untracked: true }),
      undoable: false,
      ...(onPlanned && { dryRun: true, onPlanned }),
    })
    // Only a run that succeeded gets here. Created block ids that yield no paragraph id drop out
    // before the rest are reserved.
    const created = transaction.intents.flatMap((intent) => intent.createdBlockIds ?? [])
    state.paraIdSource?.reserve(created.flatMap((blockId) => paraIdOfBlockId(blockId) ?? []))
    return transaction
  } finally {
    transactions.remote = previous
  }
}
