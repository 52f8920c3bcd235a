/*
 * Brings pictures into a PDF and gives back references to them. Pixels that are already packed go
 * in directly, those of a canvas are packed first, and JPEG files are embedded as files. Other
 * files are decoded by the browser where it can do so, otherwise by the library. Apart from that,
 * a picture can be named by the hash of its content, so that equal ones are recognised.
 */
import { PDFBool, type PDFDocument, PDFName, PDFRawStream, type PDFRef } from '@cantoo/pdf-lib'
import type { ImageItem, PackedPixels } from '../plan'
import { packPixels, pixelsOf } from './pixels'

function embedPixels(document: PDFDocument, { width, height, colors, alpha }: PackedPixels, isSmooth: boolean): PDFRef {
  const embed = (data: Uint8Array, count: number, more: Record<string, PDFRef>) => {
    // Predictor 11 fits the rows that the packing writes: a leading byte 1, then differences to
    // the left neighbour. Colour rows thus hold 3 * width + 1 bytes, alpha rows width + 1, and
    // `count` has to match.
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

const canReadPixels = () => typeof createImageBitmap === 'function' && typeof OffscreenCanvas === 'function'

/** Reads pixels elsewhere than in the page's own thread. */
export type ReadPixels = (picture: Blob) => Promise<PackedPixels>

/** `isSmooth`: readers may blend the pixels of small pictures, as browsers do. Files for archives don't allow it. */
export async function embedPicture(
  document: PDFDocument,
  item: ImageItem,
  isSmooth: boolean,
  readPixels: ReadPixels = pixelsOf,
): Promise<PDFRef> {
  if (item.packed) return embedPixels(document, item.packed, isSmooth)
  if (item.canvas) return embedPixels(document, await packPixels(item.canvas.getContext('2d')!), isSmooth)
  if (item.mimeType === 'image/jpeg') {
    const picture = await document.embedJpg(item.bytes)
    // The library would otherwise write the picture only when the document is flushed, and the
    // lookup below would find no stream to mark.
    await picture.embed()
    const file = document.context.lookup(picture.ref)
    if (isSmooth && file instanceof PDFRawStream) file.dict.set(PDFName.of('Interpolate'), PDFBool.True)
    return picture.ref
  }
  if (!canReadPixels()) return (await document.embedPng(item.bytes)).ref
  const file = new Blob([item.bytes as Uint8Array<ArrayBuffer>], { type: item.mimeType })
  return embedPixels(document, await readPixels(file), isSmooth)
}

/** Names the content of a picture: the same logo stands on many pages, often drawn anew. */
export async function contentName({ bytes, canvas, packed }: ImageItem): Promise<string | undefined> {
  // Only secure pages have it.
  const { subtle } = globalThis.crypto ?? {}
  // Without a name, the caller can't tell whether it has met this picture before.
  if (canvas || !subtle) return undefined
  const parts = packed ? [packed.colors, packed.alpha ?? new Uint8Array()] : [bytes]
  const names = parts.map(async (part) => {
    const hash = new Uint8Array(await subtle.digest('SHA-256', part as Uint8Array<ArrayBuffer>))
    // Padding keeps two digits for every byte, so 5 becomes `05` and each hash has 64 characters.
    return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
  })
  return (await Promise.all(names)).join(' ')
}
