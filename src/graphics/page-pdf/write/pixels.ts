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

/** What isn't seen has the colour beside it: readers blend the edges of what is seen with that. It takes no room. */
async function channelsOf({ data, width, height }: ImageData): Promise<Channels> {
  const rowLength = 3 * width + 1
  const colors = new Uint8Array(height * rowLength)
  const alpha = new Uint8Array(height * (width + 1))
  let isOpaque = true
  let firstSeen = -1
  for (let row = 0; row < height; row++) {
    if (row > 0 && (row * width) % PIXELS_AT_ONCE < width) await new Promise((resolve) => setTimeout(resolve))
    const [start, end] = [4 * row * width, 4 * (row + 1) * width]
    let [at, veil] = [row * rowLength, row * (width + 1)]
    let seen = start
    while (seen < end && data[seen + 3] === 0) seen += 4
    if (seen === end) {
      isOpaque = false
      alpha[veil] = 1
      if (firstSeen >= 0) colors.copyWithin(at, at - rowLength, at)
      continue
    }
    // Each byte is written as what it adds to that of its left neighbour.
    colors[at++] = alpha[veil++] = 1
    let [red, green, blue, shown] = [0, 0, 0, 0]
    let [r, g, b] = [data[seen]!, data[seen + 1]!, data[seen + 2]!]
    for (let pixel = start; pixel < end; pixel += 4) {
      const opacity = data[pixel + 3]!
      if (opacity !== 0) [r, g, b] = [data[pixel]!, data[pixel + 1]!, data[pixel + 2]!]
      colors[at++] = r - red
      colors[at++] = g - green
      colors[at++] = b - blue
      alpha[veil++] = opacity - shown
      if (opacity !== 255) isOpaque = false
      ;[red, green, blue, shown] = [r, g, b, opacity]
    }
    if (firstSeen >= 0) continue
    firstSeen = row
    for (let above = 0; above < row; above++) colors.copyWithin(above * rowLength, row * rowLength, at)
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
