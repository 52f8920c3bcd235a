/*
 * Decodes the records that create, select and delete drawing objects such as pens, brushes, fonts,
 * palettes and regions. A create record doesn't state its number, so the set of taken numbers in
 * the context must follow the file exactly: creating takes the lowest free one and deleting gives
 * it back. Two wrappers, create and createIfSound, differ in when they take it. If the set went
 * astray, later select records would name the wrong objects.
 */
import { type BinaryReader, decodeMetafileText } from '../binary-reader'
import { type ColorText, gdiColor } from '../color'
import type { MetafileObject } from '../drawing-objects'
import { normalizeRect, type Rect } from '../geometry'
import { encodingOfCharset } from '../text-encoding'
import { bitmap16ToDib } from './bitmap16'
import { takeLowestFreeIndex, type WmfDecoder, type WmfDecoders } from './decoder'

/** Takes the number before it reads: a record that fails still keeps its number. */
const create =
  (read: (reader: BinaryReader) => MetafileObject): WmfDecoder =>
  (reader, { objects }) => {
    const handle = takeLowestFreeIndex(objects)
    return { kind: 'create-object', handle, object: read(reader) }
  }

/** Takes a number only when the object is sound. */
const createIfSound =
  (read: (reader: BinaryReader) => MetafileObject | undefined): WmfDecoder =>
  (reader, { objects }) => {
    // An unsound record gives no command and leaves its number for the next object. With 0, 1 and
    // 3 taken, that next one gets 2.
    const object = read(reader)
    return object && { kind: 'create-object', handle: takeLowestFreeIndex(objects), object }
  }

const PALETTE_COLOR = 1

/**
 * A top byte of 1 marks a palette reference with the index in the lower 16 bits: 0x01000005 gives
 * index 5. The plain colour is returned as well.
 */
function readColor(reader: BinaryReader, offset: number): { color: ColorText; paletteIndex?: number } {
  const value = reader.u32(offset)
  return { color: gdiColor(value), ...(value >>> 24 === PALETTE_COLOR && { paletteIndex: value & 0xffff }) }
}

function readPalette(reader: BinaryReader): ColorText[] | undefined {
  const count = reader.u16(8)
  // Entries take 4 bytes each from 10 on. An 18-byte record holds 2, so a count of 3 makes the
  // whole palette unsound.
  if (count > Math.floor((reader.length - 10) / 4)) return undefined
  return Array.from({ length: count }, (_, index) => gdiColor(reader.u32(10 + index * 4)))
}

const REGION_TYPE = 6
const MAX_SCANS = 1_000_000

/** Bands of lines, each with the pairs of columns between which it's filled. */
function readRegion(reader: BinaryReader): MetafileObject | undefined {
  if (reader.length < 28 || reader.i16(8) !== REGION_TYPE) return undefined
  const scans = reader.i16(16)
  if (scans < 0) return undefined
  const rects: Rect[] = []
  for (let scan = 0, offset = 28; scan < scans; scan++) {
    const count = reader.u16(offset)
    const top = reader.u16(offset + 2)
    const bottom = reader.u16(offset + 4)
    // Columns come in pairs, so the count must be even, and it's repeated after them. With 4
    // columns the copy stands at offset + 14. One bad band discards the whole region.
    if (count % 2 || count > MAX_SCANS || reader.u16(offset + 6 + count * 2) !== count) return undefined
    for (let index = 0; index < count; index += 2) {
      const { x: left, y: right } = reader.shortPoint(offset + 6 + index * 2)
      const rect = normalizeRect({ left, top, right, bottom })
      // Right and bottom are stored one less than the file gives them: columns 10 to 20 become 10
      // to 19.
      rects.push({ ...rect, right: rect.right - 1, bottom: rect.bottom - 1 })
    }
    // A band is its columns plus four words: count, top, bottom and the repeated count.
    offset += 8 + count * 2
  }
  return { kind: 'region', rects }
}

/** Numbers with the highest bit name an object of the system. */
const selectObject: WmfDecoder = (reader) => {
  const value = reader.u16(6)
  // 0x8005 becomes 0x80000005. Adding keeps the number positive, where a bitwise "or" would give a
  // negative one in JavaScript.
  return { kind: 'select-object', handle: value & 0x8000 ? 0x80000000 + (value & 0x7fff) : value }
}

const setPalette: WmfDecoder = (reader) => {
  const entries = readPalette(reader)
  return entries && { kind: 'set-palette-entries', start: reader.u16(6), entries }
}

export const OBJECT_RECORDS: WmfDecoders = {
  0x35: () => ({ kind: 'noop', reason: 'Realize palette' }),
  0x37: setPalette,
  0xf7: createIfSound((reader) => {
    const entries = readPalette(reader)
    return entries && { kind: 'palette', entries }
  }),
  0x12d: selectObject,
  // Changes only the size of the palette; the empty list leaves the entries without new values.
  0x139: (reader) => ({ kind: 'set-palette-entries', start: 0, entries: [], size: reader.u16(6) }),
  0x142: create((reader) => ({
    kind: 'pattern-brush',
    dib: reader.slice(10, reader.length - 10),
    colorUsage: reader.u16(8),
    monochrome: reader.length >= 26 && reader.u16(24) === 1,
    invertMonochrome: true,
  })),
  0x1f0(reader, { objects }) {
    const handle = reader.u16(6)
    // Without this the next object would get a higher number than the one the file uses for it.
    objects.delete(handle)
    return { kind: 'delete-object', handle }
  },
  0x1f9: create((reader) => ({
    kind: 'pattern-brush',
    dib: bitmap16ToDib(reader, 6),
    bitmap16Compatibility: true,
  })),
  0x229: selectObject,
  0x234: selectObject,
  0x2fa: create((reader) => ({
    kind: 'pen',
    style: reader.u16(6),
    width: Math.abs(reader.i16(8)),
    ...readColor(reader, 12),
  })),
  0x2fb: create((reader) => {
    const offset = 6
    // The fixed fields take 18 bytes, from 6 to 23. This also keeps the length of the name below
    // from turning negative.
    reader.require(offset, 18)
    const charset = reader.u8(offset + 13)
    const name = reader.slice(offset + 18, Math.min(32, reader.length - offset - 18))
    // The name ends at its first zero byte, or fills all the bytes there are if none is found. Its
    // bytes are decoded by the font's own charset.
    const end = name.indexOf(0)
    return {
      kind: 'font',
      height: reader.i16(offset),
      width: reader.i16(offset + 2),
      escapement: reader.i16(offset + 4),
      orientation: reader.i16(offset + 6),
      weight: reader.i16(offset + 8),
      italic: reader.u8(offset + 10) !== 0,
      underline: reader.u8(offset + 11) !== 0,
      strikeOut: reader.u8(offset + 12) !== 0,
      charset,
      faceName: decodeMetafileText(end < 0 ? name : name.subarray(0, end), encodingOfCharset(charset)),
    }
  }),
  0x2fc: create((reader) => ({
    kind: 'brush',
    style: reader.u16(6),
    ...readColor(reader, 8),
    hatch: reader.u16(12),
  })),
  0x436: setPalette,
  0x6ff: createIfSound(readRegion),
}
