import type { SavedOperation } from '@/core/artifacts'
import { type RecoveryControllerOptions, type RecoveryRecord, RecoveryStore } from '@/core/recovery'
import { updateRecord } from './recent-list'
import { findTab, reportError, type Workspace, workOf } from '../workspace'

/*
 * Unsaved work is kept with what connected applications did in it. One that has lost its answer, because the page was
 * loaded anew, sends its call once more: it gets the answer then, and nothing is done twice.
 */

/** The writes that a document holds at a revision. */
export const operationsUntil = ({ registry }: Workspace, artifactId: string, revision: number): SavedOperation[] =>
  registry.harness
    .serializeOperations(artifactId)
    .filter(({ record }) => record.effect === 'write' && Number(record.afterRevision ?? 0) <= revision)

/** A document has become what was kept. The revisions of before mean nothing in it. */
export function adoptOperations(
  { registry }: Workspace,
  artifactId: string,
  operations: readonly SavedOperation[] = [],
): void {
  registry.harness.restoreOperations(
    operations.map(({ record: saved, fingerprint }) => {
      const { afterRevision: _, ...record } = saved
      return { record: { ...record, artifactId }, fingerprint }
    }),
  )
}

/** Snapshots of open documents that were kept while a write was still running. */
const unfinished = new Map<string, RecoveryRecord>()

const isWriting = ({ registry }: Workspace, artifactId: string) =>
  registry.harness.listOperations(artifactId).some(({ effect, completedAt }) => effect === 'write' && !completedAt)

/**
 * Drafts and snapshots are written while the write that they hold still runs; it joins them once it is done. Gives the
 * end of this.
 */
export function keepFinishedWrites(workspace: Workspace): () => void {
  return workspace.registry.harness.subscribeOperations(({ artifactId, effect, completedAt }) => {
    if (effect !== 'write' || !completedAt) return
    const snapshot = unfinished.get(artifactId)
    if (snapshot) {
      const kept = recoveryStoreOf(workspace, artifactId).put(snapshot)
      kept.catch((error: unknown) => reportError(workspace, error))
    }
    const tab = findTab(workspace, artifactId)
    if (tab?.autosaveRevision === undefined) return
    const operations = operationsUntil(workspace, artifactId, Number(tab.autosaveRevision))
    updateRecord(workspace, tab.autosaveId, { operations }).catch((error: unknown) => reportError(workspace, error))
  })
}

let store: RecoveryStore | undefined

/** The last snapshots of open documents. */
const snapshots = new Map<string, Pick<RecoveryRecord, 'documentId' | 'format' | 'revision'>>()

/** What a document's draft has of the work at a revision, if it was written since the document was opened. */
function draftOf(
  workspace: Workspace,
  artifactId: string,
  revision: number,
): Pick<RecoveryRecord, 'draftEtag' | 'isInDraft'> | undefined {
  const tab = findTab(workspace, artifactId)
  const draftEtag = tab && workOf(workspace, tab).draftEtag
  return draftEtag === undefined ? undefined : { draftEtag, isInDraft: Number(tab!.autosaveRevision) >= revision }
}

/**
 * A draft may be written after the last snapshot. Whoever opens it has that work already: nobody should be asked to go
 * back to it.
 */
export async function noteDraft(workspace: Workspace, artifactId: string): Promise<void> {
  const snapshot = snapshots.get(artifactId)
  const draft = snapshot && draftOf(workspace, artifactId, snapshot.revision)
  if (draft) await store?.noteDraft(snapshot, draft)
}

export function recoveryStoreOf(workspace: Workspace, artifactId: string): RecoveryControllerOptions['store'] {
  const own = (store ??= new RecoveryStore())
  return {
    put(record) {
      if (isWriting(workspace, artifactId)) unfinished.set(artifactId, record)
      else unfinished.delete(artifactId)
      const { documentId, format, revision } = record
      snapshots.set(artifactId, { documentId, format, revision })
      const operations = operationsUntil(workspace, artifactId, revision)
      return own.put({ ...record, operations, ...draftOf(workspace, artifactId, revision) })
    },
    get: (documentId, format) => own.get(documentId, format),
    delete(documentId, format) {
      unfinished.delete(artifactId)
      snapshots.delete(artifactId)
      return own.delete(documentId, format)
    },
    prune: (maxAgeMs, maxBytes, now) => own.prune(maxAgeMs, maxBytes, now),
    restored: ({ operations }) => adoptOperations(workspace, artifactId, operations as readonly SavedOperation[]),
  }
}
