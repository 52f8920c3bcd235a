/*
 * Checks kernel loading in a real page and in a module worker, which must both give the same
 * proof. The worker gets one message: null makes it load the kernel by itself, a compiled module
 * makes it run that one.
 */
import { pinnedKernel } from 'virtual:kernels'
import { expect, test } from 'vitest'
import { compileKernelModule } from './compile'
import { loadSoundAndChangedKernel } from './loading.fixture'

const proof = { answer: { value: 'sound' }, refusal: expect.stringContaining('SHA-256 mismatch') }

function askWorker(message: unknown): Promise<unknown> {
  const worker = new Worker(new URL('./loading-worker.fixture.ts', import.meta.url), { type: 'module' })
  const answer = new Promise((resolve, reject) => {
    worker.addEventListener('message', ({ data }) => resolve(data))
    worker.addEventListener('error', (event) => reject(new Error(event.message)))
  })
  worker.postMessage(message)
  // Ends the worker on success and on failure alike, so none is left running after its test.
  return answer.finally(() => worker.terminate())
}

test('the page runs a sound kernel and refuses a changed one', async () => {
  expect(await loadSoundAndChangedKernel()).toEqual(proof)
})

test('a worker runs a sound kernel and refuses a changed one', async () => {
  expect(await askWorker(null)).toEqual(proof)
})

test('a module compiled on the page runs in a worker', async () => {
  const { url, digest } = (await pinnedKernel('echo-kernel'))!
  expect(await askWorker(await compileKernelModule(url, digest))).toEqual({ value: 'posted' })
})
