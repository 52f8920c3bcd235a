import type { PDFWorker } from 'pdfjs-dist'
import { pdfDataUrl } from 'virtual:pdf-data'

/** The library that draws and reads pages, fetched with the first PDF. */
export async function loadPdfRenderer(workerSrc?: string) {
  const library = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const { GlobalWorkerOptions: options } = library
  if (workerSrc) options.workerSrc = workerSrc
  else options.workerSrc ||= await (workerScript ??= holdWorkerScript())
  return library
}

let workerScript: Promise<string> | undefined

/** Once a worker couldn't load its script, the library opens nothing more. So the page holds the script for all of them. */
async function holdWorkerScript(): Promise<string> {
  try {
    const { default: address } = await import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url')
    // Pages of devices can't fetch their own files, and need no connection. The development server adds imports to the
    // script that only work at its own address.
    if (!location.protocol.startsWith('http') || import.meta.hot) return address
    const response = await fetch(address).catch(() => undefined)
    // Said as the browser says it of other parts that can't be loaded.
    if (!response?.ok) throw new TypeError(`Failed to fetch dynamically imported module: ${address}`)
    return URL.createObjectURL(new Blob([await response.arrayBuffer()], { type: 'text/javascript' }))
  } catch (error) {
    workerScript = undefined
    throw error
  }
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
