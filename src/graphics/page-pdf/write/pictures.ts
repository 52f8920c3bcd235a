import { PDFBool, type PDFDocument, PDFName, PDFRawStream, type PDFRef } from '@cantoo/pdf-lib'
import { zlibSync } from 'fflate'
import type { ImageItem, PackedPixels } from '../plan'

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

function embedPixels(document: PDFDocument, { width, height, colors, alpha }: PackedPixels, isSmooth: boolean): PDFRef {
  const embed = (data: Uint8Array, count: number, more: Record<string, PDFRef>) => {
    const values = {
      Type: 'XObject',
      Subtype: 'Image',
      Width: width,
      Height: height,
      BitsPerComponent: 8,
      ColorSpace: count === 3 ? 'DeviceRGB' : 'DeviceGray',
      Filter: 'FlateDecode',
      Interpolate: isSmooth,
      DecodeParms: { Predictor: 11, Colors: count, BitsPerComponent: 8, Columns: width },
      ...more,
    }
    return document.context.register(PDFRawStream.of(document.context.obj(values), data))
  }
  return embed(colors, 3, alpha ? { SMask: embed(alpha, 1, {}) } : {})
}

/** The browser reads a PNG in a tenth of the library's time. */
async function pixelsOfFile({ bytes, mimeType }: ImageItem): Promise<PackedPixels> {
  const bitmap = await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType }))
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  return packPixels(context)
}

const canReadPixels = () => typeof createImageBitmap === 'function' && typeof OffscreenCanvas === 'function'

/** `isSmooth`: readers may blend the pixels of small pictures, as browsers do. Files for archives don't allow it. */
export async function embedPicture(document: PDFDocument, item: ImageItem, isSmooth: boolean): Promise<PDFRef> {
  if (item.packed) return embedPixels(document, item.packed, isSmooth)
  if (item.canvas) return embedPixels(document, await packPixels(item.canvas.getContext('2d')!), isSmooth)
  if (item.mimeType === 'image/jpeg') {
    const picture = await document.embedJpg(item.bytes)
    await picture.embed()
    const file = document.context.lookup(picture.ref)
    if (isSmooth && file instanceof PDFRawStream) file.dict.set(PDFName.of('Interpolate'), PDFBool.True)
    return picture.ref
  }
  return canReadPixels()
    ? embedPixels(document, await pixelsOfFile(item), isSmooth)
    : (await document.embedPng(item.bytes)).ref
}

/** Names the content of a picture: the same logo stands on many pages, often drawn anew. */
export async function contentName({ bytes, canvas, packed }: ImageItem): Promise<string | undefined> {
  // Only secure pages have it.
  const { subtle } = globalThis.crypto ?? {}
  if (canvas || !subtle) return undefined
  const parts = packed ? [packed.colors, packed.alpha ?? new Uint8Array()] : [bytes]
  const names = parts.map(async (part) => {
    const hash = new Uint8Array(await subtle.digest('SHA-256', part as Uint8Array<ArrayBuffer>))
    return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
  })
  return (await Promise.all(names)).join(' ')
}
