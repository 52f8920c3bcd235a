/*
 * Finds what a change did to comment threads by comparing the documents before and after it, and
 * reports it as events. Threads of the old document are walked first, for removals, edits and lost
 * or regained anchors, then those that are new. The commands don't drive the comparison; they only
 * help to tell why something happened. Unchanged parts are recognized by reference, so a document
 * must be changed by replacing objects, not by mutating them.
 */
import type { CommentReply, WordComment } from '../records/annotation'
import type { TableRow, WordBlock } from '../records/block'
import type { DocxCommand } from '../commands'
import type { WordDocument } from '../records/document'
import type { TextRange } from '../records/position'
import { collectCommentAnchors, type CommentAnchorage } from '../text/selection'
import { stableStringify } from '../stable-json'
import { walkInlineNodes } from '../text/walk'

/** What a change did to comments, found by comparing the documents before and after it. */
export interface CommentLifecycleEvent {
  /** The transaction that did it. */
  readonly transactionId: string
  /**
   * Equals commentId unless the event is about a reply.
   */
  readonly threadId: string
  /** The thread, or the reply that it's about. */
  readonly commentId: string
  readonly externalId?: string
  readonly action:
    | 'added'
    | 'restored'
    | 'replied'
    | 'edited'
    | 'resolved'
    | 'reopened'
    | 'deleted'
    | 'withdrawn'
    | 'detached'
    | 'reattached'
  /**
   * The last three values occur only on "detached".
   */
  readonly reason: 'command' | 'history' | 'revisionAccepted' | 'revisionRejected' | 'anchoredContentDeleted'
  /** On "detached": whether the thread is gone, not just its place in the text. */
  readonly removed?: boolean
  /**
   * Set when a thread is withdrawn, deleted or detached.
   */
  readonly previousRange?: TextRange
  /**
   * Set when a thread is added, restored or reattached.
   */
  readonly range?: TextRange
}

type Anchors = ReadonlyMap<string, CommentAnchorage>

export interface CommentLifecycleOptions {
  readonly transactionId: string
  /** The change is a step of undo or redo. */
  readonly history?: boolean
  /**
   * Replaces the default collection from the blocks. Called at most once for each of the two
   * documents, and not at all when no range has to be looked up.
   */
  readonly anchors?: (document: WordDocument) => Anchors
}

export function commentLifecycle(
  previous: WordDocument,
  next: WordDocument,
  commands: readonly DocxCommand[],
  { transactionId, history = false, anchors = ({ blocks }) => collectCommentAnchors(blocks) }: CommentLifecycleOptions,
): CommentLifecycleEvent[] {
  if (previous.comments.length === 0 && next.comments.length === 0) return []
  const blocksChanged = previous.blocks !== next.blocks
  // Compares only the ids in changed blocks, which spares typing in a long document the full
  // collection of anchors.
  const anchorsChanged = blocksChanged && hasOtherAnchors(previous.blocks, next.blocks)
  if (previous.comments === next.comments && !anchorsChanged) return []

  const has = (type: DocxCommand['type']) => commands.some((command) => command.type === type)
  // A restore counts as history even when the caller doesn't say so.
  const isHistory = history || has('document.restore')
  const reason = isHistory ? 'history' : 'command'
  // Used for threads that lost their place without a delete command. Accepting wins if the
  // commands hold both kinds.
  const detachReason = has('revision.accept')
    ? 'revisionAccepted'
    : has('revision.reject')
      ? 'revisionRejected'
      : 'anchoredContentDeleted'
  const deleted = new Set(commands.flatMap((command) => (command.type === 'comment.delete' ? [command.commentId] : [])))
  const deletesAll = has('comment.deleteAll')

  const before = lazyAnchors(previous, anchors)
  const after = lazyAnchors(next, anchors)
  const nextThreads = new Map(next.comments.map((thread) => [thread.id, thread]))
  const previousIds = new Set(previous.comments.map((thread) => thread.id))
  const events: CommentLifecycleEvent[] = []

  for (const thread of previous.comments) {
    const current = nextThreads.get(thread.id)
    const add = (
      event: Omit<CommentLifecycleEvent, 'transactionId' | 'threadId' | 'commentId' | 'externalId'>,
      commentId = thread.id,
    ) => {
      const { externalId } = current ?? thread
      const external = externalId !== undefined && { externalId }
      events.push({ transactionId, threadId: thread.id, commentId, ...external, ...event })
    }
    // Anchors are collected only if the change may have moved or removed them; otherwise the range
    // stored on the thread has to do.
    const looksUp = anchorsChanged || (!current && blocksChanged)
    const previousRange = (looksUp ? before().get(thread.id)?.range : undefined) ?? thread.range
    // History is asked first: a thread that undo takes away is "withdrawn", whatever the commands
    // say. One that vanished without a delete command went along with its text.
    if (!current) {
      if (isHistory) add({ action: 'withdrawn', reason, previousRange })
      else if (deletesAll || deleted.has(thread.id)) add({ action: 'deleted', reason, previousRange })
      else add({ action: 'detached', reason: detachReason, removed: true, previousRange })
      continue
    }
    compareReplies(thread, current, isHistory, (action, id) => add({ action, reason }, id))
    // The tests are independent, so one change can report a thread as both edited and resolved.
    if (current !== thread) {
      const isEdited = isOtherMessage(thread, current) || differs(thread.suggestion, current.suggestion)
      if (isEdited) add({ action: 'edited', reason })
      if (current.resolved !== thread.resolved) add({ action: current.resolved ? 'resolved' : 'reopened', reason })
    }
    // Only threads that both documents hold get here. What follows is about their place in the
    // text.
    if (!anchorsChanged) continue
    // A thread that had no anchor before and has none now yields no event.
    const [had, range] = [before().has(thread.id), after().get(thread.id)?.range]
    if (had && !range) {
      add({ action: 'detached', reason: isHistory ? 'history' : detachReason, removed: false, previousRange })
    } else if (!had && range) add({ action: 'reattached', reason, range })
  }
  for (const thread of next.comments) {
    if (previousIds.has(thread.id)) continue
    // The anchor's place wins over the stored range, which may not match the new blocks.
    const range = (blocksChanged ? after().get(thread.id)?.range : undefined) ?? thread.range
    const { id, externalId } = thread
    const action = isHistory ? 'restored' : 'added'
    const external = externalId !== undefined && { externalId }
    events.push({ transactionId, threadId: id, commentId: id, ...external, action, reason, range })
  }
  return events
}

/**
 * Collects on the first call and then keeps the result, so that the loops can ask for each thread.
 */
function lazyAnchors(document: WordDocument, collect: (document: WordDocument) => Anchors): () => Anchors {
  let anchors: Anchors | undefined
  return () => (anchors ??= collect(document))
}

/**
 * The reference is tested first because serializing costs more. A new object that serializes alike
 * is no difference.
 */
const differs = (a: unknown, b: unknown) => a !== b && stableStringify(a) !== stableStringify(b)
const isOtherMessage = (a: CommentReply, b: CommentReply) => a.text !== b.text || differs(a.body, b.body)

/**
 * Reports replies through the caller's `add`, with the reply's id in place of the thread's.
 * Replies that went or changed come first, new ones after them.
 */
function compareReplies(
  thread: WordComment,
  current: WordComment,
  isHistory: boolean,
  add: (action: CommentLifecycleEvent['action'], id: string) => void,
): void {
  if (thread.replies === current.replies) return
  const replies = new Map(current.replies?.map((reply) => [reply.id, reply]))
  const known = new Set(thread.replies?.map((reply) => reply.id))
  for (const reply of thread.replies ?? []) {
    const now = replies.get(reply.id)
    if (!now) add(isHistory ? 'withdrawn' : 'deleted', reply.id)
    else if (now !== reply) {
      if (isOtherMessage(reply, now)) add('edited', reply.id)
      // A missing flag counts as not resolved, so going from undefined to false is no event.
      if (Boolean(now.resolved) !== Boolean(reply.resolved)) add(now.resolved ? 'resolved' : 'reopened', reply.id)
    }
  }
  for (const reply of current.replies ?? []) {
    if (!known.has(reply.id)) add(isHistory ? 'restored' : 'replied', reply.id)
  }
}

/** Whether the blocks that aren't shared hold anchors of other comments than before. Walks only those blocks. */
function hasOtherAnchors(previous: readonly WordBlock[], next: readonly WordBlock[]): boolean {
  // These hold ids, not places: an anchor that only moves within the changed blocks leaves both
  // sets equal.
  const [old, now] = [new Set<string>(), new Set<string>()]
  const collect = (block: WordBlock | undefined, ids: Set<string>) => {
    if (!block) return
    walkInlineNodes([block], (node) => {
      if (node.type === 'commentAnchor') ids.add(node.commentId)
    })
  }
  const blocksOf = (row: TableRow | undefined) => row?.cells.flatMap((cell) => cell.blocks) ?? []
  const compare = (a: readonly WordBlock[], b: readonly WordBlock[]) =>
    forEachDifference(a, b, (before, after) => {
      // The same table on both sides is compared row by row, so that one edited cell doesn't cause
      // a walk through the whole table.
      if (before?.type === 'table' && after?.type === 'table' && before.id === after.id) {
        forEachDifference(before.rows, after.rows, (oldRow, newRow) => compare(blocksOf(oldRow), blocksOf(newRow)))
      } else {
        collect(before, old)
        collect(after, now)
      }
    })
  compare(previous, next)
  // With equal sizes, one missing id proves a difference: {a, b} against {a, c} lacks b.
  return old.size !== now.size || [...old].some((id) => !now.has(id))
}

/** Visits the items between the start and the end that two lists share, paired by their place. */
function forEachDifference<Item>(
  a: readonly Item[],
  b: readonly Item[],
  visit: (a: Item | undefined, b: Item | undefined) => void,
): void {
  if (a === b) return
  let start = 0
  // From [p, q, r] to [p, s, t, r], the start becomes 1 and the ends 2 and 3, so the visits are
  // (q, s) and (undefined, t).
  while (start < a.length && start < b.length && a[start] === b[start]) start++
  let [endA, endB] = [a.length, b.length]
  // Stopping at `start` keeps an item from counting in both the shared start and the shared end,
  // as in [x] against [x, x].
  while (endA > start && endB > start && a[endA - 1] === b[endB - 1]) {
    endA--
    endB--
  }
  for (let i = start; i < Math.max(endA, endB); i++) visit(i < endA ? a[i] : undefined, i < endB ? b[i] : undefined)
}
