import { pdfDataUrl } from 'virtual:pdf-data'

/** The library that draws and reads pages, fetched with the first PDF. */
export async function loadPdfRenderer(workerSrc?: string) {
  const library = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const { GlobalWorkerOptions: options } = library
  if (workerSrc) options.workerSrc = workerSrc
  else options.workerSrc ||= (await import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url')).default
  return library
}

/** Where the library finds what only some documents need. A host may have `wasmUrl`, the decoders, elsewhere. */
export const pdfDataAddresses = {
  cMapUrl: `${pdfDataUrl}cmaps/`,
  cMapPacked: true,
  standardFontDataUrl: `${pdfDataUrl}standard_fonts/`,
  wasmUrl: `${pdfDataUrl}wasm/`,
  iccUrl: `${pdfDataUrl}iccs/`,
}
