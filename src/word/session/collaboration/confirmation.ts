/*
 * Settles local changes once the service has acknowledged them. An acknowledged id leaves the open
 * steps and the unconfirmed records; when the answer brings another author, name or time, that
 * stamp is carried into the session. For a new author or time the change is replayed on the
 * document before it, and the differences from the local result become a patch for the current
 * document, both history stacks and the remaining unconfirmed records. The intents in the stacks
 * and the log are restamped last. Without a usable patch, documents and intents stay as they are
 * and the history counts as unreconciled.
 */
import { isValidXml10String } from '@/ooxml'
import { recordAuthorName, type WordDocument } from '@/word/model'
import { DetachedReplay } from '../kernel/detached-replay'
import type { StampDifference, WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import type { UnconfirmedTransaction } from './write-guard'

/** What the co-authoring service has recorded of a local change: it may know the author and time better. */
export interface Acknowledgement {
  readonly transactionId: string
  readonly actorId?: string
  readonly actorName?: string
  readonly timestamp?: number
}

interface Stamp {
  readonly actorId: string
  readonly actorName?: string
  readonly timestamp: number
}

/** Takes over the service's stamps, so that the document is the same for everybody. Never fails. */
export function confirmTransactions(state: EditingState, confirmed: readonly (string | Acknowledgement)[]): void {
  for (const one of confirmed) {
    const id = typeof one === 'string' ? one : one.transactionId
    state.openSteps.delete(id)
    const record = state.unconfirmed.get(id)
    // An id acknowledged twice, or one that was never pending, ends here.
    if (!record) continue
    // The record leaves the map before its stamps are adopted, so `patchDocuments` rewrites only
    // those still pending.
    state.unconfirmed = new Map([...state.unconfirmed].filter(([key]) => key !== id))
    if (typeof one !== 'string') adoptConfirmedStamps(state, record, one)
  }
}

function adoptConfirmedStamps(state: EditingState, record: UnconfirmedTransaction, answer: Acknowledgement): void {
  const { transaction } = record
  // The first intent's stamp stands for the whole transaction.
  const [first] = transaction.intents
  if (!first) return
  const { actorId, actorName, timestamp } = first
  // A blank name, or one that XML can't hold, gives way to the local name: "  Editor 2 " becomes
  // "Editor 2", while "   " changes nothing.
  const given = answer.actorName?.trim()
  const name = given && isValidXml10String(given) ? given : actorName
  const next: Stamp = {
    actorId: answer.actorId ?? actorId,
    ...(name !== undefined && { actorName: name }),
    timestamp: answer.timestamp ?? timestamp,
  }
  const isSameStamp = next.actorId === actorId && next.timestamp === timestamp
  if (isSameStamp && name === actorName) return
  // When only the name differs, the empty patch skips the replay but still passes the check below,
  // so the name gets recorded.
  const patch = isSameStamp ? [] : stampDifferences(state, record, next)
  if (!patch) {
    state.isHistoryUnreconciled = true
    return
  }
  patchDocuments(state, patch, next)
  restampIntents(state, transaction, next)
}

/** How the change would look under the service's stamp; nothing when it would be another change. */
function stampDifferences(
  state: EditingState,
  { before, after, transaction }: UnconfirmedTransaction,
  next: Stamp,
): readonly StampDifference[] | undefined {
  const { session } = requireKernel(state, 'confirming changes')
  const replay = new DetachedReplay(session)
  const { intents, commands, id, participantId } = transaction
  try {
    const replayed = replay.execute(
      before,
      {
        commands,
        intents,
        id,
        ...(participantId !== undefined && { participantId }),
        actor: next.actorId,
        ...(next.actorName !== undefined && { actorName: next.actorName }),
        timestamp: next.timestamp,
        date: new Date(next.timestamp).toISOString(),
      },
      after.revision,
    )
    // Author identities stay out of the comparison on both sides; `patchDocuments` records the
    // name separately.
    const { authorIdentities: _, ...canonical } = replayed
    const { authorIdentities: __, ...local } = after
    return replay.diffStamps(local, canonical)
  } catch {
    // Whatever the replay or the comparison throws becomes the "no patch" result that the caller
    // turns into the unreconciled flag.
    return undefined
  }
}

/** Rewrites the stamps in the document and in every state that can come back. Shared records stay shared. */
function patchDocuments(
  state: EditingState,
  patch: readonly StampDifference[],
  { actorId, actorName, timestamp }: Stamp,
) {
  const kernel = requireKernel(state, 'confirming changes')
  const replay = new DetachedReplay(kernel.session)
  // Keyed by object identity: with steps A to B and B to C, B is patched once, and both entries go
  // on sharing the one result.
  const known = new Map<WordDocument, WordDocument>()
  const patched = (document: WordDocument): WordDocument => {
    let next = known.get(document)
    if (next) return next
    next = replay.patchStamps(document, patch)
    if (actorName !== undefined) {
      const authorIdentities = recordAuthorName(next.authorIdentities ?? [], actorId, actorName, timestamp)
      if (authorIdentities !== next.authorIdentities) next = { ...next, authorIdentities }
    }
    known.set(document, next)
    return next
  }
  const both = <Record extends { readonly before: WordDocument; readonly after: WordDocument }>(record: Record) => ({
    ...record,
    before: patched(record.before),
    after: patched(record.after),
  })
  state.undoStack = state.undoStack.map(both)
  state.redoStack = state.redoStack.map(both)
  state.unconfirmed = new Map([...state.unconfirmed].map(([id, record]) => [id, both(record)]))
  const document = patched(state.document)
  // The same object back means that nothing changed, so the kernel is left alone.
  if (document === state.document) return
  // The kernel's own earlier states keep the old stamps: steps go by plans from now on.
  kernel.replace(state.document, document)
  state.isHistoryScoped = true
  state.document = kernel.document
}

function restampIntents(state: EditingState, transaction: WordTransaction, next: Stamp): void {
  const restamp = <Holder extends Pick<WordTransaction, 'intents'>>(holder: Holder): Holder => {
    // Intents are matched one by one, since a history entry may combine several transactions.
    const isMeant = (intent: WordTransaction['intents'][number]) =>
      intent.transactionId === transaction.id && intent.participantId === transaction.participantId
    if (!holder.intents.some(isMeant)) return holder
    return { ...holder, intents: holder.intents.map((intent) => (isMeant(intent) ? { ...intent, ...next } : intent)) }
  }
  const restampEntry = (entry: EditingState['undoStack'][number]) => ({
    ...entry,
    transaction: restamp(entry.transaction),
  })
  state.undoStack = state.undoStack.map(restampEntry)
  state.redoStack = state.redoStack.map(restampEntry)
  state.log = state.log.map(restamp)
}
