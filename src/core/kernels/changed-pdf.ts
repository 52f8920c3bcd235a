import { loadKernelBesideScript } from './compile'
import { runOffPage } from './off-page'
import { type PdfChange, writeChangedPdf } from './pdf-file'

/** Large files and photos take seconds, in which the page lives on. */
export async function changePdf(change: PdfChange): Promise<Uint8Array<ArrayBuffer>> {
  const module = await loadKernelBesideScript('formats-kernel')
  const startWorker = () =>
    new Worker(new URL('./pdf-worker.ts', import.meta.url), { type: 'module', name: 'pdf-file' })
  return runOffPage(startWorker, writeChangedPdf, { ...change, module })
}
