/*
 * Writes a plan of pages as a PDF Blob with fonts, pictures, links and bookmarks. A PageWriter
 * handles the pages one after another, and they share the document, the diagnostics and resolvers
 * that cache promises. Links and bookmarks follow the last page, then the document is saved. A
 * picture that can't be embedded is noted and doesn't stop the export, while an aborted signal or
 * a plan without pages makes it reject.
 */
import { PDFDocument, type PDFFont, type PDFRef } from '@cantoo/pdf-lib'
import {
  collectExportFontSamples,
  type ExportFontOptions,
  exportFontCacheKey,
  type PdfFontDiagnostic,
  resolveExportFont,
} from '@/text/fonts/pdf'
import type { ImageItem, PagePlan } from '../plan'
import { addPdfLinks } from './links'
import { addPdfOutline, type PdfBookmark } from './outline'
import { PageWriter } from './page-writer'
import type { PageDiagnostic, PdfExport } from './pdf-export'

export interface PdfExportOptions extends Pick<ExportFontOptions, 'fontResolver' | 'documentId' | 'signal'> {
  /** Draws texts whose letters no embedded font has; otherwise they lose them. */
  readonly drawText?: PdfExport['drawText']
  readonly bookmarks?: readonly PdfBookmark[]
  readonly onPage?: (done: number, all: number) => void
}

export interface PdfExportResult {
  readonly blob: Blob
  /** What looks otherwise than on the screen. */
  readonly diagnostics: readonly PageDiagnostic[]
  readonly pageCount: number
}

/** A PDF file with text that can be searched and copied. */
export async function writePdf(plan: PagePlan, options: PdfExportOptions = {}): Promise<PdfExportResult> {
  const { signal, bookmarks = [], onPage } = options
  signal?.throwIfAborted()
  if (plan.pages.length === 0) throw new Error('A PDF export requires at least one page.')
  const document = await PDFDocument.create()
  if (plan.title) document.setTitle(plan.title)
  const diagnostics: PageDiagnostic[] = []
  const fontDiagnostics: PdfFontDiagnostic[] = []
  const samples = collectExportFontSamples(plan)
  const fonts = new Map<string, Promise<PDFFont>>()
  // Keys are compared as objects: the same array on ten pages is embedded once, but equal bytes in
  // two arrays are embedded twice.
  const images = new Map<Uint8Array, Promise<PDFRef | undefined>>()

  async function embed({ bytes, mimeType }: ImageItem): Promise<PDFRef | undefined> {
    try {
      // Whatever isn't declared as PNG is read as JPEG, so a GIF fails here and becomes a
      // diagnostic.
      const image = mimeType === 'image/png' ? await document.embedPng(bytes) : await document.embedJpg(bytes)
      return image.ref
    } catch (error) {
      diagnostics.push({ kind: 'image', message: error instanceof Error ? error.message : String(error) })
      return undefined
    }
  }
  const once = <Key, Value>(known: Map<Key, Value>, key: Key, make: () => Value): Value => {
    // `has` is asked rather than the value, and the promise is kept even if it rejects, so nothing
    // is tried again for a key.
    if (!known.has(key)) known.set(key, make())
    return known.get(key)!
  }
  const shared: PdfExport = {
    document,
    diagnostics,
    ...(signal && { signal }),
    ...(options.drawText && { drawText: options.drawText }),
    resolveFont(item) {
      const key = exportFontCacheKey(item)
      return once(fonts, key, () =>
        resolveExportFont(document, item, samples.get(key) ?? item.text, options, fontDiagnostics),
      )
    },
    resolveImage: (item) => once(images, item.bytes, () => embed(item)),
  }
  for (const [index, page] of plan.pages.entries()) {
    // Gives waiting tasks a turn, so that an abort can be seen before the next page is begun.
    await new Promise((resolve) => setTimeout(resolve))
    signal?.throwIfAborted()
    await new PageWriter(shared, document.addPage([page.width, page.height])).write(page)
    onPage?.(index + 1, plan.pages.length)
  }
  addPdfLinks(document, plan)
  addPdfOutline(document, bookmarks)
  const bytes = await document.save({ useObjectStreams: true })
  // An abort that came while saving still rejects, and no Blob is handed out.
  signal?.throwIfAborted()
  const blob = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: 'application/pdf' })
  // Notes on fonts come first, whichever page they arose on.
  return { blob, diagnostics: [...fontDiagnostics, ...diagnostics], pageCount: plan.pages.length }
}
