/*
 * Opens a presentation from a Blob through a worker, so that the page needn't hold the whole file.
 * A question gets a number and waits in a map until the answer with that number settles it. The
 * first question hands over the module and the file and brings back the document; later ones read
 * resources. Closing ends the worker and rejects whatever still waits, so callers have to dispose
 * a deck they no longer need.
 */
import { editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import { loadKernel } from '@/core/kernels'
import type { PptxDocument, PptxRenderAnswer, PptxResource } from '../../model'
import type { KernelChoice } from '../kernel'
import type { GiantAnswer, GiantMessage, GiantQuestion } from './giant-worker'

/** Larger files are never held whole; they can be read and shown, but not changed. */
export const LARGEST_HELD = 704_643_072

/** A presentation that stays in its file: a thread of its own reads what is asked for. */
export interface GiantDeck {
  readonly file: Blob
  readonly document: PptxDocument
  readResource(request: { readonly sourcePath: string; readonly relId: string }): Promise<PptxResource | null>
  dispose(): void
}

export async function openGiantDeck(file: Blob, id: string, { signal }: KernelChoice = {}): Promise<GiantDeck> {
  throwIfEditorTaskAborted(signal)
  const module = await loadKernel('pptx-blob-kernel')
  // The signal may have aborted while the module was loading. A listener added later wouldn't hear
  // of that, so it is checked before a worker is started.
  throwIfEditorTaskAborted(signal)
  const worker = new Worker(new URL('./giant-worker.ts', import.meta.url), { type: 'module', name: 'giant-worker' })
  const waiting = new Map<number, { resolve(value: unknown): void; reject(reason: Error): void }>()
  let count = 0
  let isClosed = false

  // Questions asked after this reject at once. A second call does no harm, as nothing waits any
  // more.
  function close(reason: Error) {
    isClosed = true
    worker.terminate()
    for (const { reject } of waiting.values()) reject(reason)
    waiting.clear()
  }
  worker.onerror = (event) => {
    // An error event belongs to no numbered question, so it ends the deck and all that wait.
    event.preventDefault()
    close(new Error(event.message || 'The presentation can no longer be read.'))
  }
  worker.onmessage = ({ data }: MessageEvent<GiantAnswer>) => {
    const caller = waiting.get(data.id)
    waiting.delete(data.id)
    if ('error' in data) caller?.reject(new Error(data.error))
    else caller?.resolve(data.value)
  }
  const ask = <Answer>(question: GiantQuestion) =>
    new Promise<Answer>((resolve, reject) => {
      if (isClosed) return reject(new Error('The presentation is closed.'))
      const number = count++
      waiting.set(number, { resolve: resolve as (value: unknown) => void, reject })
      worker.postMessage({ id: number, ...question } satisfies GiantMessage)
    })

  const abort = () => close(editorTaskAbortError(signal!) as Error)
  signal?.addEventListener('abort', abort, { once: true })
  try {
    const { model } = await ask<PptxRenderAnswer>({ module, file })
    return {
      file,
      document: { ...model, id },
      readResource: (request) =>
        ask<PptxResource | null>({ request: { op: 'readResource', acceptSourceRange: true, ...request } }),
      dispose: () => close(new Error('The presentation is closed.')),
    }
  } catch (error) {
    close(error instanceof Error ? error : new Error(String(error)))
    throw error
  } finally {
    // The signal governs opening alone: once the deck is returned, an abort no longer closes it.
    signal?.removeEventListener('abort', abort)
  }
}
