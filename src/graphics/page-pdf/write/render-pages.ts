/*
 * Turns a plan of pages into one PDF held in a Blob. The plan is checked first, then a single
 * document is filled page by page through a PageWriter; links, bookmarks and, for archives, the
 * PDF/A step follow once the pages exist. All pages share one object with the document, the
 * diagnostics and two resolvers, whose maps of promises let items with the same key use one
 * embedded font or picture. Strict exports, archival or with original fonts required, get no
 * `drawText`.
 */
import { PDFDocument, type PDFFont, type PDFRef } from '@cantoo/pdf-lib'
import {
  collectExportFontSamples,
  createPreviewAlternateFontResolver,
  type ExportFontOptions,
  exportFontCacheKey,
  type PdfFontDiagnostic,
  resolveExportFont,
} from '@/text/fonts/pdf'
import type { ImageItem, PagePlan } from '../plan'
import { addPdfLinks } from './links'
import { addPdfOutline, type PdfBookmark } from './outline'
import { PageWriter } from './page-writer'
import { applyPdfA2b } from './pdf-a'
import { contentName, embedPicture, type ReadPixels } from './pictures'
import type { PageDiagnostic, PdfExport } from './pdf-export'

export interface PdfExportOptions extends ExportFontOptions {
  /** Families that may stand in for others, as they do on the screen. */
  readonly documentFontAlternates?: ReadonlyMap<string, readonly string[]>
  /** Draws texts whose letters no embedded font has; otherwise they lose them. */
  readonly drawText?: PdfExport['drawText']
  readonly readPixels?: ReadPixels
  readonly bookmarks?: readonly PdfBookmark[]
  readonly onPage?: (done: number, all: number) => void
}

export interface PdfExportResult {
  readonly blob: Blob
  /** What looks otherwise than on the screen. */
  readonly diagnostics: readonly PageDiagnostic[]
  readonly pageCount: number
}

function withAlternates({ documentFontAlternates: alternates, ...options }: PdfExportOptions): ExportFontOptions {
  const { fontResolver, requireOriginalFonts } = options
  // With original fonts required no family may stand in for another, so the alternates are
  // dropped; without a resolver or with an empty map there is nothing to wrap.
  if (requireOriginalFonts || !fontResolver || !alternates?.size) return options
  return { ...options, fontResolver: createPreviewAlternateFontResolver(fontResolver, alternates) }
}

/** A PDF file with text that can be searched and copied. */
export async function renderPagesToPdf(plan: PagePlan, options: PdfExportOptions = {}): Promise<PdfExportResult> {
  const { signal, bookmarks = [], onPage, conformance, requireOriginalFonts = false } = options
  signal?.throwIfAborted()
  if (plan.pages.length === 0) throw new Error('A PDF export requires at least one page.')
  // The sum tests both sizes at once, as Infinity or NaN in either makes it non-finite.
  if (plan.pages.some(({ width, height }) => !(width > 0 && height > 0 && Number.isFinite(width + height)))) {
    throw new Error('PDF export requires pages with a positive width and height.')
  }
  if (conformance && conformance !== 'pdf' && conformance !== 'pdfa-2b') {
    throw new Error('Unsupported PDF conformance mode.')
  }
  const isArchive = conformance === 'pdfa-2b'
  // Nothing may be replaced or left out then.
  const isStrict = isArchive || requireOriginalFonts
  const fontOptions = withAlternates(options)
  // The library would otherwise fill in its own producer and dates, which are set below from one
  // `now`.
  const document = await PDFDocument.create({ updateMetadata: false })
  const now = new Date()
  document.setCreationDate(now)
  document.setModificationDate(now)
  document.setProducer('Office rendering components')
  if (plan.title) document.setTitle(plan.title)
  const diagnostics: PageDiagnostic[] = []
  const fontDiagnostics: PdfFontDiagnostic[] = []
  const samples = collectExportFontSamples(plan, isStrict ? Infinity : undefined)
  const fonts = new Map<string, Promise<PDFFont>>()
  const images = new Map<object, Promise<PDFRef | undefined>>()
  // Keyed by what `contentName` gives, so two different objects with the same name share one
  // reference; `images` matches only the same object.
  const named = new Map<string, Promise<PDFRef>>()

  async function embed(item: ImageItem): Promise<PDFRef | undefined> {
    try {
      const name = await contentName(item)
      return await (name === undefined
        ? embedPicture(document, item, !isArchive, options.readPixels)
        : once(named, name, () => embedPicture(document, item, !isArchive, options.readPixels)))
    } catch (error) {
      // An archive may not lose a picture, so the export rejects. Otherwise the picture resolves
      // to undefined and is reported.
      if (isArchive) throw error
      diagnostics.push({ kind: 'image', message: error instanceof Error ? error.message : String(error) })
      return undefined
    }
  }
  // The promise is stored before it settles, so a second caller that comes meanwhile waits for the
  // same work.
  const once = <Key, Value>(known: Map<Key, Value>, key: Key, make: () => Value): Value => {
    if (!known.has(key)) known.set(key, make())
    return known.get(key)!
  }
  const shared: PdfExport = {
    document,
    diagnostics,
    packing: [],
    ...(signal && { signal }),
    ...(options.drawText && !isStrict && { drawText: options.drawText }),
    isStrict,
    requireOriginalFonts,
    notices: new Set(),
    resolveFont(item) {
      const key = exportFontCacheKey(item)
      // The font made for the first item serves later ones with this key, so it gets the samples
      // collected for the key before that item's own text.
      return once(fonts, key, () =>
        resolveExportFont(document, item, samples.get(key) ?? item.text, fontOptions, fontDiagnostics),
      )
    },
    resolveImage: (item) => once(images, item.packed ?? item.canvas ?? item.bytes, () => embed(item)),
  }
  for (const [index, page] of plan.pages.entries()) {
    // A timer turn before each page lets other tasks run, such as one that aborts the signal.
    await new Promise((resolve) => setTimeout(resolve))
    signal?.throwIfAborted()
    await new PageWriter(shared, document.addPage([page.width, page.height])).write(page)
    // For three pages this reports 1, 2 and 3 of 3, the last before links, bookmarks and saving.
    onPage?.(index + 1, plan.pages.length)
  }
  // Work that was put into `packing` has to settle before the document is saved, and a rejection
  // there ends the export.
  await Promise.all(shared.packing)
  addPdfLinks(document, plan)
  addPdfOutline(document, bookmarks)
  if (isArchive) await applyPdfA2b(document)
  signal?.throwIfAborted()
  const bytes = await document.save({ useObjectStreams: true })
  const blob = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: 'application/pdf' })
  return { blob, diagnostics: [...fontDiagnostics, ...diagnostics], pageCount: plan.pages.length }
}
