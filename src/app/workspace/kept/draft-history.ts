/*
 * Fills the recent list from the stored drafts, once for each workspace: calls that come during or
 * after the run share its promise, and a failure is reported rather than passed on to them.
 */
import { listDrafts } from '../../host/draft-store'
import { loadNativeNotebooks } from '../native-notebooks'
import { keepRecord } from './recent-list'
import { removeSecretPreviews } from './secret-previews'
import { reportError, type Workspace } from '../workspace'

const histories = new WeakMap<Workspace, Promise<void>>()

/** Loads the recent list once. After a failure the next call tries again. */
export function loadDraftHistory(workspace: Workspace): Promise<void> {
  let history = histories.get(workspace)
  if (!history) {
    history = loadRecords(workspace).catch((error: unknown) => {
      histories.delete(workspace)
      reportError(workspace, error)
    })
    histories.set(workspace, history)
  }
  return history
}

async function loadRecords(workspace: Workspace): Promise<void> {
  const known = new Set<string>(workspace.appFormats.map(({ format }) => format))
  for (const record of await listDrafts()) {
    const isListed = workspace.state.records.some(({ id }) => id === record.id)
    // Looked up after the drafts have been read, as a document may have been opened or deleted
    // meanwhile; what is listed already stays as it is.
    if (known.has(record.format) && !isListed && !workspace.deleted.has(record.id)) keepRecord(workspace, record)
  }
  await removeSecretPreviews(workspace)
  await loadNativeNotebooks(workspace)
}
