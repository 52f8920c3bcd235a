import { keepPhotoNotes } from '@/graphics/pictures'
import { shownUpright } from '@/graphics/pictures/view'
import { cropInsetsForAspectRatio, transformImage } from '@/ui/tools'
import type { ImageCrop, ImageEditState, ImageOutputFormat, ImageSize } from '../model'
import { adjustPixels } from './adjust-pixels'

/** What the result of an edit may have. */
export const maxImagePixels = 100_000_000

export interface RenderImageOptions {
  readonly format: ImageOutputFormat
  readonly signal?: AbortSignal
}

/** A new picture by a state: cropped, coloured, turned, mirrored, scaled and encoded, with what its camera noted. */
export async function renderImage(source: Blob, state: ImageEditState, options: RenderImageOptions): Promise<Blob> {
  const { adjustments, crop, rotation, flipHorizontal, flipVertical, quality, maxDimension } = state
  const isColored = Object.values(adjustments).some((value) => value !== 0)
  const { blob } = await transformImage(await shownUpright(source), {
    ...options,
    crop: { insets: crop },
    rotation,
    flipHorizontal,
    flipVertical,
    quality,
    maxPixels: maxImagePixels,
    // Cutting and scaling make even the largest photo small enough.
    maxSourcePixels: Infinity,
    background: '#FFFFFF',
    ...(maxDimension > 0 && { maxDimension }),
    ...(isColored && { recolor: (pixels, scale) => adjustPixels(pixels, adjustments, scale, options.signal) }),
  })
  return keepPhotoNotes(source, blob)
}

/** The largest part of a picture that has the ratio of width to height, from its middle. */
export const cropForRatio = (size: ImageSize, ratio: number): ImageCrop => cropInsetsForAspectRatio(size, ratio)
