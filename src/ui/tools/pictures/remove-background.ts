import {
  checkAborted,
  createCanvas,
  decodeImageForCanvas,
  encodeCanvas,
  loadImageBlob,
  pictureFailure,
} from './picture-canvas'
import type { PictureSize, PictureSource } from './picture-canvas'
import type { TransformResult } from './transform-image'

export interface BackgroundRemovalOptions {
  /** How far a colour may be from the background's, 0 to 441; 58 unless given. */
  readonly tolerance?: number
  /** The width of the fade beyond it; 24 unless given. */
  readonly feather?: number
  readonly signal?: AbortSignal
}

/** A better judge of what is background, such as a service of the host. Answers a PNG. */
export interface BackgroundRemovalProvider {
  removeBackground(picture: Blob, options: BackgroundRemovalOptions): Promise<Blob>
}

export async function removeImageBackground(
  source: PictureSource,
  { tolerance = 58, feather = 24, signal }: BackgroundRemovalOptions = {},
  provider?: BackgroundRemovalProvider | null,
): Promise<TransformResult> {
  const input = await loadImageBlob(source, signal)
  if (provider) {
    const blob = await provider.removeBackground(input, { tolerance, feather, signal })
    const { width, height, close } = await decodeImageForCanvas(blob, signal)
    close()
    return { blob, mimeType: 'image/png', width, height }
  }
  const picture = await decodeImageForCanvas(input, signal)
  try {
    const size = { width: picture.width, height: picture.height }
    if (size.width * size.height > 16_000_000) {
      throw pictureFailure('large', 'Local background removal is limited to 16 megapixels.')
    }
    const canvas = createCanvas(size)
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error('Background removal requires a 2D canvas context.')
    context.drawImage(picture.source, 0, 0)
    const pixels = context.getImageData(0, 0, size.width, size.height)
    await clearEdgeBackground(pixels.data, size, { tolerance, feather, signal })
    context.putImageData(pixels, 0, 0)
    const blob = await encodeCanvas(canvas, 'image/png')
    checkAborted(signal)
    return { blob, mimeType: 'image/png', ...size }
  } finally {
    picture.close()
  }
}

/**
 * Makes the background transparent: whatever is joined to the border and near the mean colour of the corners. The same
 * colour inside the subject stays. Gives way to the page every few milliseconds.
 */
export async function clearEdgeBackground(
  rgba: Uint8ClampedArray,
  { width, height }: PictureSize,
  { tolerance = 58, feather = 24, signal }: BackgroundRemovalOptions,
): Promise<void> {
  const corners = [0, width - 1, (height - 1) * width, height * width - 1]
  const mean = (channel: number) => corners.reduce((sum, corner) => sum + rgba[corner * 4 + channel]!, 0) / 4
  const [red, green, blue] = [mean(0), mean(1), mean(2)]
  const clear = Math.min(441, Math.max(0, tolerance))
  const fade = Math.max(0, feather)

  const visited = new Uint8Array(width * height)
  // Every pixel enters once, so that the list never needs more room than this.
  const waiting = new Uint32Array(width * height)
  let count = 0
  const visit = (pixel: number) => {
    if (visited[pixel]) return
    visited[pixel] = 1
    waiting[count++] = pixel
  }
  for (let x = 0; x < width; x++) {
    visit(x)
    visit((height - 1) * width + x)
  }
  for (let y = 1; y < height - 1; y++) {
    visit(y * width)
    visit(y * width + width - 1)
  }

  let pausedAt = performance.now()
  for (let steps = 1; count > 0; steps++) {
    if (steps % 4096 === 0) {
      checkAborted(signal)
      if (performance.now() - pausedAt > 12) {
        await new Promise((resolve) => setTimeout(resolve))
        pausedAt = performance.now()
      }
    }
    const pixel = waiting[--count]!
    const offset = pixel * 4
    const distance = Math.hypot(rgba[offset]! - red, rgba[offset + 1]! - green, rgba[offset + 2]! - blue)
    if (distance > clear + fade) continue
    const alpha = distance <= clear || fade === 0 ? 0 : Math.round((255 * (distance - clear)) / fade)
    // What was transparent before never comes back.
    rgba[offset + 3] = Math.min(rgba[offset + 3]!, alpha)
    const x = pixel % width
    if (x > 0) visit(pixel - 1)
    if (x < width - 1) visit(pixel + 1)
    if (pixel >= width) visit(pixel - width)
    if (pixel < (height - 1) * width) visit(pixel + width)
  }
}
