/*
 * Decodes the first picture of a HEIC file with libheif and writes it as PNG or JPEG. The decoder
 * fills an ImageData marked with the photo's colour space, which is shrunk to the import limits as
 * a bitmap and then encoded by a canvas. It works on a page as well as in a worker, and keeps the
 * loaded library for later calls.
 */
import createLibrary from 'libheif-js/libheif-wasm/libheif-bundle.mjs'
import { importFailure, maxImportPixels, importedSize } from './decode-to-png'
import type { ImageSize } from '../model'
import { heicColourSpace } from './heic-colours'

interface HeifImage {
  get_width(): number
  get_height(): number
  display(target: ImageData, done: (target: ImageData | null) => void): void
  /**
   * The garbage collector doesn't reach the library's own memory, so each decoded image has to be
   * given back by hand.
   */
  free(): void
}

interface HeifLibrary {
  readonly HeifDecoder: new () => { decode(bytes: Uint8Array): readonly HeifImage[] }
}

let library: HeifLibrary | undefined
/**
 * Canvases heed this for JPEG and ignore it for PNG.
 */
const JPEG_QUALITY = 0.94

/** PNG files keep every pixel, which takes a phone seconds to write. See-through pictures become PNG in any case. */
export type DecodedType = 'image/png' | 'image/jpeg'

export interface HeicPhoto {
  readonly bytes: Uint8Array
  /**
   * A wish: a picture with see-through pixels becomes PNG even if JPEG is asked for.
   */
  readonly type: DecodedType
}

export interface DecodedHeic {
  readonly picture: Blob
  readonly size: ImageSize
  /** That of the photo, which may be larger. */
  readonly whole: ImageSize
}

/** The first picture of a HEIC file. */
export async function decodeHeicPixels({ bytes, type }: HeicPhoto): Promise<DecodedHeic> {
  library ??= (await createLibrary()) as HeifLibrary
  const images = new library.HeifDecoder().decode(bytes)
  const [image] = images
  if (!image) throw importFailure('damaged', 'The HEIC file holds no picture.')
  try {
    const size = { width: image.get_width(), height: image.get_height() }
    // Checked before the pixels are allocated at four bytes each. The bound is 128 million pixels:
    // 12000 × 10000 passes, 12000 × 11000 doesn't.
    if (size.width * size.height > 8 * maxImportPixels) {
      throw importFailure('tooLarge', 'The HEIC picture is too large.')
    }
    const pixels = await new Promise<ImageData>((resolve, reject) => {
      // The colour space only labels the numbers, it doesn't change them. The conversion happens
      // later, when the bitmap is drawn on a canvas.
      image.display(new ImageData(size.width, size.height, { colorSpace: heicColourSpace(bytes) }), (shown) => {
        if (shown) resolve(shown)
        else reject(importFailure('damaged', 'The HEIC picture could not be decoded.'))
      })
    })
    // A photo of 8000 × 6000 has three times the allowed pixels, so both sides shrink by the root
    // of three, to 4619 × 3464.
    const target = importedSize(size)
    const bitmap = await createImageBitmap(pixels, {
      resizeWidth: target.width,
      resizeHeight: target.height,
      resizeQuality: 'high',
    })
    const picture = await writePicture(bitmap, isSeeThrough(pixels) ? 'image/png' : type)
    return { picture, size: target, whole: size }
  } finally {
    // Frees the pictures after the first too, and does so when decoding fails.
    for (const each of images) each.free()
  }
}

/** Cut-outs are: a JPEG file would put them on a ground of its own. */
function isSeeThrough({ data }: ImageData): boolean {
  // Every fourth byte, from index 3, is a pixel's alpha. An opaque photo is read to its end, any
  // other only to its first see-through pixel.
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return true
  return false
}

async function writePicture(bitmap: ImageBitmap, type: DecodedType): Promise<Blob> {
  const { width, height } = bitmap
  // Workers have no document, so they need an OffscreenCanvas. Pages use a canvas element, which
  // also serves browsers without OffscreenCanvas.
  if (typeof document === 'undefined') {
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
    return canvas.convertToBlob({ type, quality: JPEG_QUALITY })
  }
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  return new Promise((resolve, reject) => {
    const take = (blob: Blob | null) => (blob ? resolve(blob) : reject(new Error('The picture could not be written.')))
    canvas.toBlob(take, type, JPEG_QUALITY)
  })
}
