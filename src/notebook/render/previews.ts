import { isInfiniteBoard, type NotebookPage, pageContentBounds } from '../model'
import { PagePainter } from './painter'

/** Longest side of a preview in pixels. */
const PREVIEW = 480

/** A small picture of a page; nothing when it is no longer wanted or can't be drawn. A painter that knows the page is quicker. */
export async function captureNotesBoardPreview(
  page: NotebookPage,
  isCurrent: () => boolean = () => true,
  {
    longest = PREVIEW,
    painter = new PagePainter(),
  }: { readonly longest?: number; readonly painter?: PagePainter } = {},
): Promise<string | undefined> {
  if (!isCurrent()) return undefined
  const frame = pageContentBounds(page)
  const scale = Math.min(1, longest / Math.max(frame.width, frame.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(frame.width * scale))
  canvas.height = Math.max(1, Math.ceil(frame.height * scale))
  const context = canvas.getContext('2d')
  if (!context) return undefined
  await painter.photos.loadAll(page)
  if (!isCurrent()) return undefined
  context.scale(scale, scale)
  context.translate(-frame.x, -frame.y)
  const drawing = { ...(isInfiniteBoard(page) && { viewport: frame }), scale }
  if (!(await painter.pageInSlices(context, page, drawing, isCurrent))) return undefined
  return canvas.toDataURL('image/png')
}

/** The canvas on which a page is written; it knows how to draw more of the page than it shows. */
export type PaperCanvas = HTMLCanvasElement & { boardPreview?: () => Promise<string | undefined> }

/** A small picture of the page that an open notebook shows. */
export async function captureNotesPreview(surface: HTMLElement): Promise<string | undefined> {
  const canvas = surface.querySelector<PaperCanvas>('.vorn-notes__paper-canvas')
  const preview = await canvas?.boardPreview?.()
  if (preview) return preview
  if (!canvas?.width || !canvas.height) return undefined
  const scale = Math.min(1, PREVIEW / Math.max(canvas.width, canvas.height))
  const small = document.createElement('canvas')
  small.width = Math.max(1, Math.round(canvas.width * scale))
  small.height = Math.max(1, Math.round(canvas.height * scale))
  small.getContext('2d')?.drawImage(canvas, 0, 0, small.width, small.height)
  return small.toDataURL('image/png')
}
