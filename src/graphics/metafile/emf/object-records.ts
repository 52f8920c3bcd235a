/*
 * Decodes the records that create, select, change and delete drawing objects such as pens, brushes
 * and palettes. Each command carries the handle from offset 8, by which later records refer to the
 * object; nothing is looked up or stored here. Bitmaps used as patterns are joined into one block
 * of bytes, and lists are measured against the record before they are read.
 */
import type { BinaryReader } from '../binary-reader'
import { type ColorText, gdiColor } from '../color'
import type { BrushObject, PatternBrushObject } from '../drawing-objects'
import { type EmfDecoder, type EmfDecoders, MAX_COUNT } from './decoder'
import { NO_COLOR_MANAGEMENT, noop } from './state-records'

/** Header and pixels of a bitmap stand apart in the record. Nothing when either is missing. */
export function joinDibRanges(reader: BinaryReader, ranges: number): { dib: Uint8Array; bitsOffset: number } {
  // Four fields follow one another: offset and size of the header, then offset and size of the
  // pixels. Both offsets count from the start of the record.
  const [headerOffset, headerSize, bitsOffset, bitsSize] = [0, 4, 8, 12].map((offset) => reader.u32(ranges + offset))
  if (!headerOffset || !headerSize || !bitsOffset || !bitsSize) {
    return { dib: new Uint8Array(), bitsOffset: headerSize! }
  }
  const header = reader.slice(headerOffset, headerSize)
  const bits = reader.slice(bitsOffset, bitsSize)
  // Whatever stood between the two ranges is dropped. A header of 40 bytes and pixels of 32 give
  // 72 bytes, with the pixels at 40.
  const dib = new Uint8Array(headerSize + bitsSize)
  dib.set(header)
  dib.set(bits, headerSize)
  return { dib, bitsOffset: headerSize }
}

/** Four bytes each: red, green, blue and flags. */
function readPalette(reader: BinaryReader, offset: number, count: number): ColorText[] | undefined {
  if (count > MAX_COUNT || count > Math.floor((reader.length - offset) / 4)) return undefined
  return Array.from({ length: count }, (_, index) => gdiColor(reader.u32(offset + index * 4)))
}

const patternBrush =
  (monochrome: boolean): EmfDecoder =>
  (reader) => ({
    kind: 'create-object',
    handle: reader.u32(8),
    object: {
      kind: 'pattern-brush',
      ...joinDibRanges(reader, 16),
      colorUsage: reader.u32(12),
      monochrome,
      ...(monochrome && { invertMonochrome: true }),
    },
  })

const OWN_PATTERN = 7
const ALTERNATE = 8
const MONOCHROME_PATTERN = 9

const extendedPen: EmfDecoder = (reader) => {
  // The fixed part ends at 52 with the entry count at 48, so this check makes the reads below stay
  // within the record.
  if (reader.length < 52) return undefined
  const style = reader.u32(28)
  const brushStyle = reader.u32(36)
  const count = reader.u32(48)
  if (count > MAX_COUNT || count > Math.floor((reader.length - 52) / 4)) return undefined
  const color = gdiColor(reader.u32(40))
  const entries = Array.from({ length: count }, (_, index) => reader.u32(52 + index * 4))
  // The low four bits of the style hold the dash kind; the higher bits carry other flags and must
  // be masked off. A style of 0x10007 gives 7 and takes the entries of the record. Kinds other
  // than these two give an empty list, which leaves dashPattern out of the pen.
  const dashPattern = (style & 15) === ALTERNATE ? [1, 1] : (style & 15) === OWN_PATTERN ? entries : []
  // All four range fields must be set, the same condition under which joinDibRanges returns a
  // bitmap and not an empty array.
  const hasBitmap = [12, 16, 20, 24].every((offset) => reader.u32(offset) !== 0)
  // The field at 40 serves both cases: a plain brush takes all four bytes as its color, a pattern
  // brush takes the low two as its color usage.
  const brush: BrushObject | PatternBrushObject = hasBitmap
    ? {
        kind: 'pattern-brush',
        ...joinDibRanges(reader, 12),
        colorUsage: reader.u16(40),
        monochrome: brushStyle === MONOCHROME_PATTERN,
      }
    : { kind: 'brush', style: brushStyle, color, hatch: reader.u32(44) }
  return {
    kind: 'create-object',
    handle: reader.u32(8),
    object: {
      kind: 'pen',
      style,
      width: reader.u32(32),
      color,
      brush,
      ...(dashPattern.length > 0 && { dashPattern }),
    },
  }
}

const selectObject: EmfDecoder = (reader) => ({ kind: 'select-object', handle: reader.u32(8) })

export const OBJECT_RECORDS: EmfDecoders = {
  37: selectObject,
  38: (reader) => ({
    kind: 'create-object',
    handle: reader.u32(8),
    object: {
      kind: 'pen',
      style: reader.u32(12),
      width: Math.abs(reader.i32(16)),
      color: gdiColor(reader.u32(24)),
    },
  }),
  39: (reader) => ({
    kind: 'create-object',
    handle: reader.u32(8),
    object: { kind: 'brush', style: reader.u32(12), color: gdiColor(reader.u32(16)), hatch: reader.u32(20) },
  }),
  40: (reader) => ({ kind: 'delete-object', handle: reader.u32(8) }),
  48: selectObject,
  49(reader) {
    const entries = readPalette(reader, 16, reader.u16(14))
    return entries && { kind: 'create-object', handle: reader.u32(8), object: { kind: 'palette', entries } }
  },
  50(reader) {
    const entries = readPalette(reader, 20, reader.u32(16))
    return entries && { kind: 'set-palette-entries', handle: reader.u32(8), start: reader.u32(12), entries }
  },
  // A resize brings no new colors, so the entries stay empty and only `size` tells what changes.
  51: (reader) => ({
    kind: 'set-palette-entries',
    handle: reader.u32(8),
    start: 0,
    entries: [],
    size: reader.u32(12),
  }),
  52: noop('Realize palette'),
  93: patternBrush(true),
  94: patternBrush(false),
  95: extendedPen,
  99: noop(NO_COLOR_MANAGEMENT, 332),
  111: noop('ICM palette correction is not exposed by Canvas', 12),
  122(reader) {
    // These 600 bytes end at 608 and include the length field at 604. The data of that length must
    // then fit between 608 and the end of the record.
    reader.require(8, 600)
    return reader.u32(604) > reader.length - 608 ? undefined : { kind: 'noop', reason: NO_COLOR_MANAGEMENT }
  },
}
