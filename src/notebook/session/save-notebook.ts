import { editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import { type KernelModule, OfficeKernelInstance } from '@/core/kernels'
import type { NotebookTexts } from '../model'

export interface SaveRequest {
  readonly module: KernelModule
  readonly texts: NotebookTexts
}

export type SaveReply = { readonly bytes: Uint8Array<ArrayBuffer> } | { readonly error: string }

/** The bytes of a notebook file. */
export async function saveNotebook({ module, texts }: SaveRequest): Promise<Uint8Array<ArrayBuffer>> {
  const kernel = await OfficeKernelInstance.create(module)
  try {
    kernel.request({ op: 'initSave', texts })
    return kernel.save()
  } finally {
    kernel.close()
  }
}

function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') return undefined
  try {
    return new Worker(new URL('./save-worker.ts', import.meta.url), { type: 'module', name: 'vornhall-notebook-save' })
  } catch {
    return undefined
  }
}

/** Packs the notebook without holding up the page; where there are no workers, on the page itself. */
export async function saveNotebookInWorker(
  module: KernelModule,
  texts: NotebookTexts,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  throwIfEditorTaskAborted(signal)
  const request: SaveRequest = { module, texts }
  const worker = startWorker()
  if (!worker) return saveNotebook(request)
  let abort = () => {}
  try {
    return await new Promise((resolve, reject) => {
      abort = () => reject(editorTaskAbortError(signal!))
      signal?.addEventListener('abort', abort)
      worker.addEventListener('message', ({ data }: MessageEvent<SaveReply>) => {
        if ('bytes' in data) resolve(data.bytes)
        else reject(new Error(data.error || 'Notebook save failed.'))
      })
      worker.addEventListener('error', (event) => {
        event.preventDefault()
        reject(new Error(event.message || 'Notebook save worker failed.'))
      })
      worker.postMessage(request)
    })
  } finally {
    signal?.removeEventListener('abort', abort)
    worker.terminate()
  }
}
