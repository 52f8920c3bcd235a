/*
 * Works out what may be done with a thread or a reply by joining fixed limits with the answer of
 * the host's hook. `allows` goes through `commentActions`, which finds the comment by its id, to
 * `actionsFor`, which gathers author, zone and range for the hook. The document and the hook are
 * fetched at each call and no answer is kept, so a change of either counts at the next question.
 */
import type { CommentReply, TextRange, WordComment, WordDocument } from '@/word/model'
import { paragraphOrder, positionOrder } from './positions'

export interface CommentPermissions {
  readonly canEdit: boolean
  readonly canDelete: boolean
  readonly canReply: boolean
  readonly canResolve: boolean
}

/** The comment that a host decides about. */
export interface CommentPermissionContext {
  readonly commentId: string
  readonly isReply: boolean
  readonly threadId: string
  readonly author: string
  readonly authorId?: string
  readonly externalId?: string
  readonly threadResolved: boolean
  readonly resolved: boolean
  /** The zone that the thread begins in. */
  readonly zoneId?: string
  readonly range?: TextRange
}

/** Only an explicit false takes a permission away. */
export type CommentPermissionHook = (
  context: CommentPermissionContext,
) => Partial<CommentPermissions> | null | undefined

export interface CommentPermissionOptions {
  readonly document: () => WordDocument
  readonly hook: () => CommentPermissionHook | undefined
  readonly authorId: (author: string) => string | undefined
  readonly rangeOf: (thread: WordComment) => TextRange | undefined
  readonly reportError?: (error: unknown) => void
}

const ALL: CommentPermissions = { canEdit: true, canDelete: true, canReply: true, canResolve: true }
const NONE: CommentPermissions = { canEdit: false, canDelete: false, canReply: false, canResolve: false }

export function resolveCommentPermissions({
  document,
  hook,
  authorId,
  rangeOf,
  reportError,
}: CommentPermissionOptions) {
  function zoneOf(range: TextRange | undefined): string | undefined {
    if (!range) return undefined
    const { zones = [], blocks } = document()
    if (zones.length === 0) return undefined
    const compare = positionOrder(paragraphOrder({ blocks }))
    // Only the beginning of the range counts. A zone that has both a start and an end is compared
    // by position, with both ends belonging to it; another goes by its list of blocks. Where zones
    // overlap, the first in the list wins.
    return zones.find(({ blockIds, start, end }) =>
      start && end
        ? compare(start, range.anchor) <= 0 && compare(range.anchor, end) <= 0
        : blockIds.includes(range.anchor.blockId),
    )?.id
  }
  /** What may be done with a thread, or with one of its answers. */
  function actionsFor(thread: WordComment, reply?: CommentReply): CommentPermissions {
    // An answer can't be answered itself; beyond that everything is open until the hook narrows
    // it. Without a hook this is already the result.
    const base = reply ? { ...ALL, canReply: false } : ALL
    const decide = hook()
    if (!decide) return base
    const { author, id: commentId, resolved } = reply ?? thread
    const [actor, range] = [authorId(author), rangeOf(thread)]
    const zoneId = zoneOf(range)
    try {
      const answer = decide({
        commentId,
        isReply: reply !== undefined,
        threadId: thread.id,
        author,
        ...(actor !== undefined && { authorId: actor }),
        ...(thread.externalId !== undefined && { externalId: thread.externalId }),
        threadResolved: thread.resolved === true,
        resolved: resolved === true,
        ...(zoneId !== undefined && { zoneId }),
        ...(range && { range }),
      })
      // The hook can only take away. An answer with nothing but a false `canEdit` leaves deleting
      // and resolving as they were, no answer leaves the base whole, and a true `canReply` doesn't
      // open a reply for replies.
      return {
        canEdit: base.canEdit && answer?.canEdit !== false,
        canDelete: base.canDelete && answer?.canDelete !== false,
        canReply: base.canReply && answer?.canReply !== false,
        canResolve: base.canResolve && answer?.canResolve !== false,
      }
    } catch (error) {
      // A hook that throws has decided nothing, so the comment gets no permission at all instead
      // of those that the host may have wanted to withhold.
      reportError?.(error)
      return NONE
    }
  }
  function commentActions(commentId: string): CommentPermissions {
    for (const thread of document().comments) {
      if (thread.id === commentId) return actionsFor(thread)
      const reply = thread.replies?.find(({ id }) => id === commentId)
      if (reply) return actionsFor(thread, reply)
    }
    return ALL
  }
  return {
    actionsFor,
    commentActions,
    allows: (commentId: string, action: keyof CommentPermissions) => commentActions(commentId)[action],
  }
}
