/*
 * Paints notebook pages as PNG pictures and packs them into a zip archive or a PDF. Both exports
 * render the pages one after the other through `renderPages`, which adds up the bytes and throws
 * beyond the limit that its caller sets. The pictures keep the order of the pages, and the PDF
 * export relies on that to find each one's size by index. An aborted signal ends the work at the
 * next check between steps.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type ImagePage, imagesToPdf } from '@/core/kernels'
import { createZipEntry, writeZip } from '@/ooxml'
import { isInfiniteBoard, NOTEBOOK_LIMITS, type NotebookDocument, type NotebookPage, pageContentBounds } from '../model'
import { PagePainter } from './painter'

const LONGEST_PICTURE = 2400
const LONGEST_PDF_PAGE = 14400
const MOST_PDF_BYTES = 120 * 2 ** 20

/** Twice the page's size, where that isn't too large. */
export async function renderNotebookPagePng(page: NotebookPage, signal?: AbortSignal): Promise<Blob> {
  throwIfEditorTaskAborted(signal)
  // Text painted before its font has loaded would be drawn in a fallback font.
  await document.fonts.ready
  throwIfEditorTaskAborted(signal)
  const frame = pageContentBounds(page)
  // A frame of 800 by 1000 is doubled to 1600 by 2000. One of 3000 by 1000 gets a scale of 0.8 and
  // becomes 2400 by 800.
  const scale = Math.min(2, LONGEST_PICTURE / Math.max(frame.width, frame.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(frame.width * scale))
  canvas.height = Math.max(1, Math.ceil(frame.height * scale))
  try {
    // PDF files take opaque pictures as they are; others have to be packed anew.
    const context = canvas.getContext('2d', { alpha: false })
    if (!context) throw new Error('Canvas rendering is unavailable.')
    // A canvas without alpha starts out black, so the paper has to be painted first.
    context.fillStyle = page.color
    context.fillRect(0, 0, canvas.width, canvas.height)
    const painter = new PagePainter()
    // Painting the page isn't awaited, so its photos have to be there beforehand.
    await painter.photos.loadAll(page)
    throwIfEditorTaskAborted(signal)
    context.scale(scale, scale)
    context.translate(-frame.x, -frame.y)
    painter.page(context, page, { ...(isInfiniteBoard(page) && { viewport: frame }), scale })
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
    if (!picture) throw new Error('Could not render notebook page.')
    throwIfEditorTaskAborted(signal)
    return picture
  } finally {
    // Gives the pixel memory back at once, after failures too, instead of whenever the canvas is
    // collected.
    canvas.width = canvas.height = 0
  }
}

interface PagesOptions {
  readonly signal?: AbortSignal | undefined
  readonly onPage?: ((done: number, all: number) => void) | undefined
}

async function renderPages(
  { pages }: NotebookDocument,
  mostBytes: number,
  excess: string,
  { signal, onPage }: PagesOptions,
) {
  const pictures: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  for (const page of pages) {
    onPage?.(pictures.length + 1, pages.length)
    const picture = await renderNotebookPagePng(page, signal)
    size += picture.size
    if (size > mostBytes) throw new Error(excess)
    pictures.push(new Uint8Array(await picture.arrayBuffer()))
    // Lets the browser handle input and repaint between two pages.
    await new Promise((resolve) => setTimeout(resolve))
  }
  throwIfEditorTaskAborted(signal)
  return pictures
}

/** One picture for each page. */
export async function exportNotebookPngArchive(notebook: NotebookDocument, options: PagesOptions = {}): Promise<Blob> {
  const excess = 'Image export exceeds 64 MiB. Export individual pages instead.'
  const pictures = await renderPages(notebook, NOTEBOOK_LIMITS.bytes, excess, options)
  const entries = pictures.map((bytes, index) => createZipEntry(`page-${`${index + 1}`.padStart(3, '0')}.png`, bytes))
  return new Blob([writeZip(entries)], { type: 'application/zip' })
}

export async function exportNotebookPdf(notebook: NotebookDocument, options: PagesOptions = {}): Promise<Blob> {
  const excess = 'Notebook pages exceed the PDF export limit.'
  const pictures = await renderPages(notebook, MOST_PDF_BYTES, excess, options)
  const pages = pictures.map((bytes, index): ImagePage => {
    const { width, height } = pageContentBounds(notebook.pages[index]!)
    // Only the size on the PDF page shrinks, not the picture: 28800 by 1000 becomes 14400 by 500.
    // Smaller pages keep their size.
    const scale = Math.min(1, LONGEST_PDF_PAGE / Math.max(width, height))
    return { bytes, width: width * scale, height: height * scale }
  })
  const pdf = await imagesToPdf(pages, { title: notebook.title, creator: 'Vornhall' })
  throwIfEditorTaskAborted(options.signal)
  return new Blob([pdf], { type: 'application/pdf' })
}
