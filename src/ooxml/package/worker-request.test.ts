/*
 * Checks how a request to a worker settles, and that the worker is ended on success and on failure
 * alike. A fake worker is given its events in advance and dispatches them once a message is
 * posted; with none, the request runs into its time limit or fails at posting.
 */
import { expect, it, test } from 'vitest'
import { runWorkerRequest } from './worker-request'

/** A worker that answers a message with these events, and tells whether it was ended. */
class FakeWorker extends EventTarget {
  isEnded = false

  constructor(private readonly answers: readonly Event[]) {
    super()
  }

  postMessage(message: unknown): void {
    // Stands for the error that a real worker throws at once when a message can't be cloned, as is
    // the case for functions.
    if (typeof message === 'function') throw new Error('can not be cloned')
    // Put off to a microtask, so answers arrive after `postMessage` has returned. They are
    // dispatched even after `terminate`, which is how the second reply in the first test gets to
    // the listener.
    queueMicrotask(() => this.answers.forEach((event) => this.dispatchEvent(event)))
  }

  terminate(): void {
    this.isEnded = true
  }
}

const reply = (data: unknown) => Object.assign(new Event('message'), { data })
/**
 * Details left out stay undefined, so `error({})` leads to the fallback text about the module
 * load.
 */
const error = (details: object) => Object.assign(new Event('error'), details)

it('gives the first reply and ends the worker', async () => {
  const worker = new FakeWorker([reply(1), reply(2)])
  expect(await runWorkerRequest(() => worker as unknown as Worker, 'x', undefined, { timeoutMs: 1000 })).toBe(1)
  expect(worker.isEnded).toBe(true)
})

// The first column is both the test's name and the text expected in the error. Rows with answers
// settle in a microtask, before the timer of 5 ms can fire; the row with no answers and the
// request "x" waits for it.
test.each([
  ['Parser error: bad · a.js · line 3', [error({ message: 'bad', filename: 'a.js', lineno: 3 })], 'x'],
  ['Parser error: module load failed (see worker console)', [error({})], 'x'],
  ['Parser error: reply could not be deserialized', [new Event('messageerror')], 'x'],
  ['Parser timed out after 5ms', [], 'x'],
  ['can not be cloned', [], () => {}],
])('%s', async (message, answers, request) => {
  const worker = new FakeWorker(answers)
  const answer = runWorkerRequest(() => worker as unknown as Worker, request, 'Parser', { timeoutMs: 5 })
  await expect(answer).rejects.toThrow(message)
  expect(worker.isEnded).toBe(true)
})

it('refuses a time limit that is none', async () => {
  const start = () => new FakeWorker([]) as unknown as Worker
  // The check throws inside the promise's executor, so it arrives as a rejection and not as an
  // exception of the call.
  await expect(runWorkerRequest(start, 'x', 'Parser', { timeoutMs: 0 })).rejects.toThrow(RangeError)
})
