/*
 * Decodes the classic EMF records that transfer bitmaps, and gradient fills as well, each into one
 * drawing command. The decoders read their fields at fixed offsets, take bitmaps through ranges
 * that the record states, and spread the pieces into one command object. They keep no state
 * between records, so they don't depend on one another's order; the table at the end maps record
 * types to them. Input that is ruled out gives a noop with a reason in some decoders and undefined
 * in the gradient's.
 */
import type { BinaryReader } from '../binary-reader'
import { gdiColor } from '../color'
import { type BitmapCommand, type MetafileCommand, SOURCE_COPY } from '../command'
import type { Rect } from '../geometry'
import { type EmfDecoder, type EmfDecoders, MAX_COUNT } from './decoder'
import { joinDibRanges } from './object-records'

const rectAt = (x: number, y: number, width: number, height: number): Rect => ({
  left: x,
  top: y,
  right: x + width,
  bottom: y + height,
})

/**
 * The size may stand apart from the origin. A transfer without scaling reads its source size at
 * 32, where the destination's size is, since the two are equal there. A negative width is kept and
 * leaves right below left.
 */
const readRect = (reader: BinaryReader, place: number, size = place + 8): Rect =>
  rectAt(reader.i32(place), reader.i32(place + 4), reader.i32(size), reader.i32(size + 4))

/** Whether source and destination run in different directions. */
function flips(source: Rect, destination: Rect): { flipX: boolean; flipY: boolean } {
  return {
    flipX: source.right - source.left < 0 !== destination.right - destination.left < 0,
    flipY: source.bottom - source.top < 0 !== destination.bottom - destination.top < 0,
  }
}

/** The bitmap of a transfer, or the picture itself where the record brings none. */
function transferSource(
  reader: BinaryReader,
): Pick<BitmapCommand, 'dib' | 'bitsOffset' | 'colorUsage' | 'deviceSource' | 'sourceTransform'> {
  // When both are zero the record brings no bitmap, and the command carries an empty one, the
  // deviceSource mark and a matrix for the source.
  return reader.u32(88) || reader.u32(96)
    ? { ...joinDibRanges(reader, 84), colorUsage: reader.u32(80) }
    : { dib: new Uint8Array(), deviceSource: true, sourceTransform: reader.matrix(52) }
}

const bitBlt: EmfDecoder = (reader) => ({
  kind: 'bitmap',
  source: readRect(reader, 44, 32),
  destination: readRect(reader, 24),
  rop: reader.u32(40),
  ...transferSource(reader),
})

const stretchBlt: EmfDecoder = (reader) => {
  const source = readRect(reader, 44, 100)
  const destination = readRect(reader, 24)
  const bitmap = transferSource(reader)
  return {
    kind: 'bitmap',
    source,
    destination,
    rop: reader.u32(40),
    ...bitmap,
    ...flips(source, destination),
    ...(!bitmap.deviceSource && { colorAdjustable: true }),
  }
}

function mask(
  reader: BinaryReader,
  offset: number,
): Pick<BitmapCommand, 'maskDib' | 'maskBitsOffset' | 'maskColorUsage' | 'maskOrigin' | 'compatibilityNoop'> {
  // Counted from the given offset, the mask's block has its origin at 0, its colour usage at 8 and
  // its ranges at 12, so two record layouts can share this reader.
  const { dib, bitsOffset } = joinDibRanges(reader, offset + 12)
  return {
    maskDib: dib,
    maskBitsOffset: bitsOffset,
    maskColorUsage: reader.u32(offset + 8),
    maskOrigin: reader.point(offset),
    compatibilityNoop: true,
  }
}

const maskBlt: EmfDecoder = (reader) => ({
  kind: 'bitmap',
  source: readRect(reader, 44, 32),
  destination: readRect(reader, 24),
  rop: reader.u32(40),
  ...joinDibRanges(reader, 84),
  colorUsage: reader.u32(80),
  ...mask(reader, 100),
  maskMode: 'rop4',
})

const parallelogramBlt: EmfDecoder = (reader) => ({
  kind: 'bitmap',
  source: readRect(reader, 48),
  destination: reader.rect(8),
  destinationPoints: [reader.point(24), reader.point(32), reader.point(40)],
  rop: SOURCE_COPY,
  ...joinDibRanges(reader, 96),
  colorUsage: reader.u32(92),
  ...mask(reader, 112),
  maskMode: 'transparent',
})

/** Where a bitmap's header can be read; the height may be negative. */
function dibHeader(reader: BinaryReader, ranges: number): { height: number; bitCount: number } | undefined {
  const offset = reader.u32(ranges)
  if (reader.u32(ranges + 4) < 12 || !reader.contains(offset, 12)) return undefined
  // A 12-byte header has unsigned 16-bit fields, so its height can't be negative. A longer header
  // cut off before its bit count gives 0 for it.
  return reader.u32(offset) === 12
    ? { height: reader.u16(offset + 6), bitCount: reader.u16(offset + 10) }
    : { height: reader.i32(offset + 8), bitCount: reader.contains(offset + 14, 2) ? reader.u16(offset + 14) : 0 }
}

/** The record brings a band of the bitmap's lines. Only what lies both in the band and in the source is drawn. */
const setDiBitsToDevice: EmfDecoder = (reader) => {
  const source = readRect(reader, 32)
  const sourceHeight = source.bottom - source.top
  const scanStart = reader.u32(68)
  const scanCount = reader.u32(72)
  const height = dibHeader(reader, 48)?.height ?? sourceHeight
  const lines = Math.abs(height)
  const isTopDown = height < 0
  // From here on lines are counted from the picture's top. Take a bottom-up bitmap of 100 lines, a
  // source from 20 with a height of 30, and a band of 20 lines from 20: wanted is 100 - 20 - 30 =
  // 50, the band covers 60 to 80, so top is 60 and bottom 80.
  const wanted = isTopDown ? source.top : lines - source.top - sourceHeight
  const bandEnd = Math.min(lines, scanStart + scanCount)
  const bandStart = Math.min(lines, scanStart)
  const top = Math.max(wanted, isTopDown ? bandStart : lines - bandEnd)
  const bottom = Math.min(wanted + sourceHeight, isTopDown ? bandEnd : lines - bandStart)
  if (bottom <= top) return { kind: 'noop', reason: 'SetDIBitsToDevice scan band does not intersect source' }
  const width = source.right - source.left
  // The destination moves down by the lines cut off above, top - wanted, which is 10 in that
  // example, and is only as high as the part that remains, 20.
  return {
    kind: 'bitmap',
    source: { left: source.left, top, right: source.right, bottom },
    destination: rectAt(reader.i32(24), reader.i32(28) + top - wanted, width, bottom - top),
    rop: SOURCE_COPY,
    ...joinDibRanges(reader, 48),
    colorUsage: reader.u32(64),
    scanStart,
    scanCount,
  }
}

const stretchDiBits: EmfDecoder = (reader) => {
  const source = readRect(reader, 32)
  const destination = readRect(reader, 24, 72)
  return {
    kind: 'bitmap',
    source,
    destination,
    rop: reader.u32(68),
    ...joinDibRanges(reader, 48),
    colorUsage: reader.u32(64),
    colorAdjustable: true,
    ...flips(source, destination),
  }
}

const alphaBlend: EmfDecoder = (reader) => {
  const noop = (reason: string): MetafileCommand => ({ kind: 'noop', reason })
  if (reader.u8(40) !== 0) return noop('Unsupported AlphaBlend operation')
  const source = readRect(reader, 44, 100)
  const destination = readRect(reader, 24)
  // Both sizes have to be above zero, so no flips can arise here.
  const isPositive = [source, destination].every((rect) => rect.right > rect.left && rect.bottom > rect.top)
  if (!isPositive) return noop('AlphaBlend dimensions must be positive')
  const format = reader.u8(43)
  if (format > 1) return noop('Unsupported AlphaBlend alpha format')
  const hasAlpha = format === 1
  // An unreadable header passes as 32 bits, while one that lacks its bit count gives 0 and is
  // refused.
  if (hasAlpha && (dibHeader(reader, 84)?.bitCount ?? 32) !== 32) {
    return noop('Per-pixel AlphaBlend requires a 32-bpp source')
  }
  return {
    kind: 'bitmap',
    source,
    destination,
    rop: SOURCE_COPY,
    ...joinDibRanges(reader, 84),
    colorUsage: reader.u32(80),
    opacity: reader.u8(42) / 255,
    ...(hasAlpha && { sourceAlpha: true, premultipliedAlpha: true }),
  }
}

const transparentBlt: EmfDecoder = (reader) => ({
  kind: 'bitmap',
  source: readRect(reader, 44, 100),
  destination: readRect(reader, 24),
  rop: SOURCE_COPY,
  ...joinDibRanges(reader, 84),
  colorUsage: reader.u32(80),
  transparentColor: gdiColor(reader.u32(40)),
})

const GRADIENT_MODES = ['horizontal', 'vertical', 'triangle'] as const

const gradientFill: EmfDecoder = (reader) => {
  const vertexCount = reader.u32(24)
  const meshCount = reader.u32(28)
  const mode = GRADIENT_MODES[reader.u32(32)]
  // Counts are held against what fits in the data before a list is built: 36 bytes come first,
  // then 16 for each vertex. A mode above 2 finds no name and is refused as well.
  if (!mode || vertexCount > MAX_COUNT || vertexCount > Math.floor((reader.length - 36) / 16)) return undefined
  const corners = mode === 'triangle' ? 3 : 2
  const start = 36 + vertexCount * 16
  if (meshCount > MAX_COUNT || meshCount > Math.floor((reader.length - start) / (corners * 4))) return undefined
  const vertices = Array.from({ length: vertexCount }, (_, index) => {
    const offset = 36 + index * 16
    // Channels have 16 bits, of which the high byte is kept: 0xff00 becomes 255.
    const channels = [8, 10, 12].map((channel) => reader.u16(offset + channel) >>> 8)
    return { point: reader.point(offset), color: `rgb(${channels.join(', ')})` }
  })
  const meshes = Array.from({ length: meshCount }, (_, mesh) =>
    Array.from({ length: corners }, (_, corner) => reader.u32(start + (mesh * corners + corner) * 4)),
  )
  // One index beyond the vertices refuses the whole record, so whoever draws the meshes can index
  // the vertices directly.
  return meshes.flat().every((index) => index < vertexCount)
    ? { kind: 'gradient-fill', vertices, mode, meshes }
    : undefined
}

export const BITMAP_RECORDS: EmfDecoders = {
  76: bitBlt,
  77: stretchBlt,
  78: maskBlt,
  79: parallelogramBlt,
  80: setDiBitsToDevice,
  81: stretchDiBits,
  114: alphaBlend,
  116: transparentBlt,
  118: gradientFill,
}
