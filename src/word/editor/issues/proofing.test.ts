/*
 * Drives the proofing composable with fake timers and a provider whose promises the test settles
 * by hand. It follows the pause before a check, the dropping of an outdated answer, a failure, a
 * document whose revision repeats, and the removal of the provider. Requests are collected in
 * order, so their index tells which check is meant.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowReactive, shallowRef } from 'vue'
import { createBlankDocument, type ParagraphBlock } from '@/word/model'
import { type ProofingIssue, type SpellcheckProvider, type SpellcheckRequest, useDocxProofing } from './proofing'

afterEach(() => void vi.useRealTimers())

/**
 * Builds a new document object on each call, which is what sets off the watcher, even if the
 * revision is the same.
 */
const stateOf = (revision: number, text: string) => {
  const children = [{ id: 't', type: 'text' as const, text, format: {} }]
  const paragraph: ParagraphBlock = { id: 'p', type: 'paragraph', format: {}, children }
  return { revision, document: { ...createBlankDocument('a'), blocks: [paragraph] } }
}
const mistake: ProofingIssue = { id: '1', type: 'spelling', message: 'teh', blockId: 'p', start: 0, end: 3 }

test('the text is checked when people pause, and what came too late says nothing', async () => {
  vi.useFakeTimers()
  const requests: {
    request: SpellcheckRequest
    answer: (found: ProofingIssue[]) => void
    fail: (error: Error) => void
  }[] = []
  const spellcheckProvider: SpellcheckProvider = {
    check: (request) => new Promise((answer, fail) => requests.push({ request, answer, fail })),
  }
  const snapshot = shallowRef(stateOf(1, 'teh one'))
  const props = shallowReactive<{ spellcheckProvider?: SpellcheckProvider }>({ spellcheckProvider })
  const reportFailure = vi.fn()
  const scope = effectScope()
  const proofing = scope.run(() =>
    useDocxProofing({ snapshot, props, tr: (key: string) => key, reportFailure } as never),
  )!
  // Watchers run after the current tick, so the wait makes sure that the old check is stopped and
  // the new timer set.
  const type = async (revision: number, text: string) => {
    snapshot.value = stateOf(revision, text)
    await nextTick()
  }
  // The first timer would fire at 350. The edit at 300 restarts it, so at 600 nothing has been
  // sent, though `isProofing` is already true; 50 more complete the pause.
  await vi.advanceTimersByTimeAsync(300)
  await type(2, 'teh ones')
  await vi.advanceTimersByTimeAsync(300)
  expect([requests.length, proofing.isProofing.value]).toEqual([0, true])
  await vi.advanceTimersByTimeAsync(50)
  expect(requests[0]!.request).toMatchObject({ revision: 2, paragraphs: [{ id: 'p', text: 'teh ones' }] })

  await type(3, 'teh once')
  // This answer belongs to revision 2, whose signal the edit has aborted, so the mistake must not
  // show up.
  requests[0]!.answer([mistake])
  await vi.advanceTimersByTimeAsync(350)
  expect([requests[0]!.request.signal.aborted, proofing.proofingIssues.value]).toEqual([true, []])
  requests[1]!.answer([mistake])
  await vi.advanceTimersByTimeAsync(0)
  expect([proofing.proofingIssues.value, proofing.isProofing.value]).toEqual([[mistake], false])

  // Checks the unchanged text again by hand, after the same pause; the earlier findings are
  // cleared at once.
  proofing.checkProofing()
  await vi.advanceTimersByTimeAsync(350)
  requests[2]!.fail(new Error('offline'))
  await vi.advanceTimersByTimeAsync(0)
  expect([proofing.proofingError.value, proofing.isProofing.value, reportFailure.mock.calls.length]).toEqual([
    'offline',
    false,
    1,
  ])
  // Another document begins to count anew.
  await type(3, 'another')
  await vi.advanceTimersByTimeAsync(350)
  expect(requests[3]!.request.paragraphs).toEqual([{ id: 'p', text: 'another' }])

  // Without a provider the watcher still runs: it clears the "offline" error and sets no timer.
  props.spellcheckProvider = undefined
  await nextTick()
  expect([proofing.proofingError.value, proofing.isProofing.value]).toEqual(['', false])
  scope.stop()
})
