import { zlibSync } from 'fflate'
import type { PackedPixels } from '../plan'

/** More pixels are brought into the form of the file in several turns, between which the page lives on. */
const PIXELS_AT_ONCE = 2_000_000

/** Pixels as rows of differences, which take the least room: a PDF reader adds them up again. */
interface Channels {
  readonly colors: Uint8Array
  readonly alpha: Uint8Array
  readonly isOpaque: boolean
}

async function channelsOf({ data, width, height }: ImageData): Promise<Channels> {
  const colors = new Uint8Array(height * (3 * width + 1))
  const alpha = new Uint8Array(height * (width + 1))
  let [at, veil, isOpaque] = [0, 0, true]
  for (let row = 0; row < height; row++) {
    if (row > 0 && (row * width) % PIXELS_AT_ONCE < width) await new Promise((resolve) => setTimeout(resolve))
    // Each byte is written as what it adds to that of its left neighbour.
    colors[at++] = alpha[veil++] = 1
    let [red, green, blue, shown] = [0, 0, 0, 0]
    for (let pixel = 4 * row * width, end = pixel + 4 * width; pixel < end; pixel += 4) {
      const opacity = data[pixel + 3]!
      // What isn't seen has no colour, which takes less room.
      const [r, g, b] = opacity === 0 ? [red, green, blue] : [data[pixel]!, data[pixel + 1]!, data[pixel + 2]!]
      colors[at++] = r - red
      colors[at++] = g - green
      colors[at++] = b - blue
      alpha[veil++] = opacity - shown
      if (opacity !== 255) isOpaque = false
      ;[red, green, blue, shown] = [r, g, b, opacity]
    }
  }
  return { colors, alpha, isOpaque }
}

export async function deflated(bytes: Uint8Array): Promise<Uint8Array> {
  // Older browsers pack in the page's own thread.
  if (typeof CompressionStream !== 'function') return zlibSync(bytes)
  const { body } = new Response(bytes as Uint8Array<ArrayBuffer>)
  const stream = body!.pipeThrough(new CompressionStream('deflate'))
  return new Uint8Array(await new Response(stream).arrayBuffer())
}

/** The pixels of a canvas as a file holds them. */
export async function packPixels(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
): Promise<PackedPixels> {
  const { width, height } = context.canvas
  const { colors, alpha, isOpaque } = await channelsOf(context.getImageData(0, 0, width, height))
  const [packed, veil] = await Promise.all([deflated(colors), isOpaque ? undefined : deflated(alpha)])
  return { width, height, colors: packed, ...(veil && { alpha: veil }) }
}

/** Those of a picture file, or of what was painted. The browser reads a PNG in a tenth of a library's time. */
export async function pixelsOf(picture: Blob | ImageBitmap): Promise<PackedPixels> {
  const bitmap = picture instanceof Blob ? await createImageBitmap(picture) : picture
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  return packPixels(context)
}

export interface Redrawing {
  readonly type: 'image/png' | 'image/jpeg'
  /** How much smaller each side becomes. */
  readonly share: number
}

/** A picture as every reader of files shows it, and no finer than needed. */
export async function redrawn(picture: ImageBitmapSource, { type, share }: Redrawing): Promise<Blob> {
  const bitmap = await createImageBitmap(picture)
  const side = (length: number) => Math.max(1, Math.round(length * share))
  const canvas = new OffscreenCanvas(side(bitmap.width), side(bitmap.height))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  if (type === 'image/jpeg') {
    // Where a damaged photo has lost its pixels, black would show.
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  return canvas.convertToBlob({ type, quality: 0.93 })
}
