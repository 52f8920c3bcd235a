/*
 * Draws a page's SVG on a canvas and encodes it as PNG or JPEG. `rasterPageSize` checks the
 * options and the pixel budget before a canvas is made, and `mostRasterScale` lets a caller find a
 * scale within the same limits beforehand.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { beyondBudget } from '../package/source'
import type { OfdPageInfo } from '../render/document'
import { scaleSvgForDevice } from './writer'

export interface RasterOptions {
  /** Pixels for a CSS pixel. */
  readonly scale?: number
  /** Of JPEG pictures, from 0 to 1. */
  readonly quality?: number
  readonly signal?: AbortSignal
}

const mostPixels = 40_000_000
/**
 * Needed besides the pixel count: 25,000 by 100 is just 2.5 million pixels but too long.
 */
const longestSide = 20_000

/**
 * The conditions are negated so that NaN fails them too. At the default scale 794 by 1123 becomes
 * 1191 by 1685, as sides are rounded up.
 */
export function rasterPageSize(width: number, height: number, { scale = 1.5, quality }: RasterOptions = {}) {
  if (!(width > 0 && height > 0 && Number.isFinite(width + height))) {
    throw new RangeError('Raster dimensions must be positive finite numbers.')
  }
  if (!(scale > 0 && scale <= 8)) throw new RangeError('Raster scale must be greater than zero and at most 8.')
  if (quality !== undefined && !(quality >= 0 && quality <= 1)) {
    throw new RangeError('Image quality must be between 0 and 1.')
  }
  const size = { width: Math.ceil(width * scale), height: Math.ceil(height * scale) }
  if (size.width * size.height > mostPixels || Math.max(size.width, size.height) > longestSide) {
    throw beyondBudget('Raster page exceeds the pixel budget.')
  }
  return size
}

/** The wanted scale, or the largest one at which all pages can be drawn. */
export const mostRasterScale = (pages: readonly Pick<OfdPageInfo, 'width' | 'height'>[], wanted: number): number =>
  pages.reduce((scale, { width, height }) => {
    // Area grows with the square of the scale, hence the root: 1000 by 1000 allows about 6.32 by
    // area and 20 by side, so 6.32 counts.
    const fitting = Math.min(Math.sqrt(mostPixels / (width * height)), longestSide / Math.max(width, height))
    // Sides are rounded up to whole pixels.
    return Math.min(scale, fitting * 0.99)
  }, wanted)

/** A page as a picture on white. */
export async function rasterizeSvgPage(
  svg: string,
  width: number,
  height: number,
  kind: 'png' | 'jpeg',
  options: RasterOptions = {},
): Promise<Blob> {
  const size = rasterPageSize(width, height, options)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, size)
  // Without an alpha channel the picture goes into a PDF as it is.
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) throw new Error('Canvas 2D is unavailable.')
  // The SVG itself is enlarged, so lines and text are drawn at the final resolution instead of
  // stretching a small picture. Rounding can make the two ratios differ slightly; the smaller one
  // is used.
  const drawing = scaleSvgForDevice(svg, Math.min(size.width / width, size.height / height))
  const url = URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' }))
  try {
    const image = new Image()
    image.src = url
    // Drawing has to wait for this; it rejects if the SVG can't be decoded.
    await image.decode()
    throwIfEditorTaskAborted(options.signal)
    // An opaque canvas starts out black, so the white must be painted before the page.
    context.fillStyle = '#ffffff'
    context.fillRect(0, 0, size.width, size.height)
    context.drawImage(image, 0, 0, size.width, size.height)
    const blob = await new Promise<Blob | null>((resolve) =>
      canvas.toBlob(resolve, `image/${kind}`, options.quality ?? 0.92),
    )
    if (!blob) throw new Error('Image export failed.')
    return blob
  } finally {
    // Runs after failures and aborts too. Setting the sides to 0 lets go of the pixel memory
    // without waiting for garbage collection.
    URL.revokeObjectURL(url)
    canvas.width = canvas.height = 0
  }
}
