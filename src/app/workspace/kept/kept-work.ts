import { chooseKeptWork, type RecoveryRecord, RecoveryStore } from '@/core/recovery'
import type { DraftRecord } from '../../host/draft-record'
import type { AppFormat } from '../formats/format-table'
import { awaitTyping, openDocument, whileOpening } from '../opening'
import { reportError, textOf, type Workspace } from '../workspace'

const store = new RecoveryStore()

export const nameOfKeptWork = ({ fileName, documentId }: RecoveryRecord): string => fileName ?? documentId

/**
 * Looks for unsaved work that a crash left in this browser. What stands in the recent list is marked there, and offered
 * when it is opened.
 */
export async function refreshKeptWork(workspace: Workspace): Promise<void> {
  const { state, appFormats } = workspace
  try {
    const left = await store.listLeftBehind()
    const isOf = (work: RecoveryRecord) => (record: DraftRecord) =>
      record.format === work.format && record.fileName === nameOfKeptWork(work)
    state.keptWork = left.filter(
      (work) => !state.records.some(isOf(work)) && appFormats.some(({ format }) => format === work.format),
    )
    // Of files with one name, the one that was opened last is the one that the crash has hit.
    const rest = new Set(state.records.toSorted((one, other) => other.savedAt - one.savedAt))
    state.recordsWithKeptWork = left.flatMap((work) => {
      const record = [...rest].find(isOf(work))
      if (!record) return []
      rest.delete(record)
      return record.id
    })
  } catch (error) {
    reportError(workspace, error)
  }
}

/** Opens it as a document with unsaved changes. The snapshot stays until these are saved or given up. */
export async function restoreKeptWork(workspace: Workspace, work: RecoveryRecord): Promise<void> {
  awaitTyping(workspace, work.format as AppFormat)
  await whileOpening(workspace, async () => {
    const fileName = nameOfKeptWork(work)
    chooseKeptWork(work, fileName)
    await openDocument(workspace, work.format as AppFormat, fileName)
  })
}

export async function discardKeptWork(workspace: Workspace, work: RecoveryRecord): Promise<void> {
  const isSure = await workspace.dialogs.confirm(
    textOf(workspace, 'kept.discardQuestion', { name: nameOfKeptWork(work) }),
    { destructive: true, confirmLabel: textOf(workspace, 'kept.discard') },
  )
  if (!isSure) return
  try {
    await store.delete(work.documentId, work.format)
  } catch (error) {
    reportError(workspace, error)
  }
  await refreshKeptWork(workspace)
}
