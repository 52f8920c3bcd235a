import { previewMarks } from '@/core/host'
import { openPdfDocument, type PdfViewerDocument } from '../document/open-document'
import type { PdfEditingModel } from '../editing/model'

/** About as wide as the start page's pictures, in pixels. */
const pictureWidth = 480

/**
 * Draws the first page unseen for the start page's picture: it isn't drawn while others are read, and what was filled into
 * a form stands in controls above the drawing. The answer ends that.
 */
export function drawForPicture(pages: Element, pdf: PdfViewerDocument, model?: PdfEditingModel): () => void {
  const canvas = document.createElement('canvas')
  for (const [name, value] of Object.entries(previewMarks.page)) canvas.setAttribute(name, value)
  const unseen = document.createElement('div')
  unseen.inert = true
  unseen.style.cssText = 'position: fixed; top: 0; left: -10000px'
  unseen.append(canvas)
  // The first page of an editor is taken.
  pages.before(unseen)
  drawFilledPage(canvas, pdf, model).catch((error: unknown) => console.warn('No picture of this document', error))
  return () => unseen.remove()
}

async function drawFilledPage(canvas: HTMLCanvasElement, pdf: PdfViewerDocument, model?: PdfEditingModel) {
  const { password } = pdf
  const filled = model?.isFilled.value
    ? await openPdfDocument(await model.bytes(), password === undefined ? {} : { password })
    : undefined
  try {
    const drawn = filled ?? pdf
    const { width } = (await drawn.getPageProxy(1)).getViewport({ scale: 1 })
    if (!canvas.isConnected) return
    const { promise } = await drawn.renderPage(canvas, 1, pictureWidth / width)
    await promise
    canvas.dataset.rendered = 'true'
  } finally {
    await filled?.destroy()
  }
}
