import { throwIfAborted, WordEditorError } from '@/word/model'
import type { CatchUpRequest, CatchUpResult, CatchUpValue } from './catch-up'

/** Brings a base to the latest revision in a thread of its own, so that joining a long session doesn't stop the page. */
export async function catchUpInWorker(request: CatchUpRequest, signal?: AbortSignal): Promise<CatchUpValue> {
  const operation = 'Word catch-up'
  throwIfAborted(signal, operation)
  const worker = new Worker(new URL('./catch-up-worker.ts', import.meta.url), {
    type: 'module',
    name: 'catch-up-worker',
  })
  try {
    const { outcome } = await new Promise<CatchUpResult>((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(new WordEditorError('Aborted', `${operation} was aborted.`)))
      worker.onerror = ({ message }) => reject(new WordEditorError('WorkerFailed', message || 'The worker failed.'))
      worker.onmessage = ({ data }: MessageEvent<CatchUpResult>) => resolve(data)
      worker.postMessage(request)
    })
    if (outcome.ok) return outcome.value
    throw new WordEditorError('ReplayFailed', outcome.reason)
  } finally {
    worker.terminate()
  }
}
