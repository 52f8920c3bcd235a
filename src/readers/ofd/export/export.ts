/*
 * Writes the drawn pages of a document in the wanted format. `exportRenderedOfd` picks the pages
 * and then takes one of two ways: `one` packs everything into a single file, `each` makes a file
 * for each page. PNG, JPEG and PDF need pictures from `rasterizeSvgPage`; the other formats use
 * the SVG or the text directly. The document's diagnostics go along with the result, with a note
 * added where DOCX or PDF loses something.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type ImagePage, imagesToPdf } from '@/core/kernels'
import type { OfdDiagnostic, OfdDocument, OfdPage } from '../render/document'
import { type RasterOptions, rasterizeSvgPage } from './raster'
import { writeTextDocx } from './writer'

/** What a document can become, most wanted first. */
export const OFD_EXPORT_FORMATS = ['pdf', 'png', 'jpeg', 'txt', 'docx', 'svg', 'html', 'md'] as const
export type OfdExportFormat = (typeof OFD_EXPORT_FORMATS)[number]

export const OFD_EXPORT_MIME_TYPES: Readonly<Record<OfdExportFormat | 'ofd', string>> = {
  ofd: 'application/ofd',
  pdf: 'application/pdf',
  png: 'image/png',
  jpeg: 'image/jpeg',
  svg: 'image/svg+xml',
  html: 'text/html',
  txt: 'text/plain',
  md: 'text/markdown',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
}

export interface OfdExportOptions extends RasterOptions {
  /** From 0; all pages when absent. */
  readonly page?: number
  /** Of the document, for the names of the new files. */
  readonly fileName?: string
}

export interface OfdExportResult {
  readonly files: readonly { readonly name: string; readonly blob: Blob }[]
  readonly diagnostics: readonly OfdDiagnostic[]
}

/** A file's name without folder and ending. */
export function exportBaseName({ fileName }: Pick<OfdExportOptions, 'fileName'>): string {
  // "in/plan:v2.ofd" becomes "plan_v2": the folder goes first, then the last ending, then the
  // forbidden characters. A name such as ".ofd" leaves nothing and becomes "document".
  const last = (fileName || 'document').split(/[/\\]/).at(-1)!
  // oxlint-disable-next-line no-control-regex -- they can't stand in file names
  return last.replace(/\.[^.]*$/, '').replaceAll(/[\u0000-\u001f"<>:|?*]/g, '_') || 'document'
}

/**
 * Without a page the list itself comes back, not a copy.
 */
export function selectExportPages<Page>(pages: readonly Page[], page?: number): readonly Page[] {
  if (page === undefined) return pages
  // The integer test keeps 1.5 and NaN from being used as property names; -1 or an index past the
  // end finds undefined and throws below.
  const selected = Number.isInteger(page) ? pages[page] : undefined
  if (selected === undefined) throw new RangeError('Page/sheet index is outside the document.')
  return [selected]
}

/**
 * The exported page loads nothing over the network and runs no scripts. Images and fonts must be
 * data URLs, and inline styles must stay allowed for the drawings.
 */
const pagePolicy = "default-src 'none'; img-src data:; style-src 'unsafe-inline'; font-src data:"

const htmlOf = (pages: readonly OfdPage[]) =>
  '<!doctype html><html><head><meta charset="utf-8">' +
  `<meta http-equiv="Content-Security-Policy" content="${pagePolicy}"><title>Document</title></head><body>` +
  `${pages.map(({ svg }) => `<section>${svg}</section>`).join('')}</body></html>`

/** Writes a drawn document in another format; pictures of several pages are several files. */
export async function exportRenderedOfd(
  document: OfdDocument,
  format: OfdExportFormat,
  options: OfdExportOptions = {},
): Promise<OfdExportResult> {
  const { page, signal } = options
  throwIfEditorTaskAborted(signal)
  const name = exportBaseName(options)
  const pages = selectExportPages(document.pages, page)
  // A form feed on a line of its own separates pages. It is a function because just the text
  // formats need the joined text.
  const text = () => pages.map((entry) => entry.text).join('\n\f\n')
  // Content that is already a Blob, as from `writeTextDocx`, keeps its own type; `type` counts for
  // the rest.
  const one = (
    content: BlobPart,
    type: string = OFD_EXPORT_MIME_TYPES[format],
    notes: readonly OfdDiagnostic[] = [],
  ) => ({
    files: [{ name: `${name}.${format}`, blob: content instanceof Blob ? content : new Blob([content], { type }) }],
    diagnostics: [...document.diagnostics, ...notes],
  })
  // Pages are made one after the other, so there is one canvas at a time and an abort takes effect
  // between pages.
  const each = async (ending: string, make: (entry: OfdPage) => Blob | Promise<Blob>): Promise<OfdExportResult> => {
    const files: { name: string; blob: Blob }[] = []
    for (const [index, entry] of pages.entries()) {
      throwIfEditorTaskAborted(signal)
      // The number is the page's place in the document, from 1: `page` 4 alone gives "name-5",
      // while a whole export counts "name-1", "name-2" and so on.
      files.push({ name: `${name}-${(page ?? index) + 1}.${ending}`, blob: await make(entry) })
    }
    return { files, diagnostics: document.diagnostics }
  }
  switch (format) {
    case 'txt':
      return one(text(), 'text/plain;charset=utf-8')
    case 'md':
      // The document's Markdown covers all pages, so a single page has to use its plain text.
      return one(page === undefined ? (document.markdown ?? text()) : text(), 'text/markdown;charset=utf-8')
    case 'html':
      return one(htmlOf(pages), 'text/html;charset=utf-8')
    case 'docx':
      return one(writeTextDocx(pages), undefined, [
        {
          code: 'ofd-editable-text',
          message:
            'DOCX export reconstructs editable text with page breaks; source graphics and exact placement are not preserved.',
        },
      ])
    case 'svg':
      return each('svg', ({ svg }) => new Blob([svg], { type: OFD_EXPORT_MIME_TYPES.svg }))
    case 'png':
    case 'jpeg':
      // Files end in "jpg", while the format and the MIME type say "jpeg".
      return each(format === 'jpeg' ? 'jpg' : format, ({ svg, width, height }) =>
        rasterizeSvgPage(svg, width, height, format, options),
      )
    case 'pdf':
      return one(await pdfOf(pages, options), undefined, [
        {
          code: 'raster-pdf',
          message: 'PDF pages are rasterized; use the source document for selectable text and electronic signatures.',
        },
      ])
  }
}

/**
 * Draws pages as PNG even when a quality is given; that value is still checked for its range but
 * has no effect on PNG.
 */
async function pdfOf(pages: readonly OfdPage[], options: OfdExportOptions): Promise<Uint8Array<ArrayBuffer>> {
  const pictures: ImagePage[] = []
  for (const { svg, width, height } of pages) {
    throwIfEditorTaskAborted(options.signal)
    const blob = await rasterizeSvgPage(svg, width, height, 'png', options)
    // CSS pixels in points.
    const size = { width: width * 0.75, height: height * 0.75 }
    // The size in points doesn't depend on the scale: a page 800 CSS pixels wide is 600 points
    // wide, and a larger scale just gives it a finer picture.
    pictures.push({ bytes: new Uint8Array(await blob.arrayBuffer()), ...size, mime: 'image/png' })
  }
  throwIfEditorTaskAborted(options.signal)
  return imagesToPdf(pictures)
}
