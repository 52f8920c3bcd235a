/*
 * Reads the small fields that several record and object decoders share: rectangles, packed
 * integers and lists of points, and tells an image's type from its first bytes. Flags choose
 * between the encodings of a list, and the number of bytes read is returned with it so that the
 * caller can go on behind it. Packed integers and point lists give undefined when the data ends
 * too soon.
 */
import type { BinaryReader } from '../binary-reader'
import type { Point, Rect } from '../geometry'

/**
 * Counts come from the file, so they are held to this before they size an array.
 */
export const MAX_COUNT = 1_000_000

export const COMPRESSED = 0x4000
export const RELATIVE = 0x800

/** Position and size: 16-bit integers when compressed, else 32-bit reals. */
export function readEmfPlusRect(reader: BinaryReader, offset: number, isCompressed: boolean): Rect {
  const read = (index: number): number =>
    isCompressed ? reader.i16(offset + index * 2) : reader.f32(offset + index * 4)
  const [x, y, width, height] = [read(0), read(1), read(2), read(3)]
  return { left: x, top: y, right: x + width, bottom: y + height }
}

export const rectSize = (flags: number): number => (flags & COMPRESSED ? 8 : 16)

/** An integer of 7 or 15 bits; the highest bit of the first byte tells which. */
function readPackedInteger(
  reader: BinaryReader,
  offset: number,
  end: number,
  longBit: number,
): { value: number; bytesRead: number } | undefined {
  if (offset >= end) return undefined
  const first = reader.u8(offset)
  // Shifting up and back down by 25 carries the sign of the 7 bits: 0x3f gives 63 and 0x7f gives
  // -1.
  if ((first & 0x80) !== longBit) return { value: (first << 25) >> 25, bytesRead: 1 }
  if (offset + 1 >= end) return undefined
  // The first byte supplies the sign and the upper 7 bits. With the long bit set to 0x80, the
  // bytes 0x81 0x02 give 256 + 2 = 258, and 0xff 0xfe give -2.
  return { value: (((first & 0x7f) << 25) >> 17) | reader.u8(offset + 1), bytesRead: 2 }
}

export const readEmfPlusRelativeInteger = (
  reader: BinaryReader,
  offset: number,
  end: number,
): { value: number; bytesRead: number } | undefined => readPackedInteger(reader, offset, end, 0x80)

/** The same with the opposite sense of the highest bit. */
export const readTsClipInteger = (
  reader: BinaryReader,
  offset: number,
  end: number,
): { value: number; bytesRead: number } | undefined => readPackedInteger(reader, offset, end, 0)

export function readEmfPlusPoints(
  reader: BinaryReader,
  offset: number,
  count: number,
  flags: number,
  end = reader.length,
): { points: Point[]; bytesRead: number } | undefined {
  if (count > MAX_COUNT || offset > end || end > reader.length) return undefined
  // Relative points take precedence over the compressed flag. Their size varies, so the length
  // check below can't be made for them in advance.
  if (flags & RELATIVE) return readRelativePoints(reader, offset, count, end)
  const size = flags & COMPRESSED ? 4 : 8
  if (count * size > end - offset) return undefined
  const points = Array.from({ length: count }, (_, index) => {
    const place = offset + index * size
    return size === 4 ? reader.shortPoint(place) : { x: reader.f32(place), y: reader.f32(place + 4) }
  })
  return { points, bytesRead: count * size }
}

/** Each point as its distance from the one before. */
function readRelativePoints(
  reader: BinaryReader,
  offset: number,
  count: number,
  end: number,
): { points: Point[]; bytesRead: number } | undefined {
  const points: Point[] = []
  let position = offset
  let x = 0
  let y = 0
  for (let index = 0; index < count; index++) {
    const dx = readEmfPlusRelativeInteger(reader, position, end)
    const dy = dx && readEmfPlusRelativeInteger(reader, position + dx.bytesRead, end)
    // A missing dx leaves dy undefined too, so one test covers both. A distance of 0 passes,
    // because the result is an object.
    if (!dy) return undefined
    position += dx.bytesRead + dy.bytesRead
    // Sums start at 0, 0: distances 5, 5 and then -2, 1 give the points 5, 5 and 3, 6.
    x += dx.value
    y += dy.value
    points.push({ x, y })
  }
  return { points, bytesRead: position - offset }
}

export function sniffImageMimeType(bytes: Uint8Array): string {
  const starts = (offset: number, ...expected: number[]): boolean =>
    expected.every((byte, index) => bytes[offset + index] === byte)
  if (bytes.length >= 8 && starts(0, 0x89, 0x50, 0x4e, 0x47)) return 'image/png'
  if (bytes.length >= 3 && starts(0, 0xff, 0xd8)) return 'image/jpeg'
  // Both marks must match, at offsets 0 and 8, because the first one alone belongs to a container
  // used for other data as well.
  if (bytes.length >= 12 && starts(0, 0x52, 0x49, 0x46, 0x46) && starts(8, 0x57, 0x45, 0x42, 0x50)) return 'image/webp'
  return 'application/octet-stream'
}
