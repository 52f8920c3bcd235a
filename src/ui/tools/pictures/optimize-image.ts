/*
 * Makes a smaller file of a picture in two parts: a pure calculation of type, size and quality,
 * and the canvas work that carries it out. Bytes are loaded and decoded first, because the plan
 * needs the real pixel size and the type of the input; the plan then sizes the canvas and steers
 * the encoder. The result repeats the plan next to the byte counts, and it is returned even when
 * the new file is larger than the old one.
 */
import {
  checkAborted,
  checkSize,
  createCanvas,
  decodeImageForCanvas,
  encodeCanvas,
  fillBackground,
  loadImageBlob,
  MAX_PIXELS,
  outputType,
  pictureFailure,
  qualityFor,
} from './picture-canvas'
import type { PictureFormat, PictureSize, PictureSource } from './picture-canvas'

export interface OptimizationLimits {
  readonly format?: PictureFormat
  /** Pixels of the longer side. */
  readonly maxDimension?: number
  /**
   * Takes the place of MAX_PIXELS, even when it is larger; zero, negative or non-finite values
   * fall back to MAX_PIXELS.
   */
  readonly maxPixels?: number
  /** 0.1 to 1; 0.82 unless given. */
  readonly quality?: number
}

export interface OptimizationPlan extends PictureSize {
  readonly mimeType: string
  readonly quality?: number
  /** Output size over input size; at most 1. */
  readonly scale: number
}

export interface OptimizationOptions extends OptimizationLimits {
  /** Behind transparent parts of a JPEG; white unless given. */
  readonly background?: string
  readonly signal?: AbortSignal
}

export interface OptimizationResult extends OptimizationPlan {
  readonly blob: Blob
  readonly inputBytes: number
  readonly outputBytes: number
  /** Negative when the picture grew. */
  readonly savedBytes: number
  readonly savedRatio: number
}

export function planImageOptimization(
  size: PictureSize,
  inputType: string,
  { format = 'original', maxDimension, maxPixels, quality }: OptimizationLimits = {},
): OptimizationPlan {
  checkSize(size, 'Image')
  const { width, height } = size
  const mimeType = outputType(format, inputType)
  const longest = Math.max(width, height)
  const dimension = Number.isFinite(maxDimension) ? Math.max(1, Math.floor(maxDimension!)) : longest
  const pixels = Number.isFinite(maxPixels) && maxPixels! > 0 ? Math.floor(maxPixels!) : MAX_PIXELS
  // The strictest limit wins, and 1 keeps small pictures from being enlarged. With no limits, 8000
  // × 6000 gives the square root of 40/48, about 0.913, hence 7303 × 5477.
  const scale = Math.min(1, dimension / longest, Math.sqrt(pixels / (width * height)))
  return {
    mimeType,
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
    ...qualityFor(mimeType, quality, 0.82),
    scale,
  }
}

/** Makes a smaller file of a picture. The picture itself stays as it is. */
export async function optimizeImage(
  source: PictureSource,
  { background, signal, ...limits }: OptimizationOptions = {},
): Promise<OptimizationResult> {
  const input = await loadImageBlob(source, signal)
  // A Blob is handed through by loadImageBlob without a look at its size, and savedRatio divides
  // by it below.
  if (!input.size) throw pictureFailure('empty', 'The selected image is empty.')
  const picture = await decodeImageForCanvas(input, signal)
  try {
    const plan = planImageOptimization(picture, input.type, limits)
    const canvas = createCanvas(plan)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Image optimization requires a 2D canvas context.')
    // Has to come before the drawing, which it would otherwise cover.
    fillBackground(context, plan.mimeType, background)
    context.imageSmoothingQuality = 'high'
    context.drawImage(picture.source, 0, 0, plan.width, plan.height)
    const blob = await encodeCanvas(canvas, plan.mimeType, plan.quality)
    // Encoding takes no signal, so an abort during it is noticed only here.
    checkAborted(signal)
    const savedBytes = input.size - blob.size
    return {
      ...plan,
      blob,
      inputBytes: input.size,
      outputBytes: blob.size,
      savedBytes,
      savedRatio: savedBytes / input.size,
    }
  } finally {
    picture.close()
  }
}
