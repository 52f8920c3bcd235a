/*
 * Checks each change to a thread of comments against the stored items and their permissions, and
 * passes it to the host's write function as one add, update or delete. Every operation reads the
 * store afresh and returns what write returns, or undefined when nothing was written. Permissions
 * refuse only when they are exactly false; a missing one allows.
 */
import { threadRootOf } from './comment'
import type { CommentItem } from './comment'
import { normalizeCommentText } from './mentions'
import type { MentionRange } from './rich-text'
import type { CommentParagraph } from './rich-text'

type Body = readonly CommentParagraph[]
type StoredComment = Pick<
  CommentItem,
  'id' | 'parentId' | 'text' | 'done' | 'canEdit' | 'canDelete' | 'canReply' | 'canResolve'
>

export type CommentWrite =
  | {
      readonly type: 'add'
      readonly text: string
      readonly mentions: readonly MentionRange[]
      readonly parentId?: string
      readonly body?: Body
    }
  | {
      readonly type: 'update'
      readonly id: string
      readonly text: string
      readonly done: boolean
      readonly body?: Body
    }
  | { readonly type: 'delete'; readonly id: string; readonly ids: readonly string[] }

export interface CommentPort<Result> {
  read(): readonly StoredComment[]
  write(change: CommentWrite): Result
  canAdd?(): boolean
}

/**
 * Turns what people do in the comments panel into writes on a host's own store, by the panel's rules. What they don't
 * allow writes nothing.
 */
export function createCommentThreadOperations<Result>({ read, write, canAdd }: CommentPort<Result>) {
  // Item and root come from the same read, which lets update compare them by identity.
  const find = (id: string) => {
    const items = read()
    const item = items.find((candidate) => candidate.id === id)
    const root = item && threadRootOf(item, items)
    return item && root ? { item, root } : undefined
  }
  return {
    /** An answer to an answer joins the thread. */
    add(text: string, parentId?: string, body?: Body, mentions?: readonly MentionRange[]): Result | undefined {
      if (canAdd?.() === false) return undefined
      const normalized = normalizeCommentText(text, mentions)
      if (!normalized.text) return undefined
      const parent = parentId === undefined ? undefined : find(parentId)
      if (parentId !== undefined) {
        // An unknown parent, a finished thread or one closed to answers refuses the answer; the
        // root decides, whichever comment was answered.
        if (!parent || parent.root.done || parent.root.canReply === false) return undefined
      }
      return write({ type: 'add', ...normalized, ...(parent && { parentId: parent.root.id }), ...(body && { body }) })
    },
    update(id: string, text: string, done: boolean, body?: Body): Result | undefined {
      const found = find(id)
      if (!found) return undefined
      const { item, root } = found
      const trimmed = text.trim()
      // An empty text or a missing right to edit keeps the stored text, while a change of done in
      // the same call can still go through.
      const newText = item.canEdit !== false && trimmed ? trimmed : item.text
      const wasDone = !!root.done
      // Only the root carries the state of the thread; for an answer the root's present state is
      // written, whatever was asked.
      const isDone = item === root && root.canResolve !== false ? done : wasDone
      const newBody = item.canEdit !== false && trimmed && text !== item.text ? body : undefined
      if (newText === item.text && isDone === wasDone && !newBody) return undefined
      return write({ type: 'update', id, text: newText, done: isDone, ...(newBody && { body: newBody }) })
    },
    remove(id: string): Result | undefined {
      const items = read()
      if (!items.some((item) => item.id === id)) return undefined
      const ids = new Set([id])
      // Repeats until a pass finds nothing new, since an answer may be listed before its parent.
      // With c answering b and b answering a, listed as c, b, a, removing a finds b in the first
      // pass and c in the second.
      for (let size = 0; size < ids.size;) {
        size = ids.size
        for (const item of items) if (item.parentId !== undefined && ids.has(item.parentId)) ids.add(item.id)
      }
      const removed = items.filter((item) => ids.has(item.id))
      // One comment that can't be deleted keeps everything below the removed one too, so no answer
      // loses its parent.
      if (removed.some(({ canDelete }) => canDelete === false)) return undefined
      return write({ type: 'delete', id, ids: removed.map((item) => item.id) })
    },
  }
}
