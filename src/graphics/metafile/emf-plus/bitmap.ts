/*
 * Turns the uncompressed pixels of an image object into a 32-bit bitmap. The header, palette and
 * row length are checked first, so that a pixel reader, picked once for the format, can run over
 * the rows with no range checks of its own. Data that doesn't fit the layout gives undefined,
 * which lets callers try it as a compressed image, while a size outside the limits throws.
 */
import type { BinaryReader } from '../binary-reader'
import { allocateRgbaDib, RGBA_DIB_BITS } from '../dib/rgba-dib'
import { exceedsBitmapLimits, type MetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'

const GRAY_16 = 4
const RGB_565 = 6
const ARGB_1555 = 7
const FORMATS_WITH_ALPHA = [10, 11, 13, 14]
const PREMULTIPLIED = [11, 14]
/** Bits a pixel, by the number of the format. */
const BITS = [0, 1, 4, 8, 16, 16, 16, 16, 24, 32, 32, 32, 48, 64, 64]
const INDEXED = 0x10000

export interface EmfPlusBitmap {
  readonly dib: Uint8Array
  readonly width: number
  readonly height: number
}

/** Reads an image object that holds plain pixels; gives nothing for any other. */
export function decodeEmfPlusBitmap(reader: BinaryReader, limits: MetafileLimits): EmfPlusBitmap | undefined {
  // The kind at offset 24 is tested before the size, so a compressed image with no size in its
  // header returns here and doesn't throw below.
  if (reader.length < 28 || reader.u32(4) !== 1 || reader.u32(24) !== 0) return undefined
  const width = Math.abs(reader.i32(8))
  const height = Math.abs(reader.i32(12))
  const stride = reader.i32(16)
  const format = reader.u32(20)
  if (width < 1 || height < 1 || exceedsBitmapLimits(width, height, limits)) {
    throw new MetafileParseError('EMF+ bitmap dimensions exceed configured limits', 8, 'limit-exceeded')
  }
  const bits = (format >>> 8) & 255
  // The depth stands twice: format number 10 must carry 32 in its second byte. Number 0 needs its
  // own test, since its depth of 0 would match; numbers past the table give undefined and fail.
  if ((format & 255) === 0 || BITS[format & 255] !== bits) return undefined
  let start = 28
  let palette = new Uint32Array()
  if (format & INDEXED) {
    if (!reader.contains(28, 8)) return undefined
    const count = reader.u32(32)
    if (count > 256 || !reader.contains(36, count * 4)) return undefined
    palette = Uint32Array.from({ length: count }, (_, index) => reader.u32(36 + index * 4))
    start = 36 + count * 4
  }
  const rowBytes = Math.abs(stride)
  // Rows are padded to 4 bytes: 10 pixels of 1 bit need 2 bytes, so the shortest row allowed is 4.
  const isSound =
    stride !== 0 && rowBytes >= Math.ceil((width * bits) / 8) && rowBytes % 4 === 0 && rowBytes <= limits.maxBytes
  if (!isSound || !reader.contains(start, rowBytes * height)) return undefined

  const dib = allocateRgbaDib(width, height)
  const readPixel = pixelReader(reader, format & 255, palette)
  for (let row = 0, to = RGBA_DIB_BITS; row < height; row++) {
    // A negative stride means that the rows are stored in reverse. With 3 rows of 8 bytes, output
    // row 0 then comes from start + 16.
    const from = start + rowBytes * (stride > 0 ? row : height - 1 - row)
    for (let x = 0; x < width; x++, to += 4) readPixel(from, x, dib, to)
  }
  return { dib, width, height }
}

/** Writes one pixel as blue, green, red and alpha. */
type PixelReader = (row: number, x: number, dib: Uint8Array, to: number) => void

function pixelReader(reader: BinaryReader, format: number, palette: Uint32Array): PixelReader {
  const view = reader.view
  const bits = BITS[format]!
  if (bits <= 8) {
    return (row, x, dib, to) => {
      const byte = view.getUint8(row + Math.floor((x * bits) / 8))
      // The leftmost pixel sits in the highest bits. At 4 bits, byte 0xa7 gives 10 for x = 0
      // (shift 4) and 7 for x = 1 (shift 0).
      const index = (byte >>> (8 - bits - ((x * bits) % 8))) & (2 ** bits - 1)
      // An index without a palette entry becomes an opaque grey of the same number: 5 gives
      // 0xff050505.
      const color = palette[index] ?? 0xff000000 + index * 0x10101
      for (let channel = 0; channel < 4; channel++) dib[to + channel] = color >>> (channel * 8)
    }
  }
  if (format === GRAY_16) {
    return (row, x, dib, to) => {
      // Dividing by 257 maps 65535 to exactly 255.
      dib.fill(Math.round(view.getUint16(row + x * 2, true) / 257), to, to + 3)
      dib[to + 3] = 255
    }
  }
  if (bits === 16) {
    const greenBits = format === RGB_565 ? 6 : 5
    return (row, x, dib, to) => {
      const value = view.getUint16(row + x * 2, true)
      dib[to] = Math.round(((value & 31) * 255) / 31)
      // Scaling by the largest value of the field, not shifting, lets full green (63 of 63, or 31
      // of 31) reach 255.
      dib[to + 1] = Math.round((((value >>> 5) & (2 ** greenBits - 1)) * 255) / (2 ** greenBits - 1))
      dib[to + 2] = Math.round((((value >>> (5 + greenBits)) & 31) * 255) / 31)
      dib[to + 3] = format === ARGB_1555 && !(value & 0x8000) ? 0 : 255
    }
  }
  const hasAlpha = FORMATS_WITH_ALPHA.includes(format)
  const isPremultiplied = PREMULTIPLIED.includes(format)
  const size = bits / 8
  const isDeep = bits > 32
  return (row, x, dib, to) => {
    const from = row + x * size
    for (let channel = 0; channel < (hasAlpha ? 4 : 3); channel++) {
      dib[to + channel] = isDeep
        ? Math.round(view.getUint16(from + channel * 2, true) / 257)
        : view.getUint8(from + channel)
    }
    if (!hasAlpha) dib[to + 3] = 255
    const alpha = dib[to + 3]!
    if (!isPremultiplied || alpha === 255) return
    for (let channel = 0; channel < 3; channel++) {
      // Undoes the multiplication by alpha: 64 at alpha 128 becomes 128. The cap matters when a
      // channel exceeds its alpha, as 200 at alpha 100 would give 510 and wrap in the byte array.
      dib[to + channel] = alpha === 0 ? 0 : Math.min(255, Math.round((dib[to + channel]! * 255) / alpha))
    }
  }
}
