import { type KernelModule, OfficeKernelInstance, runOffPage } from '@/core/kernels'
import type { HistoryTexts } from '../model'

/** A notebook on its way to the worker. Blobs cross without being copied, there and back. */
export interface SentNotebook extends HistoryTexts {
  readonly notebook: Blob
}

interface SaveRequest {
  readonly module: KernelModule
  readonly texts: SentNotebook
}

/** The notebook file. */
export async function saveNotebook({ module, texts }: SaveRequest): Promise<Blob> {
  const notebook = new Uint8Array(await texts.notebook.arrayBuffer())
  const kernel = await OfficeKernelInstance.create(module)
  try {
    kernel.request({ op: 'initSave', texts: { ...texts, notebook } })
    return new Blob([kernel.save()])
  } finally {
    kernel.close()
  }
}

const startWorker = () =>
  new Worker(new URL('./save-worker.ts', import.meta.url), { type: 'module', name: 'vornhall-notebook-save' })

/** Packs the notebook without holding up the page; where no worker starts, on the page itself. */
export const saveNotebookInWorker = (module: KernelModule, texts: SentNotebook, signal?: AbortSignal): Promise<Blob> =>
  runOffPage(startWorker, saveNotebook, { module, texts }, signal)
