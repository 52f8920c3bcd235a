/*
 * Turns a device-independent bitmap into RGBA rows from the top. The header is checked first, its
 * dimensions against the limits included, before a pixel array is allocated. Header, masks, colour
 * table and pixels lie one behind another, and each step finds its start from the lengths before
 * it, unless the caller gives the offset of the pixels. Run-length data then goes to its own
 * decoder; the rest is read line by line with a reader chosen once for the bitmap.
 */
import { BinaryReader } from '../binary-reader'
import { exceedsBitmapLimits, type MetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import type { PixelImage } from './rgba-dib'

interface Header {
  readonly size: number
  readonly width: number
  readonly height: number
  readonly isTopDown: boolean
  readonly bitCount: number
  readonly compression: number
  readonly imageSize: number
  readonly colorsUsed: number
  readonly entrySize: number
}

const RLE8 = 1
const RLE4 = 2
const BIT_FIELDS = 3
const ALPHA_BIT_FIELDS = 6
const CMYK = 11
const COMPRESSIONS = [0, RLE8, RLE4, BIT_FIELDS, ALPHA_BIT_FIELDS, CMYK]
const BIT_COUNTS = [1, 4, 8, 16, 24, 32]

/**
 * Headers of 12 bytes have 16-bit dimensions and neither compression nor counts; the others have
 * at least 40, which covers every read below. Faults end in a `MetafileParseError`.
 */
function readHeader(reader: BinaryReader, limits: MetafileLimits): Header {
  if (reader.length < 12) throw new MetafileParseError('DIB header is truncated', 0)
  const size = reader.u32(0)
  const isCore = size === 12
  if (!isCore) {
    if (size < 40 || size > reader.length) throw new MetafileParseError('Unsupported DIB header', 0)
    if (reader.u16(12) !== 1) throw new MetafileParseError('DIB plane count must be one', 12)
  }
  // Kept with its sign until `isTopDown` is known: -20 means 20 lines stored from the top.
  const storedHeight = isCore ? reader.u16(6) : reader.i32(8)
  const header: Header = {
    size,
    width: Math.abs(isCore ? reader.u16(4) : reader.i32(4)),
    height: Math.abs(storedHeight),
    isTopDown: storedHeight < 0,
    bitCount: reader.u16(isCore ? 10 : 14),
    compression: isCore ? 0 : reader.u32(16),
    imageSize: isCore ? 0 : reader.u32(20),
    colorsUsed: isCore ? 0 : reader.u32(32),
    entrySize: isCore ? 3 : 4,
  }
  const { width, height, bitCount, compression } = header
  if (width < 1 || height < 1 || exceedsBitmapLimits(width, height, limits)) {
    throw new MetafileParseError('DIB dimensions exceed configured limits', 4, 'limit-exceeded')
  }
  if (!BIT_COUNTS.includes(bitCount)) throw new MetafileParseError(`Unsupported ${bitCount}-bit DIB`, 14)
  if (!COMPRESSIONS.includes(compression)) {
    throw new MetafileParseError(`Unsupported DIB compression ${compression}`, 16)
  }
  const needed = { [RLE8]: 8, [RLE4]: 4, [CMYK]: 32 }[compression]
  if (needed !== undefined && needed !== bitCount) {
    throw new MetafileParseError(`DIB compression ${compression} is invalid for ${bitCount} bits per pixel`, 16)
  }
  if ((compression === RLE8 || compression === RLE4) && header.isTopDown) {
    throw new MetafileParseError('RLE-compressed DIBs cannot be top-down', 8)
  }
  return header
}

/** The masks of red, green, blue and alpha, and how many bytes they take behind the header. */
function readMasks(reader: BinaryReader, header: Header): { masks: readonly number[]; bytes: number } {
  const { size, bitCount, compression } = header
  // Behind a 40-byte header the masks take 12 or 16 bytes and push the colour table and pixels
  // back. From 52 bytes on they are part of the header, at the same offsets, and add nothing.
  if (compression === BIT_FIELDS || compression === ALPHA_BIT_FIELDS) {
    if (size === 40) {
      const count = compression === BIT_FIELDS ? 3 : 4
      const masks = Array.from({ length: count }, (_, index) => reader.u32(40 + index * 4))
      return { masks: [...masks, 0].slice(0, 4), bytes: count * 4 }
    }
    if (size >= 52) {
      return { masks: [reader.u32(40), reader.u32(44), reader.u32(48), size >= 56 ? reader.u32(52) : 0], bytes: 0 }
    }
  }
  if (bitCount === 16) return { masks: [0x7c00, 0x3e0, 0x1f, 0], bytes: 0 }
  return { masks: [0xff0000, 0xff00, 0xff, 0], bytes: 0 }
}

/** Takes a colour channel out of a pixel and spreads it over 0 to 255. */
function channelReader(mask: number): (value: number) => number {
  // Without this the division below would be 0 / 0.
  if (mask === 0) return () => 0
  // For 0x7c00 the lowest set bit is 0x400, so the shift is 10 and the maximum 31; a pixel of
  // 0x4210 then gives 16 and, spread, 132.
  const shift = 31 - Math.clz32(mask & -mask)
  const maximum = mask >>> shift
  return (value) => Math.round((((value & mask) >>> shift) / maximum) * 255)
}

/** Four bytes for each value that a pixel can have. */
function readColorTable(reader: BinaryReader, header: Header, start: number, end: number): Uint8Array {
  const { bitCount, colorsUsed, entrySize } = header
  const possible = 2 ** bitCount
  const count = colorsUsed || possible
  // A table that doesn't fit before `end` is replaced as a whole by a ramp of greys: of 16
  // entries, number 5 becomes 85.
  const isComplete = start + count * entrySize <= end
  // Room for all possible values, so that no pixel can point outside: 4 bits with three colours
  // used give 16 entries, and 3 to 15 stay opaque black.
  const table = new Uint8Array(possible * 4)
  for (let index = 0; index < possible; index++) {
    table[index * 4 + 3] = 255
    if (index >= count) continue
    const offset = start + index * entrySize
    const gray = count === 1 ? 0 : Math.round((index / (count - 1)) * 255)
    for (let channel = 0; channel < 3; channel++) {
      table[index * 4 + channel] = isComplete ? reader.u8(offset + 2 - channel) : gray
    }
  }
  return table
}

/** Gives the pixels of a bitmap; those that a shortened stream leaves out are transparent. */
export function decodeDib(
  bytes: Uint8Array,
  limits: MetafileLimits,
  bitsOffset?: number,
  alphaFromTopByte = false,
): PixelImage {
  const reader = new BinaryReader(bytes)
  const header = readHeader(reader, limits)
  const { width, height, bitCount, compression } = header
  const { masks, bytes: maskBytes } = readMasks(reader, header)
  const tableStart = header.size + maskBytes
  // Counts the declared colours even if pixels can't reach them all, because the pixels start
  // behind them.
  const tableBytes = bitCount <= 8 ? (header.colorsUsed || 2 ** bitCount) * header.entrySize : 0
  const table =
    bitCount <= 8 ? readColorTable(reader, header, tableStart, bitsOffset ?? reader.length) : new Uint8Array()
  const start = bitsOffset ?? tableStart + tableBytes
  if (compression === RLE8 || compression === RLE4) return decodeRuns(reader, header, table, start)

  // Lines are filled up to whole groups of 4 bytes: 5 pixels of 24 bits need 15 and take 16.
  const stride = 4 * Math.floor((width * bitCount + 31) / 32)
  reader.require(start, stride * height)
  const pixels = new Uint8ClampedArray(width * height * 4)
  const readRow = rowReader(reader.view, header, table, masks, alphaFromTopByte)
  for (let row = 0; row < height; row++) {
    // Bottom-up bitmaps are turned here: of three lines, row 0 comes from the last one stored.
    readRow(start + stride * (header.isTopDown ? row : height - 1 - row), pixels, row * width * 4)
  }
  return { width, height, pixels }
}

type RowReader = (from: number, pixels: Uint8ClampedArray, to: number) => void

function rowReader(
  view: DataView,
  { width, bitCount, compression }: Header,
  table: Uint8Array,
  masks: readonly number[],
  alphaFromTopByte: boolean,
): RowReader {
  if (bitCount <= 8) {
    const perByte = 8 / bitCount
    const mask = 2 ** bitCount - 1
    return (from, pixels, to) => {
      for (let x = 0; x < width; x++, to += 4) {
        // The leftmost pixel sits in the highest bits: at 4 bits, x = 0 shifts by 4 and x = 1 by
        // 0.
        const shift = 8 - bitCount * ((x % perByte) + 1)
        const entry = ((view.getUint8(from + Math.floor(x / perByte)) >>> shift) & mask) * 4
        pixels[to] = table[entry]!
        pixels[to + 1] = table[entry + 1]!
        pixels[to + 2] = table[entry + 2]!
        pixels[to + 3] = 255
      }
    }
  }
  if (bitCount === 24) {
    return (from, pixels, to) => {
      for (let x = 0; x < width; x++, to += 4, from += 3) {
        pixels[to] = view.getUint8(from + 2)
        pixels[to + 1] = view.getUint8(from + 1)
        pixels[to + 2] = view.getUint8(from)
        pixels[to + 3] = 255
      }
    }
  }
  if (compression === CMYK) {
    return (from, pixels, to) => {
      for (let x = 0; x < width; x++, to += 4, from += 4) {
        const black = view.getUint8(from + 3)
        // The clamped array stops at zero: 255 - 200 - 100 is stored as 0.
        for (let ink = 0; ink < 3; ink++) pixels[to + ink] = 255 - view.getUint8(from + ink) - black
        pixels[to + 3] = 255
      }
    }
  }
  const [red, green, blue, alpha] = masks.map(channelReader)
  const size = bitCount / 8
  return (from, pixels, to) => {
    for (let x = 0; x < width; x++, to += 4, from += size) {
      const value = size === 2 ? view.getUint16(from, true) : view.getUint32(from, true)
      pixels[to] = red!(value)
      pixels[to + 1] = green!(value)
      pixels[to + 2] = blue!(value)
      // An alpha mask wins, then the top byte if the caller asks for it and there is one;
      // otherwise the pixel is opaque.
      pixels[to + 3] = masks[3] ? alpha!(value) : alphaFromTopByte && size === 4 ? value >>> 24 : 255
    }
  }
}

/** Runs of equal pixels and runs of different ones, from the lowest line up. */
function decodeRuns(reader: BinaryReader, header: Header, table: Uint8Array, start: number): PixelImage {
  const { width, height, imageSize, compression } = header
  const pixels = new Uint8ClampedArray(width * height * 4)
  // An image size of zero says nothing about the length, so the runs may then reach to the end of
  // the buffer.
  const end = imageSize === 0 ? reader.length : Math.min(reader.length, start + imageSize)
  reader.require(start, Math.min(2, Math.max(0, end - start)))
  const isHalfBytes = compression === RLE4
  let position = start
  let x = 0
  let y = height - 1
  const next = (): number => {
    if (position >= end) {
      throw new MetafileParseError('RLE-compressed DIB data is truncated', position, 'truncated-record')
    }
    return reader.u8(position++)
  }
  const put = (index: number): void => {
    // Pixels outside are dropped but still counted in `x`, so a run that is too long never spills
    // into the next line.
    if (x >= 0 && x < width && y >= 0 && y < height) {
      pixels.set(table.subarray(index * 4, index * 4 + 4), (y * width + x) * 4)
    }
    x++
  }
  while (position < end && y >= 0) {
    const count = next()
    const value = next()
    if (count > 0) {
      for (let index = 0; index < count; index++) {
        // At 4 bits two colours alternate: a count of 5 with 0x12 gives 1, 2, 1, 2, 1.
        put(isHalfBytes ? (index % 2 ? value & 15 : value >>> 4) : value)
      }
    } else if (value === 0) {
      x = 0
      y--
    } else if (value === 1) break
    else if (value === 2) {
      // Moves right and up; `y` counts from the top, hence the minus. Pixels jumped over stay
      // transparent.
      x += next()
      y -= next()
    } else {
      const length = isHalfBytes ? Math.ceil(value / 2) : value
      for (let index = 0; index < length; index++) {
        const byte = next()
        if (!isHalfBytes) put(byte)
        else {
          put(byte >>> 4)
          // With an odd number of pixels the last low half is filler: 5 pixels take 3 bytes.
          if (index * 2 + 1 < value) put(byte & 15)
        }
      }
      // These runs are filled up to an even number of bytes; without this read all later pairs
      // would be off by one.
      if (length % 2) next()
    }
  }
  return { width, height, pixels }
}
