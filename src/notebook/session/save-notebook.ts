import { type KernelModule, OfficeKernelInstance, runOffPage } from '@/core/kernels'
import type { NotebookTexts } from '../model'

interface SaveRequest {
  readonly module: KernelModule
  readonly texts: NotebookTexts
}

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

const startWorker = () =>
  new Worker(new URL('./save-worker.ts', import.meta.url), { type: 'module', name: 'vornhall-notebook-save' })

/** Packs the notebook without holding up the page; where no worker starts, on the page itself. */
export const saveNotebookInWorker = (
  module: KernelModule,
  texts: NotebookTexts,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> => runOffPage(startWorker, saveNotebook, { module, texts }, signal)
