import { runningSaves } from '@/core/host'
import { until } from '@/ui/base'
import { saveActiveDocument } from './delivery'
import type { DocumentTab } from './document-tab'
import { keepsEveryChange, stopFollowing } from './kept/draft-keeping'
import { findTab, HOME, reportError, revisionOf, textOf, type Workspace, workOf } from './workspace'

/** Whether the editor has changes that no file holds. Where every change goes into the draft by itself, that is as good. */
export function hasUnsafeChanges(workspace: Workspace, tab: DocumentTab): boolean {
  if (!tab.editor?.getState().dirty) return false
  const revision = revisionOf(tab.editor)
  return revision !== tab.savedRevision && !(keepsEveryChange(workspace, tab) && revision === tab.autosaveRevision)
}

/** A file that takes longer to write, in milliseconds, lets nobody wait who only wants to close. */
const LONGEST_SAVE = 20_000

/** Whether the document may go: its changes were saved, or somebody gives them up. */
export async function settleChanges(workspace: Workspace, tab: DocumentTab): Promise<boolean> {
  const { state } = workspace
  const saves = runningSaves()
  if (saves || state.operation) {
    // The file that is being written may hold them.
    await Promise.race([saves, new Promise((resolve) => setTimeout(resolve, LONGEST_SAVE))])
    await until(() => !state.operation)
    if (!hasUnsafeChanges(workspace, tab)) return true
  }
  const answer = await workspace.dialogs.choice(textOf(workspace, 'close.question', { name: tab.fileName }), {
    title: textOf(workspace, 'close.title'),
    confirmLabel: textOf(workspace, 'more.save'),
    otherLabel: textOf(workspace, 'close.discard'),
  })
  if (answer !== 'main') return answer === 'other'
  state.activeId = tab.id
  await saveActiveDocument(workspace)
  // Saving may have failed, which was said, or been cancelled: a draft alone isn't what was asked for.
  return !tab.editor?.getState().dirty || revisionOf(tab.editor) === tab.savedRevision
}

/** Editors that keep snapshots for a crash drop them: whoever closes a document has decided about its changes. */
function forgetUnsavedWork(workspace: Workspace, tab: DocumentTab): void {
  const editor = workOf(workspace, tab).exposed as { readonly forgetUnsavedWork?: () => Promise<void> } | undefined
  void editor?.forgetUnsavedWork?.().catch((error: unknown) => reportError(workspace, error))
}

/** Closes a document; asks first when work would be lost, unless `force` is set. */
export async function closeTab(workspace: Workspace, id: string, force = false): Promise<void> {
  const { state } = workspace
  const asked = findTab(workspace, id)
  if (!asked) return
  if (!force && hasUnsafeChanges(workspace, asked)) {
    const work = workOf(workspace, asked)
    if (work.isClosing) return
    work.isClosing = true
    try {
      if (!(await settleChanges(workspace, asked))) return
    } finally {
      work.isClosing = false
    }
  }
  const index = state.tabs.findIndex((tab) => tab.id === id)
  const tab = state.tabs[index]
  if (!tab) return
  stopFollowing(workspace, tab)
  forgetUnsavedWork(workspace, tab)
  workspace.registry.unmount(id)
  workspace.work.get(id)?.releaseDraft?.()
  workspace.work.delete(id)
  state.tabs = state.tabs.toSpliced(index, 1)
  if (state.activeId === id) state.activeId = (state.tabs[index] ?? state.tabs.at(-1))?.id ?? HOME
}
