/*
 * Replays accepted changes on top of a stored base and exports the result as a new base. The
 * request is checked first, then an editor loads the base, applies the changes one after another
 * and exports its state. Errors along the way become an outcome with a reason, next to the timings
 * collected so far.
 */
import type { WordTransaction } from '../model'
import type { CollaborationBase } from './collaboration'
import type { RemoteTransaction } from './remote-transactions'

/** A change that the service has accepted, with the revision that it made. */
export interface AcceptedEntry {
  readonly revision: number
  readonly participantId: string
  readonly transaction: Pick<RemoteTransaction, 'id' | 'intents' | 'actorId' | 'actorName' | 'timestamp'>
}

export interface CatchUpRequest {
  readonly base: CollaborationBase
  /** The revision that the base contains. */
  readonly throughRevision: number
  readonly transactions: readonly AcceptedEntry[]
}

export interface CatchUpValue {
  readonly base: CollaborationBase
  readonly throughRevision: number
  readonly applied: number
}

/** How long each step took, in milliseconds. */
export interface CatchUpProfile {
  restoreMs?: number
  applyMs?: number
  exportMs?: number
}

export interface CatchUpResult {
  readonly outcome:
    | { readonly ok: true; readonly value: CatchUpValue }
    | { readonly ok: false; readonly reason: string }
  readonly profile: CatchUpProfile
}

/** What brings a base up to date: an editor without a view. */
export interface CatchUpEditor {
  readonly collaboration: {
    loadCollaborationBase(base: CollaborationBase): Promise<void>
    prepareDocumentAssets(transaction: Pick<RemoteTransaction, 'intents'>): Promise<void>
    applyRemoteTransaction(remote: RemoteTransaction): WordTransaction
    exportCollaborationState(): CollaborationBase
  }
  dispose(): void
}

/**
 * Gives the revision that the result will stand at. A base at 5 with changes 6 and 9 gives 9,
 * since gaps are allowed; 5 or 9, 6 throws, as a repeated or reordered change would. Without
 * changes it stays 5.
 */
function lastRevision({ throughRevision, transactions }: CatchUpRequest): number {
  if (!Number.isSafeInteger(throughRevision) || throughRevision < 0) throw new Error('Invalid base revision')
  let last = throughRevision
  for (const { revision } of transactions) {
    if (!Number.isSafeInteger(revision) || revision <= last) {
      throw new Error('Tail revisions must be strictly increasing above throughRevision')
    }
    last = revision
  }
  return last
}

/** Brings a base to the latest revision. Never fails: a failure is an answer, and the caller starts over. */
export async function runCatchUp(createEditor: () => CatchUpEditor, request: CatchUpRequest): Promise<CatchUpResult> {
  // Declared outside the try so that a failed answer still carries the times of the steps that
  // finished.
  const profile: CatchUpProfile = {}
  try {
    const throughRevision = lastRevision(request)
    const editor = createEditor()
    const { collaboration } = editor
    try {
      let since = performance.now()
      const lap = () => {
        const now = performance.now()
        const time = now - since
        since = now
        return time
      }
      await collaboration.loadCollaborationBase(request.base)
      profile.restoreMs = lap()
      for (const { participantId, transaction } of request.transactions) {
        // Awaited before the change is applied, because applying is synchronous and can't wait for
        // assets itself.
        await collaboration.prepareDocumentAssets(transaction)
        collaboration.applyRemoteTransaction({ ...transaction, participantId })
      }
      profile.applyMs = lap()
      // Exported fields replace those of the request's base; fields that the export doesn't name
      // are carried over.
      const base = { ...request.base, ...collaboration.exportCollaborationState() }
      profile.exportMs = lap()
      return { outcome: { ok: true, value: { base, throughRevision, applied: request.transactions.length } }, profile }
    } finally {
      // Runs after a failed load or change too, so the editor doesn't outlive the request.
      editor.dispose()
    }
  } catch (error) {
    return { outcome: { ok: false, reason: error instanceof Error ? error.message : String(error) }, profile }
  }
}
