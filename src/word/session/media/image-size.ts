/*
 * Finds the type and pixel size of a picture from its bytes. Types that the image model knows are
 * measured there; GIF, BMP and TIFF go to small header readers chosen by type. A size that can't
 * be read or isn't positive gives undefined.
 */
import { pictureTypeOf, type PictureType } from '@/graphics/pictures'
import { readImageSize, sniffEditableImageType } from '@/image/model'

export interface SniffedImage {
  readonly mimeType: string
  readonly width: number
  readonly height: number
}

type SizeReader = (view: DataView) => { readonly width: number; readonly height: number } | undefined

const gifSize: SizeReader = (view) =>
  view.byteLength >= 10 ? { width: view.getUint16(6, true), height: view.getUint16(8, true) } : undefined

/** A negative height marks rows from the top. */
const bmpSize: SizeReader = (view) => {
  // Byte 26 is where the height ends in the longer header: offset 22 plus 4 bytes.
  if (view.byteLength < 26) return undefined
  const headerSize = view.getUint32(14, true)
  // The 12-byte header stores 16-bit sides, those from 40 bytes on signed 32-bit ones.
  if (headerSize === 12) return { width: view.getUint16(18, true), height: view.getUint16(20, true) }
  if (headerSize < 40) return undefined
  return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) }
}

/**
 * Bounds the loop whatever count the file claims.
 */
const MOST_TIFF_ENTRIES = 4096
const [TIFF_WIDTH, TIFF_HEIGHT] = [256, 257]

const tiffSize: SizeReader = (view) => {
  const isLittle = view.getUint8(0) === 0x49
  const directory = view.getUint32(4, isLittle)
  if (directory + 2 > view.byteLength) return undefined
  const count = Math.min(MOST_TIFF_ENTRIES, view.getUint16(directory, isLittle))
  const values = new Map<number, number>()
  for (let index = 0; index < count; index++) {
    const entry = directory + 2 + 12 * index
    if (entry + 12 > view.byteLength) break
    const type = view.getUint16(entry + 2, isLittle)
    // Type 3 is a 16-bit value and type 4 a 32-bit one. Any other counts as 0, which
    // sniffImageSize turns into undefined.
    const value =
      type === 3 ? view.getUint16(entry + 8, isLittle) : type === 4 ? view.getUint32(entry + 8, isLittle) : 0
    values.set(view.getUint16(entry, isLittle), value)
  }
  return { width: values.get(TIFF_WIDTH) ?? 0, height: values.get(TIFF_HEIGHT) ?? 0 }
}

const OTHERS: Readonly<Partial<Record<PictureType, SizeReader>>> = {
  'image/gif': gifSize,
  'image/bmp': bmpSize,
  'image/tiff': tiffSize,
}

/** What a picture is and how large it is shown, by its first bytes. Nothing when they tell no size. */
export function sniffImageSize(bytes: Uint8Array): SniffedImage | undefined {
  const known = sniffEditableImageType(bytes)
  if (known) {
    try {
      return { mimeType: known, ...readImageSize(bytes) }
    } catch {
      return undefined
    }
  }
  const mimeType = pictureTypeOf(bytes)
  // tiffSize reads bytes 4 to 7 without a check of its own, so it relies on this minimum of 8.
  if (!mimeType || bytes.length < 8) return undefined
  const size = OTHERS[mimeType]?.(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength))
  return size && size.width > 0 && size.height > 0 ? { mimeType, ...size } : undefined
}

export const isTiff = (bytes: Uint8Array) => pictureTypeOf(bytes) === 'image/tiff'
