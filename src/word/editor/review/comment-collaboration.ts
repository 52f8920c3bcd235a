/*
 * Mirrors what a host knows about comment threads and their people in two shallow refs, and passes
 * changes, events and mention lookups to it. Work starts from `scope()`, which fixes adapter,
 * document and person; when one of them differs, its next call empties both refs and cancels
 * outdated calls. Host calls go through the task runner, which drops an answer once its
 * `isCurrent` fails. A refresh loads thread records first and then the people they name. Updates
 * of one thread queue up, show their record before the host answers and take it back on failure,
 * while a refresh leaves such records alone.
 */
import { type ComputedRef, onScopeDispose, shallowRef, type ShallowRef, watch } from 'vue'
import type { WordComment } from '@/word/model'
import type { DocxUser } from '../editor-props'

export interface CommentPerson {
  readonly id: string
  readonly name: string
  readonly initials?: string
  readonly avatarUrl?: string
  /** "agent" for an automated author. */
  readonly kind?: string
}

/** What a host keeps about a thread beside the document. It may add fields of its own. */
export interface CommentCollaborationMetadata {
  readonly commentId: string
  readonly mentionIds: readonly string[]
  readonly assigneeIds: readonly string[]
  readonly unreadByActorIds: readonly string[]
  readonly [field: string]: unknown
}
type PersonLists = 'mentionIds' | 'assigneeIds' | 'unreadByActorIds'

/** "collapsed" without text, "missing" when the place is gone. */
export type CommentAnchorStatus = 'valid' | 'collapsed' | 'missing'

export interface CommentCollaborationEvent {
  readonly type:
    | 'comment-added'
    | 'comment-replied'
    | 'comment-edited'
    | 'comment-resolved'
    | 'comment-reopened'
    | 'comment-deleted'
    | 'comment-assigned'
    | 'comment-read'
  readonly commentId: string
  readonly parentId?: string
  readonly text?: string
  readonly mentionIds?: readonly string[]
  readonly assigneeIds?: readonly string[]
  readonly anchorStatus: CommentAnchorStatus
}

interface Place {
  readonly documentId: string
  readonly format: 'docx'
  readonly actor: DocxUser
}

/** A host's service for people, assignments and notifications around comments. */
export interface CommentCollaborationAdapter {
  /**
   * The answer may leave out threads and lists: `keep` turns a missing list into an empty one, and
   * a thread without a record simply has no entry.
   */
  getMetadata(
    request: Place & { readonly commentIds: readonly string[] },
    signal: AbortSignal,
  ): Promise<readonly (Partial<CommentCollaborationMetadata> & { readonly commentId: string })[]>
  /**
   * Gets the whole merged record with its place, not just the lists that changed.
   */
  updateMetadata?(record: CommentCollaborationMetadata & Place, signal: AbortSignal): Promise<unknown>
  notify?(event: CommentCollaborationEvent & Place, signal: AbortSignal): Promise<unknown>
  /** The people that a text speaks to. */
  resolveMentions?(text: string, signal: AbortSignal): Promise<readonly string[]>
  readonly people?: {
    search(query: string, signal: AbortSignal): Promise<readonly CommentPerson[]>
    resolve?(ids: readonly string[], signal: AbortSignal): Promise<readonly CommentPerson[]>
  }
}

/** What a call was made for. Answers count only while it's still the same. */
export interface CommentCollaborationScope {
  readonly adapter: CommentCollaborationAdapter | undefined
  readonly documentId: string
  readonly actor: DocxUser
  isCurrent(): boolean
}

/**
 * The flag tells a dropped call from one that the host answered with `undefined`, which
 * `updateMetadata` and `notify` may do.
 */
type Call<Value> = { readonly completed: true; readonly value: Value } | { readonly completed: false }

/** Runs calls to a host. What comes back after the document, the host or the person has changed is dropped. */
export function createStaleAwareTaskRunner() {
  const running = new Map<AbortController, () => boolean>()
  let isDisposed = false
  return {
    async run<Value>(isCurrent: () => boolean, task: (signal: AbortSignal) => Promise<Value>): Promise<Call<Value>> {
      // A call that is outdated from the start never reaches the host.
      if (isDisposed || !isCurrent()) return { completed: false }
      const controller = new AbortController()
      const { signal } = controller
      running.set(controller, isCurrent)
      const isStale = () => isDisposed || signal.aborted || !isCurrent()
      // Settles on abort by itself, so a host that ignores the signal can't keep the caller
      // waiting.
      const aborted = new Promise<Call<Value>>((done) => {
        signal.addEventListener('abort', () => done({ completed: false }), { once: true })
      })
      try {
        // Staleness is checked again on arrival, because the scope may have changed without
        // `cancelStale` having run. A late error then counts as a dropped call and isn't thrown.
        const answered = task(signal).then(
          (value): Call<Value> => (isStale() ? { completed: false } : { completed: true, value }),
          (error: unknown): Call<Value> => {
            if (isStale()) return { completed: false }
            throw error
          },
        )
        return await Promise.race([answered, aborted])
      } finally {
        running.delete(controller)
      }
    },
    cancelStale() {
      for (const [controller, isCurrent] of running) if (!isCurrent()) controller.abort()
    },
    dispose() {
      isDisposed = true
      for (const controller of running.keys()) controller.abort()
    },
  }
}

const unique = (ids: readonly string[] | undefined): readonly string[] => [...new Set(ids)]
/**
 * Gives a record the shape that the other functions rely on: three lists without duplicates.
 * `['a', 'a']` becomes `['a']` and a missing list becomes `[]`, while the host's own fields pass
 * through.
 */
const keep = (
  record: Partial<CommentCollaborationMetadata> & { readonly commentId: string },
): CommentCollaborationMetadata => ({
  ...record,
  mentionIds: unique(record.mentionIds),
  assigneeIds: unique(record.assigneeIds),
  unreadByActorIds: unique(record.unreadByActorIds),
})

export interface CommentCollaborationPorts {
  /**
   * Compared by identity, so a freshly built adapter object starts a new scope and empties the
   * records, even if it does the same as the last one.
   */
  readonly adapter: () => CommentCollaborationAdapter | undefined
  readonly documentId: () => string
  readonly comments: () => readonly WordComment[]
  /** Authors of tracked changes, whose names a host may know too. */
  readonly revisionAuthors: () => readonly string[]
  readonly user: ComputedRef<DocxUser>
  readonly reportError: (error: unknown) => void
}

export interface DocxCommentCollaboration {
  /** By the thread's id. */
  readonly commentCollaborationMetadata: ShallowRef<ReadonlyMap<string, CommentCollaborationMetadata>>
  readonly commentPeople: ShallowRef<ReadonlyMap<string, CommentPerson>>
  commentCollaborationScope(): CommentCollaborationScope
  /** Asks the host now, and again whenever document, host, person or threads change. */
  watchScope(): void
  refreshCommentCollaboration(): Promise<void>
  /** Answers whether the host took it. */
  updateCommentCollaborationMetadata(
    threadId: string,
    change: Partial<Pick<CommentCollaborationMetadata, PersonLists>>,
  ): Promise<boolean>
  notifyCommentCollaboration(event: CommentCollaborationEvent): void
  /** Nothing when the answer came too late. */
  mentionsIn(text: string): Promise<readonly string[] | undefined>
  forgetThread(threadId: string): void
}

/** Keeps people and what a host knows about threads in step with it. Its failures never change the document. */
export function useDocxCommentCollaboration(ports: CommentCollaborationPorts): DocxCommentCollaboration {
  const metadata = shallowRef<ReadonlyMap<string, CommentCollaborationMetadata>>(new Map())
  const people = shallowRef<ReadonlyMap<string, CommentPerson>>(new Map())
  const calls = createStaleAwareTaskRunner()
  // The last queued write of each thread, which the next one waits for.
  const writes = new Map<string, Promise<unknown>>()
  // How many updates of a thread haven't finished, queued ones included. `refresh` reads it to
  // know which records it must not overwrite.
  const waiting = new Map<string, number>()
  let isDisposed = false
  let newestRefresh = 0
  let lastScope: CommentCollaborationScope | undefined

  // The id wins over the name, so `{ id: 'u1', name: 'A' }` and `{ id: 'u1', name: 'B' }` are the
  // same person and a renaming keeps the scope.
  const actorKey = (user: DocxUser) => user.id ?? user.name ?? ''
  // Returns the last scope while it still holds. Otherwise it makes a new one and clears
  // everything that belonged to the old, so even a plain lookup can empty both refs. Callers take
  // it once and keep it across their awaits, which lets them notice a change.
  function scope(): CommentCollaborationScope {
    if (lastScope?.isCurrent()) return lastScope
    const [adapter, documentId, actor] = [ports.adapter(), ports.documentId(), { ...ports.user.value }]
    lastScope = {
      adapter,
      documentId,
      actor,
      isCurrent: () =>
        !isDisposed &&
        adapter === ports.adapter() &&
        documentId === ports.documentId() &&
        actorKey(actor) === actorKey(ports.user.value),
    }
    metadata.value = new Map()
    people.value = new Map()
    waiting.clear()
    calls.cancelStale()
    return lastScope
  }
  const placeOf = ({ documentId, actor }: CommentCollaborationScope): Place => ({
    documentId,
    format: 'docx',
    actor: { ...actor },
  })
  const report = ({ isCurrent }: CommentCollaborationScope, error: unknown) => {
    if (isCurrent()) ports.reportError(error)
  }
  // Replaces the map instead of changing it, since a shallow ref only reacts to a new value.
  // `refresh` also needs its earlier map untouched for comparison.
  function put(threadId: string, record: CommentCollaborationMetadata | undefined) {
    const next = new Map(metadata.value)
    if (record) next.set(threadId, record)
    else next.delete(threadId)
    metadata.value = next
  }

  async function write(
    own: CommentCollaborationScope,
    threadId: string,
    change: Partial<Pick<CommentCollaborationMetadata, PersonLists>>,
  ): Promise<boolean> {
    // A write also becomes outdated when its thread is deleted, even while it waits in the queue.
    const isCurrent = () => own.isCurrent() && ports.comments().some(({ id }) => id === threadId)
    if (!isCurrent()) return false
    const before = metadata.value.get(threadId)
    // Built from the record as it is at this turn, so a queued change of assignees keeps the
    // mentions that the write before it has set.
    const record = keep({ ...before, ...change, commentId: threadId })
    put(threadId, record)
    try {
      const sent = await calls.run(isCurrent, (signal) =>
        own.adapter!.updateMetadata!({ ...record, ...placeOf(own) }, signal),
      )
      return sent.completed
    } catch (error) {
      // Only this very record is taken back. If a refresh or `forgetThread` has replaced it,
      // restoring `before` would bring back older data. Without an earlier record the entry is
      // removed.
      if (metadata.value.get(threadId) === record) put(threadId, before)
      report(own, error)
      return false
    }
  }

  // Starts from the people that the search returns and asks `resolve` just for ids still unknown:
  // with `a` found and `a` and `b` needed, it asks for `b`. `undefined` means outdated, while an
  // empty map is a real answer that may replace the old people.
  async function knownPeople(own: CommentCollaborationScope, isCurrent: () => boolean) {
    const provider = own.adapter?.people
    if (!provider) return new Map<string, CommentPerson>()
    const found = await calls.run(isCurrent, (signal) => provider.search('', signal))
    if (!found.completed) return undefined
    const known = new Map(found.value.map((person) => [person.id, person]))
    const ids = new Set<string>(authorIds())
    for (const { mentionIds, assigneeIds, unreadByActorIds } of metadata.value.values()) {
      for (const id of [...mentionIds, ...assigneeIds, ...unreadByActorIds]) ids.add(id)
    }
    const missing = [...ids].filter((id) => !known.has(id))
    if (missing.length === 0 || !provider.resolve) return known
    const resolved = await calls.run(isCurrent, (signal) => provider.resolve!(missing, signal))
    if (!resolved.completed) return undefined
    for (const person of resolved.value) known.set(person.id, person)
    return known
  }
  // Sorted and without duplicates, so that reordering comments or a second reply by the same
  // author doesn't start another refresh. The current user is left out by id and by name.
  function authorIds(): readonly string[] {
    if (!ports.adapter()?.people?.resolve) return []
    const { id, name } = ports.user.value
    const authors = ports
      .comments()
      .flatMap((thread) => [thread.author, ...(thread.replies ?? []).map(({ author }) => author)])
    return [...new Set([...authors, ...ports.revisionAuthors()])]
      .filter((author) => author !== '' && author !== id && author !== name)
      .sort()
  }

  async function refresh() {
    // Raised before `cancelStale`, so that an earlier refresh no longer counts as current and its
    // call is aborted.
    const number = ++newestRefresh
    const own = scope()
    const isCurrent = () => number === newestRefresh && own.isCurrent()
    calls.cancelStale()
    if (!own.adapter) {
      // Assigned only when there is something to clear, as a new empty map would set off watchers
      // for nothing.
      if (metadata.value.size > 0) metadata.value = new Map()
      if (people.value.size > 0) people.value = new Map()
      return
    }
    try {
      // Taken before the host is asked. A write under way now may be finished when the answer
      // comes, with its record equal to the one in `before`; then only `busy` tells that the
      // answer may be older than the write.
      const [before, busy] = [metadata.value, new Set(waiting.keys())]
      const commentIds = ports.comments().map(({ id }) => id)
      const answer = await calls.run(isCurrent, (signal) =>
        own.adapter!.getMetadata({ ...placeOf(own), commentIds }, signal),
      )
      if (!answer.completed) return
      const told = new Map(answer.value.map((record) => [record.commentId, keep(record)]))
      const next = new Map<string, CommentCollaborationMetadata>()
      // Goes through the threads of this moment and not `commentIds`, so one deleted during the
      // call drops out.
      for (const { id } of ports.comments()) {
        const local = metadata.value.get(id)
        // What was written here meanwhile is newer than the answer.
        const record = busy.has(id) || waiting.has(id) || local !== before.get(id) ? local : told.get(id)
        if (record) next.set(id, record)
      }
      metadata.value = next
      // Has to follow the new metadata, because the ids to look up are read from it.
      const known = await knownPeople(own, isCurrent)
      if (known && isCurrent()) people.value = known
    } catch (error) {
      if (isCurrent()) ports.reportError(error)
    }
  }

  // Binds the lifetime to the surrounding effect scope, so this has to be called inside one, such
  // as a component's setup.
  onScopeDispose(() => {
    isDisposed = true
    calls.dispose()
  })

  return {
    commentCollaborationMetadata: metadata,
    commentPeople: people,
    commentCollaborationScope: scope,
    watchScope() {
      // Joined into one string because `watch` compares by identity: a new array would look like a
      // change each time, even with the same ids.
      const threadIds = () =>
        ports
          .comments()
          .map(({ id }) => id)
          .join('\n')
      watch(
        [
          ports.adapter,
          ports.documentId,
          () => actorKey(ports.user.value),
          () => (ports.adapter() ? threadIds() : ''),
          () => authorIds().join('\n'),
        ],
        () => void refresh(),
        { immediate: true },
      )
    },
    refreshCommentCollaboration: refresh,
    async updateCommentCollaborationMetadata(threadId, change) {
      const own = scope()
      if (!own.adapter?.updateMetadata) return false
      // Counted before the first await, so a refresh that starts while this update is still queued
      // already sees it.
      waiting.set(threadId, (waiting.get(threadId) ?? 0) + 1)
      // One after the other, so that none overtakes an earlier one.
      const turn = (writes.get(threadId) ?? Promise.resolve()).then(() => write(own, threadId, change))
      writes.set(threadId, turn)
      try {
        return await turn
      } finally {
        const left = (waiting.get(threadId) ?? 1) - 1
        if (left > 0) waiting.set(threadId, left)
        else waiting.delete(threadId)
        // A later update may have queued behind this one, and its entry must stay for the next to
        // wait on.
        if (writes.get(threadId) === turn) writes.delete(threadId)
      }
    },
    notifyCommentCollaboration(event) {
      const own = scope()
      if (!own.adapter?.notify) return
      // The lists are copied so that the host and the caller don't share arrays. The place comes
      // after the event's fields and wins over equal names.
      const copy = {
        ...event,
        ...placeOf(own),
        ...(event.mentionIds && { mentionIds: [...event.mentionIds] }),
        ...(event.assigneeIds && { assigneeIds: [...event.assigneeIds] }),
      }
      calls
        .run(own.isCurrent, (signal) => own.adapter!.notify!(copy, signal))
        .catch((error: unknown) => report(own, error))
    },
    async mentionsIn(text) {
      const own = scope()
      // An empty list means that nobody is mentioned or that the lookup failed, so a caller can go
      // on; `undefined` means that its scope has passed.
      if (!own.adapter?.resolveMentions) return own.isCurrent() ? [] : undefined
      try {
        const answer = await calls.run(own.isCurrent, (signal) => own.adapter!.resolveMentions!(text, signal))
        return answer.completed ? unique(answer.value) : undefined
      } catch (error) {
        report(own, error)
        return own.isCurrent() ? [] : undefined
      }
    },
    forgetThread(threadId) {
      // The check avoids a new map, and with it a reaction, for a thread without a record.
      if (metadata.value.has(threadId)) put(threadId, undefined)
    },
  }
}
