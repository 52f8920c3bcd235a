/*
 * Tests how comment metadata and people are kept in step with a host's adapter, and how a host's
 * permissions limit the actions on comments. Promises that the tests settle by hand fix the order
 * of events, so that an answer arrives after the document has changed or while a write is under
 * way. Each collaboration runs in an effect scope of its own, which is stopped after the test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { computed, effectScope, shallowRef } from 'vue'
import type { WordComment } from '@/word/model'
import { type CommentCollaborationAdapter, useDocxCommentCollaboration } from './comment-collaboration'
import { resolveCommentPermissions } from './comment-permissions'

const thread = (id: string, more: Partial<WordComment> = {}): WordComment => ({
  id,
  author: 'ann',
  text: 'Why?',
  ...more,
})

/**
 * The promise runs its callback at once, so resolve is set before it is returned.
 */
function deferred<Value>() {
  let resolve!: (value: Value) => void
  const promise = new Promise<Value>((done) => (resolve = done))
  return { promise, resolve }
}

const scopes: ReturnType<typeof effectScope>[] = []
// The splice also empties the list, so no scope is stopped twice.
afterEach(() => scopes.splice(0).forEach((scope) => scope.stop()))

function open(adapter: Partial<CommentCollaborationAdapter>) {
  const documentId = shallowRef('one')
  const errors: unknown[] = []
  const scope = effectScope()
  scopes.push(scope)
  const collaboration = scope.run(() =>
    useDocxCommentCollaboration({
      // The adapter is defined only after the scope has run, so this function may be called only
      // later; during the setup it would throw.
      adapter: () => known,
      documentId: () => documentId.value,
      comments: () => [thread('t1'), thread('t2')],
      revisionAuthors: () => ['bob'],
      user: computed(() => ({ id: 'me', name: 'Me' })),
      reportError: (error) => errors.push(error),
    }),
  )!
  const known: CommentCollaborationAdapter = { getMetadata: async () => [], ...adapter }
  return { collaboration, documentId, errors }
}

test('an answer for a document that is no longer open is dropped', async () => {
  const answer = deferred<readonly { commentId: string; assigneeIds: readonly string[] }[]>()
  const { collaboration, documentId } = open({ getMetadata: () => answer.promise })
  const asked = collaboration.refreshCommentCollaboration()
  // The switch has to come between the question and its answer.
  documentId.value = 'two'
  answer.resolve([{ commentId: 't1', assigneeIds: ['ann'] }])
  await asked
  expect(collaboration.commentCollaborationMetadata.value.size).toBe(0)
})

test('what is written while the host is asked outlives its answer, and strangers’ threads are left out', async () => {
  const answer = deferred<readonly { commentId: string; assigneeIds: readonly string[] }[]>()
  const { collaboration } = open({ getMetadata: () => answer.promise, updateMetadata: async () => {} })
  const asked = collaboration.refreshCommentCollaboration()
  // The repeated name is deliberate: the expected list below has "bob" once.
  expect(await collaboration.updateCommentCollaborationMetadata('t1', { assigneeIds: ['bob', 'bob'] })).toBe(true)
  // Three cases in one answer: t1 was written meanwhile and keeps its "bob", t2 is taken over, and
  // "gone" is no thread of this document.
  answer.resolve([
    { commentId: 't1', assigneeIds: [] },
    { commentId: 't2', assigneeIds: ['ann'] },
    { commentId: 'gone', assigneeIds: ['ann'] },
  ])
  await asked
  const assignees = [...collaboration.commentCollaborationMetadata.value].map(([id, known]) => [id, known.assigneeIds])
  expect(assignees).toEqual([
    ['t1', ['bob']],
    ['t2', ['ann']],
  ])
})

test('a write that the host refuses is taken back and told; writes of a thread go one after the other', async () => {
  const sent: (readonly string[])[] = []
  const first = deferred<void>()
  // The first write hangs until the test lets it go, and the second fails.
  const updateMetadata = vi.fn(async ({ assigneeIds }: { assigneeIds: readonly string[] }) => {
    sent.push(assigneeIds)
    if (sent.length === 1) await first.promise
    else throw new Error('No room')
  })
  const { collaboration, errors } = open({ updateMetadata })
  const writes = [['ann'], ['bob']].map((assigneeIds) =>
    collaboration.updateCommentCollaborationMetadata('t1', { assigneeIds }),
  )
  // While the first write hangs, the second must not have been sent.
  await vi.waitFor(() => expect(sent).toEqual([['ann']]))
  first.resolve()
  expect(await Promise.all(writes)).toEqual([true, false])
  // Taken back to what the first write had stored, not to the state before both.
  expect(collaboration.commentCollaborationMetadata.value.get('t1')?.assigneeIds).toEqual(['ann'])
  expect(errors).toHaveLength(1)
})

test('people that the search doesn’t give are looked up by their ids', async () => {
  // Upper case tells the sources apart: "Ann" comes from the search, while "BOB", a revision
  // author, and "EVE", a mention, were looked up.
  const resolve = vi.fn(async (ids: readonly string[]) => ids.map((id) => ({ id, name: id.toUpperCase() })))
  const { collaboration } = open({
    getMetadata: async () => [{ commentId: 't1', mentionIds: ['eve'] }],
    people: { search: async () => [{ id: 'ann', name: 'Ann' }], resolve },
  })
  await collaboration.refreshCommentCollaboration()
  expect([...collaboration.commentPeople.value.values()].map(({ name }) => name)).toEqual(['Ann', 'BOB', 'EVE'])
})

test('a host takes permissions away, never gives any, and locks the comment that it fails for', () => {
  const reply = { id: 'r1', author: 'bob', text: 'So.' }
  const errors: unknown[] = []
  const { allows } = resolveCommentPermissions({
    // Bob's reply sits within the thread t1, so the hook is tried on a thread and on a reply.
    document: () => ({ comments: [thread('t1', { replies: [reply] }), thread('t2')], blocks: [] }) as never,
    hook: () => (context) => {
      if (context.commentId === 't2') throw new Error('Down')
      return { canDelete: false, canReply: true }
    },
    authorId: () => undefined,
    rangeOf: () => undefined,
    reportError: (error) => errors.push(error),
  })
  const actions = ['canEdit', 'canDelete', 'canReply', 'canResolve'] as const
  // The hook grants replying, yet r1 doesn't get it, as replies can't be replied to. It throws for
  // t2, which loses all actions, while an id that isn't in the document keeps all four.
  const allowed = ['t1', 'r1', 't2', 'unknown'].map((id) => actions.filter((action) => allows(id, action)).join(' '))
  expect(allowed).toEqual([
    'canEdit canReply canResolve',
    'canEdit canResolve',
    '',
    'canEdit canDelete canReply canResolve',
  ])
  // The exact number is left open, as several actions are asked for t2.
  expect(errors.length).toBeGreaterThan(0)
})
