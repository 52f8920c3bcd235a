/*
 * Turns a picture record into bytes that can be stored as a file, with the matching extension.
 * Bitmaps are passed on from behind their marks, device-independent ones are encoded as PNG, and
 * metafiles are unpacked where needed.
 */
import { decodeDib, DEFAULT_LIMITS } from '@/graphics/metafile'
import { encodePng } from '@/graphics/pictures'
import { inflateSync } from 'fflate'
import { placeable } from './placeable'

/** A picture as drawings of older files keep it. */
export interface BlipRecord {
  readonly type: number
  readonly instance: number
  readonly content: Uint8Array
}

export interface BlipPicture {
  readonly bytes: Uint8Array
  readonly extension: 'png' | 'jpeg' | 'tiff' | 'emf' | 'wmf'
}

const BITMAPS: Readonly<Record<number, 'png' | 'jpeg' | 'tiff'>> = {
  0xf01d: 'jpeg',
  0xf01e: 'png',
  0xf029: 'tiff',
  0xf02a: 'jpeg',
}
const NEWER_METAFILE = 0xf01a
const OLDER_METAFILE = 0xf01b
const DIB = 0xf01f

/**
 * The range is wider than what `readBlip` can read, so a record may pass here and still give
 * nothing there.
 */
export const isBlip = ({ type }: { readonly type: number }): boolean => type >= NEWER_METAFILE && type <= 0xf117

/** Nothing for kinds that nobody shows. Damaged ones fail. `spend` is told how many bytes a packed picture takes. */
export function readBlip(
  { type, instance, content }: BlipRecord,
  spend: (bytes: number) => void,
): BlipPicture | undefined {
  // Some kinds have two marks of their content.
  const start = instance & 1 ? 32 : 16
  const extension = BITMAPS[type]
  // One more byte follows the marks, so the picture begins at 17 or 33. The result shares memory
  // with the record.
  if (extension) return { bytes: content.subarray(start + 1), extension }
  if (type === DIB) {
    const { width, height, pixels } = decodeDib(content.subarray(start + 1), DEFAULT_LIMITS)
    return { bytes: encodePng(new Uint8Array(pixels.buffer), width, height), extension: 'png' }
  }
  if (type !== NEWER_METAFILE && type !== OLDER_METAFILE) return undefined
  const view = new DataView(content.buffer, content.byteOffset + start, 34)
  const size = view.getUint32(0, true)
  const packed = content.subarray(start + 34)
  // Told before unpacking, so a caller can stop by throwing before `size` bytes are set aside.
  spend(Math.max(size, packed.length))
  // 0 means packed. `inflateSync` takes bare deflate data, hence the two bytes of zlib header are
  // skipped.
  const bytes = view.getUint8(32) === 0 ? inflateSync(packed.subarray(2), { out: new Uint8Array(size) }) : packed
  if (type === NEWER_METAFILE) return { bytes, extension: 'emf' }
  const [left, top, right, bottom] = [4, 8, 12, 16].map((at) => view.getInt32(at, true)) as [
    number,
    number,
    number,
    number,
  ]
  return { bytes: placeable(bytes, [left, top, right, bottom], view.getInt32(20, true)), extension: 'wmf' }
}
