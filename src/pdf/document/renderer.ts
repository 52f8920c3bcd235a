import type { PDFWorker } from 'pdfjs-dist'
import { pdfDataUrl } from 'virtual:pdf-data'

/** The library that draws and reads pages, fetched with the first PDF. */
export async function loadPdfRenderer(workerSrc?: string) {
  const library = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const { GlobalWorkerOptions: options } = library
  if (workerSrc) options.workerSrc = workerSrc
  else options.workerSrc ||= (await import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url')).default
  return library
}

type PdfRenderer = Awaited<ReturnType<typeof loadPdfRenderer>>

let ready: { readonly worker: PDFWorker; readonly address: string } | undefined

/** Lets the worker of the next document load ahead: it takes longer than reading most files. */
export async function preparePdfWorker(): Promise<void> {
  const { PDFWorker, GlobalWorkerOptions } = await loadPdfRenderer()
  if (ready) return
  ready = { worker: new PDFWorker(), address: GlobalWorkerOptions.workerSrc }
  // Whoever takes it hears of a failure.
  ready.worker.promise.catch(() => {})
}

/** A worker for one document. Whoever takes it destroys it. */
export function takePdfWorker({ PDFWorker, GlobalWorkerOptions }: PdfRenderer): PDFWorker {
  const { worker, address } = ready ?? {}
  ready = undefined
  if (worker && address === GlobalWorkerOptions.workerSrc) return worker
  worker?.destroy()
  return new PDFWorker()
}

/** Where the library finds what only some documents need. A host may have `wasmUrl`, the decoders, elsewhere. */
export const pdfDataAddresses = {
  cMapUrl: `${pdfDataUrl}cmaps/`,
  cMapPacked: true,
  standardFontDataUrl: `${pdfDataUrl}standard_fonts/`,
  wasmUrl: `${pdfDataUrl}wasm/`,
  iccUrl: `${pdfDataUrl}iccs/`,
}
