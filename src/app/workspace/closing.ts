import { nextTick } from 'vue'
import { runningSaves } from '@/core/host'
import { until } from '@/ui/base'
import type { UnsentComment } from '@/ui/canvas'
import { saveActiveDocument } from './delivery'
import type { DocumentTab } from './document-tab'
import { forgetUnsavedWork, keepsEveryChange, stopFollowing } from './kept/draft-keeping'
import { forgetComments } from './kept/kept-comments'
import { findTab, HOME, reportError, revisionOf, textOf, type Workspace, workOf } from './workspace'

/** Whether the editor has changes that no file holds. Where every change goes into the draft by itself, that is as good. */
export function hasUnsafeChanges(workspace: Workspace, tab: DocumentTab): boolean {
  if (!tab.editor?.getState().dirty) return false
  const revision = revisionOf(tab.editor)
  return revision !== tab.savedRevision && !(keepsEveryChange(workspace, tab) && revision === tab.autosaveRevision)
}

/** What somebody has written in comments and not sent: neither file nor draft holds it. */
function unsentComments(workspace: Workspace, tab: DocumentTab): readonly UnsentComment[] {
  const editor = workOf(workspace, tab).exposed as { unsentComments?(): readonly UnsentComment[] } | undefined
  return editor?.unsentComments?.() ?? []
}

export const hasUnsentComments = (workspace: Workspace, tab: DocumentTab): boolean =>
  unsentComments(workspace, tab).length > 0

/** Whoever is done with a document is also done with the comments that stand in their fields. */
export async function sendComments(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const tried = new Set<string>()
  // The fields may be others after each of them.
  for (;;) {
    const next = unsentComments(workspace, tab).find(({ send, draft }) => send && !tried.has(JSON.stringify(draft)))
    if (!next) return
    tried.add(JSON.stringify(next.draft))
    await next.send!()
    await nextTick()
  }
}

/** In characters: enough to know it again. */
const LONGEST_QUOTE = 120

/** Whether the document may go with the comments that nobody has sent. */
export async function settleComments(workspace: Workspace, tab: DocumentTab): Promise<boolean> {
  const comments = unsentComments(workspace, tab)
  if (comments.length === 0) return true
  const text = comments
    .map(({ text: one }) => (one.length > LONGEST_QUOTE ? `${one.slice(0, LONGEST_QUOTE).trimEnd()}…` : one))
    .join('” · “')
  const isGivenUp = await workspace.dialogs.confirm(textOf(workspace, 'close.comment', { name: tab.fileName, text }), {
    title: textOf(workspace, 'close.commentTitle'),
    confirmLabel: textOf(workspace, 'close.discardComment'),
    destructive: true,
  })
  if (isGivenUp) {
    await forgetComments(workspace, tab)
    return true
  }
  workspace.state.activeId = tab.id
  await nextTick()
  // Who types on goes on with the comment.
  comments[0]!.resume?.()
  return false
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

/** Ends a change that is still being made, such as words in a cell. False when the document refuses it, and says why. */
async function endTyping(workspace: Workspace, tab: DocumentTab): Promise<boolean> {
  const editor = workOf(workspace, tab).exposed as { settleEditing?(): unknown } | undefined
  try {
    if ((await editor?.settleEditing?.()) !== false) return true
  } catch (error) {
    // An editor that fails can still be closed.
    reportError(workspace, error)
    return true
  }
  workspace.state.activeId = tab.id
  return false
}

/** Closes a document; asks first when work would be lost, unless `force` is set. */
export async function closeTab(workspace: Workspace, id: string, force = false): Promise<void> {
  const { state } = workspace
  const asked = findTab(workspace, id)
  if (!asked || (!force && !(await endTyping(workspace, asked)))) return
  if (!force && (hasUnsafeChanges(workspace, asked) || hasUnsentComments(workspace, asked))) {
    const work = workOf(workspace, asked)
    if (work.isClosing) return
    work.isClosing = true
    try {
      if (!(await settleComments(workspace, asked))) return
      if (hasUnsafeChanges(workspace, asked) && !(await settleChanges(workspace, asked))) return
    } finally {
      work.isClosing = false
    }
  }
  const index = state.tabs.findIndex((tab) => tab.id === id)
  const tab = state.tabs[index]
  if (!tab) return
  stopFollowing(workspace, tab)
  // Whoever closes a document has decided about its changes.
  forgetUnsavedWork(workspace, tab)
  workspace.registry.unmount(id)
  workspace.work.get(id)?.releaseDraft?.()
  workspace.work.delete(id)
  state.tabs = state.tabs.toSpliced(index, 1)
  if (state.activeId === id) state.activeId = (state.tabs[index] ?? state.tabs.at(-1))?.id ?? HOME
}
