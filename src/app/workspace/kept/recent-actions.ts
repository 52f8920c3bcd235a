/*
 * Carries out what people do with entries of the recent list, whether their documents are open or
 * not. Each action first turns an id into the open tab, the draft id and the stored record. Where
 * a tab is open, it changes along with the record, and is set back when the record can't be
 * written. Removal marks the draft as deleted before it waits for anything, and closes the tab
 * only once the draft is gone.
 */
import { AppFailure } from '../../failure'
import { deliverFile, type FileToShare, shareFiles } from '../../host/file-delivery'
import { closeTab } from '../closing'
import { nameOfContent } from '../formats/file-kinds'
import { watchRevisions, saveDraftNow, stopFollowing } from './draft-keeping'
import { promptFileName } from '../formats/file-name'
import { formatRow } from '../workspace'
import { forgetKeptWork, renameKeptWork } from './kept-work'
import { forgetDraft, updateRecord } from './recent-list'
import { findTab, reportError, runFileOperation, textOf, type Workspace, workOf } from '../workspace'

/** An entry of the recent list by its id or by the id of its open tab. */
export function documentOf(workspace: Workspace, id: string) {
  const tab = findTab(workspace, id) ?? workspace.state.tabs.find((one) => one.autosaveId === id)
  const draftId = tab?.autosaveId ?? id
  // An open document may have no record yet, and a closed one has no tab; an unknown id gives
  // neither.
  return { tab, draftId, record: workspace.state.records.find((record) => record.id === draftId) }
}

export async function toggleFavorite(workspace: Workspace, id: string): Promise<void> {
  if (workspace.state.operation) return
  const { tab, draftId, record } = documentOf(workspace, id)
  const before = tab?.favorite ?? record?.favorite ?? false
  if (tab) tab.favorite = !before
  try {
    await updateRecord(workspace, draftId, { favorite: !before })
  } catch (error) {
    if (tab) tab.favorite = before
    reportError(workspace, error)
  }
}

export async function renameDocument(workspace: Workspace, id: string): Promise<void> {
  await runFileOperation(workspace, async () => {
    const { tab, draftId, record } = documentOf(workspace, id)
    const current = tab?.fileName ?? record?.fileName
    if (current === undefined) return
    const fileName = await promptFileName(workspace, current, textOf(workspace, 'name.renameTitle'))
    if (fileName === undefined || fileName === current) return
    if (!tab) {
      // Kept work is found by the name of its record, so it moves first: once a.docx is listed as
      // b.docx, work named a.docx would no longer match.
      await renameKeptWork(workspace, draftId, fileName)
      return updateRecord(workspace, draftId, { fileName })
    }
    await workOf(workspace, tab).saving
    await tab.editor?.ready()
    // Set before saving, as saveDraftNow takes the name from the tab.
    tab.fileName = fileName
    try {
      if (tab.editor && formatRow(workspace, tab.format).editable) await saveDraftNow(workspace, tab)
      else await updateRecord(workspace, draftId, { fileName })
    } catch (error) {
      tab.fileName = current
      throw error
    }
  })
}

export async function deleteDocumentRecord(workspace: Workspace, id: string): Promise<void> {
  const { tab, draftId, record } = documentOf(workspace, id)
  const name = tab?.fileName ?? record?.fileName
  if (name === undefined || workspace.state.opening) return
  await runFileOperation(workspace, async () => {
    const hasWork = workspace.state.recordsWithKeptWork.has(draftId)
    const question = hasWork ? 'recent.deleteWorkQuestion' : 'recent.deleteQuestion'
    const confirmed = await workspace.dialogs.confirm(textOf(workspace, question, { name }), {
      title: textOf(workspace, 'recent.deleteTitle'),
      confirmLabel: textOf(workspace, 'recent.delete'),
      destructive: true,
    })
    if (!confirmed) return
    // This must come before the removal, as the work is looked up through the record in the list.
    if (hasWork) await forgetKeptWork(workspace, draftId)
    await removeDocument(workspace, id)
  })
}

/** Removes a document's local record and closes it. Its file on the device stays. */
export async function removeDocument(workspace: Workspace, id: string): Promise<void> {
  const { tab, draftId, record } = documentOf(workspace, id)
  // A draft or picture still being written checks this set, so it can't bring the entry back.
  workspace.deleted.add(draftId)
  try {
    if (tab) {
      stopFollowing(workspace, tab)
      await workOf(workspace, tab).saving
    }
    await forgetDraft(workspace, draftId)
  } catch (error) {
    // The document stays, so its drafts may be written again and its editor is followed anew.
    workspace.deleted.delete(draftId)
    if (tab) watchRevisions(workspace, tab)
    throw error
  }
  const { state } = workspace
  if (tab) await closeTab(workspace, tab.id, true)
  // Books are forgotten by size: with two entries of 5000 bytes, removing the first keeps the
  // book's data, and removing the second drops it.
  const size = record?.blob.size
  // The same book may stand in the list twice.
  const isGone = !state.records.some(({ format, blob }) => format === 'epub' && blob.size === size)
  if (record?.format === 'epub' && isGone) await (await import('@/readers/epub')).forgetBook(record.blob.size)
}

/** Acts on several documents of the recent list. */
export async function runBatchAction(
  workspace: Workspace,
  ids: readonly string[],
  action: 'remove' | 'share' | 'export',
): Promise<void> {
  const { state } = workspace
  if (state.opening || state.operation) return
  if (action === 'remove') {
    const question = textOf(workspace, 'recent.removeSeveral', { count: ids.length })
    const confirmLabel = textOf(workspace, 'recent.delete')
    if (!(await workspace.dialogs.confirm(question, { destructive: true, confirmLabel }))) return
  }
  await runFileOperation(workspace, async (signal) => {
    const files: FileToShare[] = []
    for (const id of ids) {
      // One after another: a failure ends the loop, and what was removed before it stays removed.
      // Nothing is shared or exported until every file is ready.
      if (action === 'remove') await removeDocument(workspace, id)
      else files.push(await fileOf(workspace, id))
    }
    if (action === 'share') await shareFiles(files, { signal })
    if (action !== 'export') return
    for (const { blob, fileName } of files) {
      // Cancelling gives up the rest: if the third of five is cancelled, two are delivered and the
      // last two aren't tried.
      if ((await deliverFile(blob, fileName, 'export', { signal })).status === 'cancelled') break
    }
  })
}

async function fileOf(workspace: Workspace, id: string): Promise<FileToShare> {
  const { tab, record } = documentOf(workspace, id)
  // An open editor gives its current content, with changes that no draft holds yet; otherwise the
  // stored bytes are used.
  const blob = tab?.editor ? await tab.editor.export() : record?.blob
  if (!blob) throw new AppFailure('recent.unreadable')
  return { blob, fileName: nameOfContent(tab?.fileName ?? record!.fileName, blob.type) }
}
