/*
 * Renders a page, or a rectangle of it in points, to a PNG and stores that as a resource for the
 * caller. capturePage checks the request, lets fittingDpi lower the resolution until the picture
 * keeps within the pixel limit, draws it, then stores and delivers it. The limit check, the
 * drawing and the answer each work out the pixel size by the same rounding, so a change to one has
 * to be made in the others too.
 */
import type { AiOutputResourceManager } from '@/core/ai'
import { deliverAiOutputResource } from '@/core/ai'
import type { PdfBox } from '../document/box'
import type { PdfViewerDocument } from '../document/open-document'
import { pdfAiError, requirePage } from './paging'
import { pointSpace } from './regions'

export const lowestDpi = 36
export const highestDpi = 300
const usualDpi = 144
export const mostCapturePixels = 16_000_000

export interface CaptureRequest {
  readonly page: number
  readonly region?: PdfBox
  readonly dpi?: number
  readonly maxPixels?: number
  readonly delivery?: 'handle' | 'hostPath' | 'clipboard'
}

/** Whether this page or worker can draw at all. */
export const canCapture = () => typeof OffscreenCanvas === 'function' || typeof document !== 'undefined'

/**
 * Sides are rounded up to whole pixels and are at least 1, so that a very thin region still gets a
 * canvas.
 */
const pixelsAt = ({ width, height }: PdfBox, dpi: number) =>
  Math.max(1, Math.ceil((width * dpi) / 72)) * Math.max(1, Math.ceil((height * dpi) / 72))

/** The highest resolution up to the wanted one at which a region stays within a number of pixels. */
export function fittingDpi(region: PdfBox, wanted: number, budget: number): number {
  const least = pixelsAt(region, lowestDpi)
  if (least > budget) {
    const message = `The capture needs at least ${least} pixels at 36 DPI, above maxPixels ${budget}.`
    throw pdfAiError('LimitExceeded', message, { path: 'maxPixels' })
  }
  const area = ((region.width * wanted) / 72) * ((region.height * wanted) / 72)
  let dpi = area <= budget ? wanted : Math.max(lowestDpi, Math.floor(wanted * Math.sqrt(budget / area)))
  // Rounding up can pass the limit although the exact area did not: 10 x 10 points at 100 DPI is
  // 192.9 by area but 14 x 14 = 196 pixels, so a limit of 195 steps down to 93, where 13 x 13
  // fits. A fractional resolution first drops to the whole number below it.
  while (dpi > lowestDpi && pixelsAt(region, dpi) > budget) dpi = Number.isInteger(dpi) ? dpi - 1 : Math.floor(dpi)
  // A wish below 36 is raised to 36, which the first check has shown to fit.
  return Math.max(lowestDpi, dpi)
}

async function draw(pdf: PdfViewerDocument, pageNumber: number, region: PdfBox, dpi: number): Promise<Blob> {
  const page = await pdf.getPageProxy(pageNumber)
  const scale = dpi / 72
  const width = Math.max(1, Math.ceil(region.width * scale))
  const height = Math.max(1, Math.ceil(region.height * scale))
  const canvas = typeof document === 'undefined' ? new OffscreenCanvas(width, height) : document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const canvasContext = canvas.getContext('2d', { alpha: false }) as CanvasRenderingContext2D | null
  if (!canvasContext) throw new Error('Unable to create a 2D canvas for PDF capture.')
  // The negative offset brings the region's corner to the canvas origin: at 144 DPI the scale is
  // 2, so x = 100 shifts the page by 200 pixels.
  const viewport = page.getViewport({ scale, offsetX: -region.x * scale, offsetY: -region.y * scale })
  await pdf.draw(page, { canvas: null, canvasContext, viewport, background: '#FFFFFF' }).promise
  if (canvas instanceof HTMLCanvasElement) {
    return new Promise((resolve, reject) =>
      canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('Canvas PNG encoding failed.'))), 'image/png'),
    )
  }
  return canvas.convertToBlob({ type: 'image/png' })
}

/** A page or a part of it as a picture, which the caller fetches by its handle. */
export async function capturePage<Context>(
  pdf: PdfViewerDocument,
  request: CaptureRequest,
  resources: AiOutputResourceManager,
  context: Context,
) {
  const pageNumber = requirePage(request.page, pdf.pageCount, 'page')
  const { width, height, rotation } = await pdf.getPage(pageNumber)
  const region = request.region ?? { x: 0, y: 0, width, height }
  if (region.x + region.width > width + 0.01 || region.y + region.height > height + 0.01) {
    throw pdfAiError('InvalidArgument', `region must lie inside the page, which measures ${width} x ${height}.`, {
      path: 'region',
    })
  }
  const requestedDpi = request.dpi ?? usualDpi
  // This stays outside the try below, so that too small a limit is reported as LimitExceeded and
  // not as CaptureFailed.
  const dpi = fittingDpi(region, requestedDpi, Math.min(mostCapturePixels, request.maxPixels ?? Infinity))
  let blob: Blob
  try {
    blob = await draw(pdf, pageNumber, region, dpi)
  } catch (cause) {
    const message = cause instanceof Error ? cause.message : 'Unable to capture the PDF page.'
    throw pdfAiError('CaptureFailed', message, { cause })
  }
  const pixelWidth = Math.max(1, Math.ceil((region.width * dpi) / 72))
  const pixelHeight = Math.max(1, Math.ceil((region.height * dpi) / 72))
  const stored = await resources.create(blob, {
    extension: 'png',
    width: pixelWidth,
    height: pixelHeight,
    deduplicate: false,
  })
  // Delivery is awaited inside the try, because a failure there leaves the caller without a
  // handle, and the stored picture has to be released.
  try {
    return {
      page: pageNumber,
      rotation,
      scale: dpi / 72,
      cropBox: region,
      region,
      coordinateSpace: pointSpace,
      pixelWidth,
      pixelHeight,
      dpi,
      requestedDpi,
      resource: await deliverAiOutputResource(resources, stored, request.delivery ?? 'handle', context),
      ...(dpi < requestedDpi && {
        warning: `DPI reduced from ${requestedDpi} to ${dpi} to stay within maxPixels.`,
      }),
    }
  } catch (error) {
    resources.release(stored.handle)
    throw error
  }
}
