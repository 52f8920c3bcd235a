import type { DocumentTab } from '../document-tab'
import { type Workspace, workOf } from '../workspace'
import { updateRecord } from './recent-list'

/*
 * Where every change goes into the draft by itself, so does what somebody has written in comments and not sent: the
 * document doesn't hold it.
 */

interface CommentedEditor {
  readonly writtenComments?: () => readonly unknown[]
  readonly restoreComments?: (written: readonly unknown[]) => void
  /** Nothing of the document may stay where others can read it. */
  readonly isSecret?: () => boolean
}

/** Milliseconds from a letter to its draft. */
const DELAY = 400

const editorOf = (workspace: Workspace, tab: DocumentTab) => (workOf(workspace, tab).exposed ?? {}) as CommentedEditor

/** Plain values. */
export function writtenComments(workspace: Workspace, tab: DocumentTab): readonly unknown[] {
  const { toRestore } = workOf(workspace, tab)
  if (toRestore) return toRestore
  const { isSecret, writtenComments: written } = editorOf(workspace, tab)
  return isSecret?.() ? [] : (written?.() ?? [])
}

/** To be called whenever something may have been written. */
export function keepComments(workspace: Workspace, tab: DocumentTab): void {
  const work = workOf(workspace, tab)
  const now = () => JSON.stringify(writtenComments(workspace, tab))
  if (work.commentTimer !== undefined || now() === (work.keptComments ?? '[]')) return
  work.commentTimer = setTimeout(() => {
    work.commentTimer = undefined
    if (!work.exposed) return
    const comments = writtenComments(workspace, tab)
    work.keptComments = JSON.stringify(comments)
    updateRecord(workspace, tab.autosaveId, { comments }).catch((error: unknown) => {
      work.keptComments = undefined
      console.warn('Comments could not be kept and will be tried again.', error)
    })
  }, DELAY)
}

/** Somebody has given them up. */
export async function forgetComments(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const work = workOf(workspace, tab)
  clearTimeout(work.commentTimer)
  if (work.keptComments) await updateRecord(workspace, tab.autosaveId, { comments: [] })
}

/** Puts what was kept back into the fields of an editor that has just been mounted. */
export async function restoreComments(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const work = workOf(workspace, tab)
  if (!work.toRestore) return
  try {
    await tab.editor?.ready()
  } catch {
    // The editor says why it couldn't open the file.
    return
  }
  const comments = work.toRestore
  work.toRestore = undefined
  if (comments) editorOf(workspace, tab).restoreComments?.(comments)
}
