/*
 * Checks how the transport queues, batches, repeats and rejects submissions, with small adapters
 * made by hand in place of a service. Adapters whose promises stay pending keep calls in flight,
 * so that these can be counted or retired midway. Sending waits for a timer, so `nextTurn` has to
 * pass before the recorded calls mean anything.
 */
import { expect, test, vi } from 'vitest'
import type { SharedTransaction, Submission, SubmissionReply } from '@/core/collaboration'
import { SubmissionTransport } from './submission-transport'

const submission = (id: string, baseRevision = 0): Submission => ({
  transaction: { id, baseRevision },
  transactionId: id,
  scopes: [],
  blockIds: [],
  exclusive: false,
  baseRevision,
})
const accepted: SubmissionReply = { acknowledged: true, revision: 1 }
const nextTurn = () => new Promise((resolve) => setTimeout(resolve))

test.each([
  ['a service that takes batches gets up to 32 at once', true, [32, 1]],
  ['another one gets four, and the next when one is answered', false, [1, 1, 1, 1]],
])('%s', async (_, takesBatches, sizes) => {
  const calls: number[] = []
  const call = (size: number) => void calls.push(size)
  const transport = new SubmissionTransport<SharedTransaction>({
    submit: () => new Promise(() => call(1)),
    ...(takesBatches && { submitBatch: (batch) => new Promise(() => call(batch.length)) }),
  })
  // With batches, 33 entries split into 32 and 1, and the single one goes through `submit`.
  // Without them, four pending calls reach the limit and 29 entries stay queued.
  for (let index = 0; index < 33; index++) void transport.submit(submission(`t${index}`))
  await nextTurn()
  expect(calls).toEqual(sizes)
})

test('what may have arrived is sent again as it was, and what never left as it is by now', async () => {
  const submit = vi.fn<(given: Submission) => Promise<SubmissionReply>>(() => new Promise(() => {}))
  const transport = new SubmissionTransport<SharedTransaction>({ submit })
  const send = (id: string, baseRevision: number) => transport.submit(submission(id, baseRevision)).catch(String)
  const first = send('sent', 1)
  await nextTurn()
  const queued = send('queued', 1)
  // Only `sent` has left by now, so only its first form is remembered, and `reset` keeps that.
  // This is why it goes out again with revision 1, while `queued` takes revision 2.
  transport.reset()
  expect(await Promise.all([first, queued])).toEqual(Array(2).fill('Error: Collaboration transport retired'))
  void send('sent', 2)
  void send('queued', 2)
  await nextTurn()
  const sent = submit.mock.calls.map(([given]) => [given.transactionId, given.baseRevision])
  expect(sent).toEqual([
    ['sent', 1],
    ['sent', 1],
    ['queued', 2],
  ])
})

test('nobody waits for an answer that can no longer come', async () => {
  const submitBatch = vi.fn(() => Promise.resolve([accepted]))
  const transport = new SubmissionTransport<SharedTransaction>({ submit: () => new Promise(() => {}), submitBatch })
  // Both travel in one batch, and its single reply can't be matched to two entries, so both are
  // rejected.
  const failures = ['a', 'b'].map((id) => transport.submit(submission(id)).catch(String))
  expect(await Promise.all(failures)).toEqual(Array(2).fill('Error: Invalid collaboration batch result count'))
  const settled = transport.submit(submission('c')).catch(String)
  transport.forget('c')
  expect(await settled).toBe('Error: Collaboration submission settled')
  transport.close()
  expect(await transport.submit(submission('d')).catch(String)).toBe('Error: Collaboration transport is closed')
})
