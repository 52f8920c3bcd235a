import type { Box } from '@/graphics/shapes'
import { parseOfficeDrawingPayload } from './read-payload'

const EDGE = 20

/**
 * How far things have to move that are pasted where they were, so that they lie on a smaller page as well. What hung over
 * the edge of its own page goes on doing so. `copied` is the drawing that came with them, which tells how large that was.
 * `isTooLarge`: they fitted on their own page, and don't on this one. With `scale` they would, as all of that page does.
 */
export function wayOntoPage(
  { x, y, width, height }: Box,
  page: { readonly width: number; readonly height: number },
  copied: string | undefined,
): { readonly x: number; readonly y: number; readonly isTooLarge?: boolean; readonly scale?: number } {
  const isOver = (right: number, bottom: number) => x + width > right + 1 || y + height > bottom + 1
  if (!isOver(page.width, page.height)) return { x: 0, y: 0 }
  const { canvasWidthPx = Infinity, canvasHeightPx = Infinity } = parseOfficeDrawingPayload(copied ?? '') ?? {}
  if (isOver(canvasWidthPx, canvasHeightPx)) return { x: 0, y: 0 }
  const way = (start: number, size: number, side: number) =>
    start + size > side + 1 ? Math.max(Math.min(start, EDGE), side - EDGE - size) - start : 0
  const isTooLarge = width > page.width || height > page.height
  const shareOf = (side: number, whole: number, size: number) =>
    side / (Number.isFinite(whole) ? whole : size + 2 * EDGE)
  const scale = Math.min(shareOf(page.width, canvasWidthPx, width), shareOf(page.height, canvasHeightPx, height))
  return {
    x: way(x, width, page.width),
    y: way(y, height, page.height),
    ...(isTooLarge ? { isTooLarge, scale } : {}),
  }
}
