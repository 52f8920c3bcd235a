import type { VsdxPage } from '../model'
import { CanvasSurface } from './canvas-surface'
import { paintPage } from './paint-page'
import { loadPagePictures, throwIfAborted } from './pictures'
import { availableMeasurer } from './text-style'
import { pageTexts } from './page-texts'

export interface PageRectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface PageCanvasOptions {
  /** The canvas's size in pixels; the page's own by default. */
  readonly width?: number
  readonly height?: number
  /** The part of the page that fills the canvas, in page units. */
  readonly clip?: PageRectangle
  readonly background?: string
  readonly signal?: AbortSignal
}

/**
 * Paints a page into a canvas. Fonts and pictures are waited for first: until they are there, and when the signal
 * aborts, the canvas stays as it is.
 */
export async function renderVsdxPageCanvas(
  canvas: HTMLCanvasElement,
  page: VsdxPage,
  { width = page.width, height = page.height, clip, background = '#ffffff', signal }: PageCanvasOptions = {},
): Promise<void> {
  throwIfAborted(signal)
  const pictures = await loadPagePictures(page, signal)
  await loadPageFonts(page)
  throwIfAborted(signal)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('VSDX canvas could not create a 2D context')
  const [columns, rows] = [Math.max(1, Math.round(width)), Math.max(1, Math.round(height))]
  if (canvas.width !== columns) canvas.width = columns
  if (canvas.height !== rows) canvas.height = rows
  const area = clip ?? { x: 0, y: 0, width: page.width, height: page.height }
  const [scaleX, scaleY] = [columns / area.width, rows / area.height]
  context.reset()
  context.setTransform(scaleX, 0, 0, scaleY, -area.x * scaleX, -area.y * scaleY)
  context.fillStyle = background
  context.fillRect(area.x, area.y, area.width, area.height)
  context.imageSmoothingQuality = 'high'
  const surface = new CanvasSurface(context, Math.min(scaleX, scaleY), pictures)
  paintPage(surface, page, { measurer: availableMeasurer(), background })
}

/**
 * Canvases draw with the fonts that are there. Asking for every character of the page makes the browser fetch the
 * files that hold them.
 */
async function loadPageFonts(page: VsdxPage): Promise<void> {
  if (typeof document === 'undefined' || !document.fonts) return
  const fonts = document.fonts
  await Promise.allSettled(Array.from(pageTexts(page), ([font, text]) => fonts.load(font, text)))
  await fonts.ready
}
