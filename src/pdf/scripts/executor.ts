/*
 * Runs a document's scripts away from the page, where an endless loop can be cut off from outside.
 * A request goes to a fresh worker, and whichever comes first of answer, error or time limit ends
 * it.
 */
import type { PdfScriptReply, PdfScriptRequest } from './messages'

export type PdfScriptExecutor = (request: PdfScriptRequest) => Promise<PdfScriptReply>

const formScriptWorker = () => new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'worker' })

/** Runs each request in a worker of its own, which ends with its answer or after the time limit in milliseconds. */
export function createPdfScriptExecutor(timeLimit = 5000, createWorker: () => Worker = formScriptWorker) {
  // NaN fails the first test; an infinite delay would make the timer fire at once.
  if (!(timeLimit > 0 && Number.isFinite(timeLimit))) throw new Error('Script timeout must be positive and finite')
  const execute: PdfScriptExecutor = (request) =>
    new Promise((resolve, reject) => {
      const worker = createWorker()
      const end = () => {
        clearTimeout(timer)
        worker.terminate()
      }
      const fail = (error: unknown) => {
        end()
        reject(error instanceof Error ? error : new Error(String(error)))
      }
      const timer = setTimeout(() => fail(new Error('PDF script execution timed out')), timeLimit)
      // A reply with `error` in it resolves too; the caller has to look.
      worker.addEventListener('message', ({ data }: MessageEvent<PdfScriptReply>) => {
        end()
        resolve(data)
      })
      worker.addEventListener('error', ({ message }) => fail(new Error(message || 'The PDF script worker failed.')))
      try {
        // A request that can't be cloned throws here; without the catch the worker would live on
        // until the time limit.
        worker.postMessage(request)
      } catch (error) {
        fail(error)
      }
    })
  return execute
}
