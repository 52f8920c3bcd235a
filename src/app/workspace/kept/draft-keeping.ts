import { contentTag } from '@/core/recovery'
import type { DraftRecord } from '../../host/draft-record'
import { deleteDraft, putDraft } from '../../host/draft-store'
import type { DocumentTab } from '../document-tab'
import { refreshPreview } from './document-previews'
import { nameOfContent } from '../formats/file-kinds'
import { keepComments, writtenComments } from './kept-comments'
import { noteDraft, operationsUntil } from './kept-operations'
import { forgetLostOriginal, keepRecord, noteLoaded, recordFields, updateRecord } from './recent-list'
import { findTab, formatRow, reportError, revisionOf, type Workspace, workOf } from '../workspace'

/** From a change to its draft. Documents that take long to write wait longer, so that typing stays smooth. */
const SAVE_DELAY = 400
const RETRY_DELAY = 5000
const LONGEST_DELAY = 10_000

/**
 * On phones every change goes into the draft by itself. On tablets most editors keep their work themselves, but that of
 * PDFs is the phone's.
 */
export function keepsEveryChange(workspace: Workspace, tab: DocumentTab): boolean {
  const isKept = workspace.state.phone || tab.format === 'pdf'
  return isKept && !!tab.editor && formatRow(workspace, tab.format).editable
}

/** Follows the revisions of a mounted editor, and writes drafts where they are kept. */
export function watchRevisions(workspace: Workspace, tab: DocumentTab): void {
  stopFollowing(workspace, tab)
  const { editor } = tab
  if (!editor) return
  const read = () => {
    const { dirty, revision } = editor.getState()
    // Restored work takes the place of the file, and may have the file's revision: nothing holds it yet.
    if (dirty && !tab.dirty && tab.revision === String(revision)) {
      tab.autosaveRevision = undefined
      tab.savedRevision = undefined
      tab.sourceSavedRevision = undefined
      tab.loaded = true
    }
    tab.dirty = dirty
    tab.revision = String(revision)
  }
  read()
  // A draft that was opened again holds this revision already.
  if (tab.autosavedAt !== undefined) tab.autosaveRevision ??= tab.revision
  workOf(workspace, tab).stopFollowing = editor.subscribe(() => {
    read()
    if (tab.revision !== tab.autosaveRevision) scheduleDraft(workspace, tab, SAVE_DELAY)
    if (keepsEveryChange(workspace, tab)) keepComments(workspace, tab)
  })
  if (tab.revision !== tab.autosaveRevision) scheduleDraft(workspace, tab, SAVE_DELAY)
}

export function stopFollowing(workspace: Workspace, tab: DocumentTab): void {
  const work = workOf(workspace, tab)
  work.stopFollowing?.()
  work.stopFollowing = undefined
  cancelTimer(workspace, tab)
}

function cancelTimer(workspace: Workspace, tab: DocumentTab): void {
  const work = workOf(workspace, tab)
  clearTimeout(work.timer)
  work.timer = undefined
}

/** A timer that runs already stays: otherwise nothing would be written while somebody types without a pause. */
function scheduleDraft(workspace: Workspace, tab: DocumentTab, delay: number): void {
  const work = workOf(workspace, tab)
  if (work.timer !== undefined || !keepsEveryChange(workspace, tab)) return
  work.timer = setTimeout(() => {
    work.timer = undefined
    void autosaveNow(workspace, tab)
  }, delay)
}

/** Writes the draft of a document that changed. Never runs twice at once for one document. */
export function autosaveNow(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const work = workOf(workspace, tab)
  if (work.saving) {
    work.saveAgain = true
    return work.saving
  }
  const start = performance.now()
  return (work.saving = saveDraft(workspace, tab).finally(() => {
    work.saving = undefined
    if (!findTab(workspace, tab.id)) return
    const wanted = work.saveAgain || revisionOf(tab.editor) !== tab.autosaveRevision
    work.saveAgain = false
    if (tab.autosaveStatus === 'error') scheduleDraft(workspace, tab, RETRY_DELAY)
    else if (wanted) {
      const took = performance.now() - start
      scheduleDraft(workspace, tab, Math.min(LONGEST_DELAY, Math.max(SAVE_DELAY, took * 3)))
    }
  }))
}

async function saveDraft(workspace: Workspace, tab: DocumentTab): Promise<void> {
  if (!keepsEveryChange(workspace, tab)) return
  const editor = tab.editor!
  try {
    await editor.ready()
  } catch {
    if (tab.editor !== editor) return
    // The editor says why it couldn't open the file. There is nothing to keep that the file doesn't have.
    tab.autosaveRevision = revisionOf(editor)
    return
  }
  const isAnotherTry = tab.autosaveStatus === 'error'
  try {
    noteLoaded(tab)
    const { dirty } = editor.getState()
    const revision = revisionOf(editor)!
    if (!dirty && revision === tab.autosaveRevision) {
      tab.autosaveStatus = 'saved'
      return
    }
    const ticket = workspace.writer.capture()
    tab.autosaveStatus = 'saving'
    // As long as nothing was changed, the file as it came is the best draft; once saved, the document is another one.
    const blob = dirty || !tab.source || tab.savedRevision !== undefined ? await editor.export() : tab.source
    await writeDraft(workspace, tab, blob, revision, ticket)
  } catch (error) {
    tab.autosaveStatus = 'error'
    console.warn('The draft could not be written and will be tried again.', error)
    // Trying again doesn't help until people have made room.
    const isFull = error instanceof DOMException && error.name === 'QuotaExceededError'
    if (!isFull || isAnotherTry) return
    reportError(workspace, error)
    workOf(workspace, tab).fullMessage = workspace.state.message
  }
}

/** Stores a document's bytes as its draft, unless newer ones are there. The ticket was taken before they were made. */
export async function writeDraft(
  workspace: Workspace,
  tab: DocumentTab,
  blob: Blob,
  revision: string,
  ticket: number,
): Promise<void> {
  const isGone = () => !findTab(workspace, tab.id) || workspace.deleted.has(tab.autosaveId)
  await workspace.writer.write(tab.id, ticket, async () => {
    await forgetLostOriginal(tab)
    if (isGone()) return false
    const record: DraftRecord = {
      id: tab.autosaveId,
      format: tab.format,
      fileName: nameOfContent(tab.fileName, blob.type),
      blob,
      savedAt: Date.now(),
      ...recordFields(tab),
      isDraft: tab.sourceSavedRevision !== revision,
      isInFile: tab.savedRevision === revision,
      operations: operationsUntil(workspace, tab.id, Number(revision)),
      comments: writtenComments(workspace, tab),
    }
    const [draftEtag] = await Promise.all([contentTag(blob).catch(() => undefined), putDraft(record)])
    if (workspace.deleted.has(record.id)) {
      await deleteDraft(record.id)
      return false
    }
    keepRecord(workspace, record)
    askToKeepStorage()
    workOf(workspace, tab).draftEtag = draftEtag
    tab.autosaveRevision = revision
    tab.autosavedAt = record.savedAt
    tab.sizeBytes = blob.size
    tab.isDraft = record.isDraft
    tab.autosaveStatus = 'saved'
    takeBackFullMessage(workspace, tab)
    // The window may have been wide before: what was kept there is older by now, and nobody should be asked to go back to it.
    if (workspace.state.phone) forgetUnsavedWork(workspace, tab)
    else noteDraft(workspace, tab.id).catch((error: unknown) => reportError(workspace, error))
    void refreshPreview(workspace, tab)
  })
}

/** There is room again. */
function takeBackFullMessage(workspace: Workspace, tab: DocumentTab): void {
  const work = workOf(workspace, tab)
  if (work.fullMessage && workspace.state.message === work.fullMessage) workspace.state.message = undefined
  work.fullMessage = undefined
}

/** Editors that keep snapshots for a crash drop them. */
export function forgetUnsavedWork(workspace: Workspace, tab: DocumentTab): void {
  const editor = workOf(workspace, tab).exposed as { readonly forgetUnsavedWork?: () => Promise<void> } | undefined
  void editor?.forgetUnsavedWork?.().catch((error: unknown) => reportError(workspace, error))
}

let asked = false

/** Browsers may throw a page's data away when the disk is full, unless the page asks them not to. */
function askToKeepStorage(): void {
  if (asked) return
  asked = true
  void navigator.storage?.persist?.()
}

/**
 * Writes the draft at once, with the tab's current name and delivery. A draft that holds the given revision keeps it,
 * whatever was changed since.
 */
export async function saveDraftNow(workspace: Workspace, tab: DocumentTab, kept?: string): Promise<void> {
  cancelTimer(workspace, tab)
  await workOf(workspace, tab).saving
  const { editor } = tab
  if (!editor || workspace.deleted.has(tab.autosaveId)) return
  const now = revisionOf(editor)!
  const revision = kept ?? now
  const record = workspace.state.records.find(({ id }) => id === tab.autosaveId)
  if (record && revision === tab.autosaveRevision) {
    await forgetLostOriginal(tab)
    const isDraft = tab.sourceSavedRevision !== revision
    const fileName = nameOfContent(tab.fileName, record.blob.type)
    const isInFile = tab.savedRevision === revision
    await updateRecord(workspace, tab.autosaveId, { ...recordFields(tab), fileName, isDraft, isInFile })
    tab.isDraft = isDraft
    return
  }
  const ticket = workspace.writer.capture()
  await writeDraft(workspace, tab, await editor.export(), now, ticket)
}

/** Writes every draft that is behind. */
export async function flushDrafts(workspace: Workspace): Promise<void> {
  const behind = workspace.state.tabs.filter(
    (tab) => keepsEveryChange(workspace, tab) && revisionOf(tab.editor) !== tab.autosaveRevision,
  )
  await Promise.all(
    behind.map(async (tab) => {
      cancelTimer(workspace, tab)
      await autosaveNow(workspace, tab)
      // Changes may have come while an earlier draft was being written.
      if (revisionOf(tab.editor) !== tab.autosaveRevision && tab.autosaveStatus !== 'error') {
        cancelTimer(workspace, tab)
        await autosaveNow(workspace, tab)
      }
    }),
  )
}
