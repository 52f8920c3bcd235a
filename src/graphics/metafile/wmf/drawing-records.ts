/*
 * Turns the bytes of a WMF record that draws or changes drawing state into a MetafileCommand, and
 * nothing is painted here. A table maps record types to decoders; small factories build those
 * whose layouts are alike, while text, bitmaps and escapes have functions of their own. Offsets
 * count from the start of the record, whose size and type fill the first 6 bytes, so parameters
 * begin at 6. Decoders keep nothing between records, except that escapes gather the pieces of an
 * embedded picture in the shared context until the last one arrives.
 */
import { type BinaryReader, decodeMetafileText } from '../binary-reader'
import { advancesOfCharacters } from '../text-encoding'
import { gdiColor } from '../color'
import { type ArcMode, type BitmapCommand, type MetafileCommand, type RegionOperation, SOURCE_COPY } from '../command'
import type { Point, Rect } from '../geometry'
import { MetafileParseError } from '../parse-error'
import { bitmap16ToDib } from './bitmap16'
import { readWmfPoint, readWmfRect, type WmfDecoder, type WmfDecoders } from './decoder'

/**
 * Unlike single points, those in lists have x first, so this reads with shortPoint and not
 * readWmfPoint.
 */
function readWmfPoints(reader: BinaryReader, offset: number, count: number): Point[] {
  // Checked before the array is made, so a false count can't cause a large allocation. A 20-byte
  // record with points from 8 has room for (20 - 8) / 4 = 3, and a count of 4 throws.
  if (count > Math.floor((reader.length - offset) / 4)) {
    throw new MetafileParseError('Point count exceeds record', reader.start + offset, 'truncated-record')
  }
  return Array.from({ length: count }, (_, index) => reader.shortPoint(offset + index * 4))
}

const point =
  (
    kind:
      | 'move-to'
      | 'line-to'
      | 'offset-clip'
      | 'set-window-origin'
      | 'set-viewport-origin'
      | 'offset-window-origin'
      | 'offset-viewport-origin',
  ): WmfDecoder =>
  (reader) => ({ kind, point: readWmfPoint(reader, 6) })

const rect =
  (kind: 'rectangle' | 'ellipse' | 'intersect-clip-rect' | 'exclude-clip-rect'): WmfDecoder =>
  (reader) => ({ kind, rect: readWmfRect(reader, 6) })

const extent =
  (kind: 'set-window-extent' | 'set-viewport-extent'): WmfDecoder =>
  (reader) => {
    // Height stands before width, as y does before x, so the swap in readWmfPoint puts both right.
    // They keep their sign.
    const { x: width, y: height } = readWmfPoint(reader, 6)
    return { kind, size: { width, height } }
  }

/**
 * The four words run backwards: y before x, and each denominator before its numerator.
 */
const scale =
  (kind: 'scale-window-extent' | 'scale-viewport-extent'): WmfDecoder =>
  (reader) => ({ kind, yDenom: reader.i16(6), yNum: reader.i16(8), xDenom: reader.i16(10), xNum: reader.i16(12) })

const mode =
  (kind: 'set-background-mode' | 'set-poly-fill-mode' | 'set-rop2' | 'set-stretch-mode' | 'set-layout'): WmfDecoder =>
  (reader) => ({ kind, mode: reader.u16(6) })

/**
 * The end point comes first in the record, then the start, then the rectangle. Exchanging the
 * offsets 6 and 10 would draw the other part of the ellipse.
 */
const arc =
  (arcMode: ArcMode): WmfDecoder =>
  (reader) => ({
    kind: 'arc',
    rect: readWmfRect(reader, 14),
    start: readWmfPoint(reader, 10),
    end: readWmfPoint(reader, 6),
    mode: arcMode,
  })

const region =
  (operation: RegionOperation): WmfDecoder =>
  (reader) => {
    // Only these two operations carry a brush number at 8. For the others the property is left out
    // altogether, since spreading false adds nothing.
    const hasBrush = operation === 'fill' || operation === 'frame'
    return {
      kind: 'paint-region-object',
      regionHandle: reader.u16(6),
      operation,
      ...(hasBrush && { brushHandle: reader.u16(8) }),
      ...(operation === 'frame' && {
        frame: { width: Math.abs(reader.i16(12)), height: Math.abs(reader.i16(10)) },
      }),
    }
  }

const OPAQUE = 2
const CLIPPED = 4

const extTextOut: WmfDecoder = (reader, { charset }) => {
  const count = reader.u16(10)
  const options = reader.u16(12)
  // Either flag means that a rectangle of 8 bytes stands between the options and the text, which
  // moves the text from 14 to 22.
  const hasBounds = (options & (OPAQUE | CLIPPED)) !== 0
  const start = hasBounds ? 22 : 14
  const bytes = reader.slice(start, count)
  const text = decodeMetafileText(bytes, charset)
  // Text is padded to an even length before the advances. With 5 bytes from 14 they begin at 14 +
  // 5 + 1 = 20.
  const advances = start + count + (count % 2)
  // Advances may be missing or cut short: only those that fit in the record are read, and a
  // negative remainder counts as none.
  const available = Math.max(0, Math.floor((reader.length - advances) / 2))
  const all = Array.from({ length: Math.min(count, available) }, (_, index) => reader.i16(advances + index * 2))
  // The count is one of bytes, and so are the advances read above. The bytes and the charset go
  // along so that the advances can be matched to characters of the decoded text.
  const dx = advancesOfCharacters(bytes, all, charset)
  // This rectangle is stored left, top, right, bottom, so readWmfRect, which expects the reverse,
  // can't read it.
  const bounds = hasBounds && {
    bounds: { left: reader.i16(14), top: reader.i16(16), right: reader.i16(18), bottom: reader.i16(20) },
  }
  return { kind: 'text', point: readWmfPoint(reader, 6), text, options, ...bounds, ...(dx.length > 0 && { dx }) }
}

const textOut: WmfDecoder = (reader, { charset }) => {
  const count = reader.u16(6)
  // The point follows the text and its padding: 5 bytes of text put it at 14, 4 bytes at 12.
  const place = 8 + count + (count % 2)
  // Covers the text, the padding and the 4 bytes of the point in one check, before anything is
  // decoded.
  reader.require(8, place - 8 + 4)
  const text = decodeMetafileText(reader.slice(8, count), charset)
  return { kind: 'text', text, point: readWmfPoint(reader, place), options: 0 }
}

/** Height, width, y and x stand in a row. */
function readArea(reader: BinaryReader, size: number, place = size + 4): Rect {
  // Width and height may be negative, which leaves right below left or bottom below top. The edges
  // aren't put in order here because flips reads the mirroring from their signs.
  const { x: width, y: height } = readWmfPoint(reader, size)
  const { x: left, y: top } = readWmfPoint(reader, place)
  return { left, top, right: left + width, bottom: top + height }
}

/**
 * An axis is mirrored only when the signs differ. A source 10 wide drawn to a width of -10 gives
 * flipX, while -10 to -10 doesn't.
 */
const flips = (source: Rect, destination: Rect): { flipX: boolean; flipY: boolean } => ({
  flipX: source.right - source.left < 0 !== destination.right - destination.left < 0,
  flipY: source.bottom - source.top < 0 !== destination.bottom - destination.top < 0,
})

/**
 * What a bitmap reader adds to the command, so that blockTransfer can spread either kind in
 * without knowing which it got.
 */
type BlockSource = Pick<BitmapCommand, 'dib' | 'compatibilityNoop' | 'deviceSource'>

const deviceBitmap = (reader: BinaryReader, offset: number): BlockSource => ({
  dib: bitmap16ToDib(reader, offset),
  compatibilityNoop: true,
})

const dibToEnd = (reader: BinaryReader, offset: number): BlockSource => ({
  dib: reader.slice(offset, reader.length - offset),
})

/** Without a bitmap the picture itself is the source, and a word that means nothing stands before the destination. */
const blockTransfer =
  (isStretched: boolean, readBitmap: typeof dibToEnd): WmfDecoder =>
  (reader) => {
    // The high byte of the type gives the number of parameter words, and the header adds 3. Type
    // 0x940 without a bitmap is thus 9 + 3 = 12 words, or 24 bytes; anything longer holds a
    // bitmap.
    const hasBitmap = reader.length / 2 > (reader.u16(4) >>> 8) + 3
    // Skips the extra word, which moves the destination by 2 bytes. The source position at 10 lies
    // before that word and stays where it is.
    const shift = hasBitmap ? 0 : 2
    const bitmap = hasBitmap ? readBitmap(reader, isStretched ? 26 : 22) : { dib: new Uint8Array(), deviceSource: true }
    const rop = reader.u32(6)
    if (!isStretched) {
      // There is one size for both areas here, and it stands after the source position. Source and
      // destination can't differ in sign, so no flips are needed.
      const size = 14 + shift
      const destination = readArea(reader, size)
      return { kind: 'bitmap', source: readArea(reader, size, 10), destination, rop, ...bitmap }
    }
    // When stretched, the source has its own height and width, which come before its position: 10
    // to 17 for the source, then the destination.
    const source = readArea(reader, 10)
    const destination = readArea(reader, 18 + shift)
    return { kind: 'bitmap', source, destination, rop, ...bitmap, ...flips(source, destination) }
  }

const stretchDib: WmfDecoder = (reader) => {
  const source = readArea(reader, 12)
  const destination = readArea(reader, 20)
  const colorUsage = reader.u16(10)
  // The compression field lies 16 bytes into the bitmap's header, at 28 + 16 = 44. The check for
  // 20 bytes from 28 makes sure that it can be read.
  const isCompressedImage = reader.contains(28, 20) && [4, 5].includes(reader.u32(44))
  return {
    kind: 'bitmap',
    source,
    destination,
    rop: reader.u32(6),
    ...dibToEnd(reader, 28),
    ...flips(source, destination),
    colorUsage,
    ...((colorUsage === 2 || isCompressedImage) && { compatibilityNoop: true }),
  }
}

const setDibToDevice: WmfDecoder = (reader) => {
  const scanCount = reader.u16(8)
  const firstScan = reader.u16(10)
  const { x, y } = readWmfPoint(reader, 12)
  const height = reader.u16(16)
  const width = reader.u16(18)
  const to = readWmfPoint(reader, 20)
  // A scan count of 0 stands for the full height, and a larger one is cut to it. With height 100,
  // first scan 20, count 30 and y 0, the source spans 20 to 50 and the destination is 30 high.
  const rows = Math.min(height, scanCount || height)
  return {
    kind: 'bitmap',
    source: {
      left: x,
      top: y + Math.min(firstScan, height),
      right: x + width,
      bottom: y + Math.min(height, firstScan + rows),
    },
    destination: { left: to.x, top: to.y, right: to.x + width, bottom: to.y + rows },
    dib: reader.slice(24, reader.length - 24),
    colorUsage: reader.u16(6),
    rop: SOURCE_COPY,
  }
}

/**
 * Keyed by the type word of the record. parse-wmf merges this table with the one for objects, and
 * a type in neither yields no command.
 */
export const DRAWING_RECORDS: WmfDecoders = {
  0x1e: () => ({ kind: 'save' }),
  0x102: mode('set-background-mode'),
  0x103: (reader) => ({ kind: 'set-map-mode', mode: reader.i16(6) }),
  0x104: mode('set-rop2'),
  0x106: mode('set-poly-fill-mode'),
  0x107: mode('set-stretch-mode'),
  0x108: (reader) => ({ kind: 'set-text-character-extra', extra: reader.u16(6) }),
  // Read as signed, because a relative level counts back from the current state.
  0x127: (reader) => ({ kind: 'restore', relative: reader.i16(6) }),
  0x12a: region('invert'),
  0x12b: region('paint'),
  0x12c: (reader) => ({ kind: 'select-clip-object', handle: reader.u16(6) }),
  0x12e: (reader) => ({ kind: 'set-text-align', align: reader.u16(6) }),
  0x149: mode('set-layout'),
  0x201: (reader) => ({ kind: 'set-background-color', color: gdiColor(reader.u32(6)) }),
  0x209: (reader) => ({ kind: 'set-text-color', color: gdiColor(reader.u32(6)) }),
  0x20a: (reader) => ({
    kind: 'set-text-justification',
    breakCount: reader.u16(6),
    breakExtra: reader.u16(8),
  }),
  0x20b: point('set-window-origin'),
  0x20c: extent('set-window-extent'),
  0x20d: point('set-viewport-origin'),
  0x20e: extent('set-viewport-extent'),
  0x20f: point('offset-window-origin'),
  0x211: point('offset-viewport-origin'),
  0x213: point('line-to'),
  0x214: point('move-to'),
  0x220: point('offset-clip'),
  0x228: region('fill'),
  0x231: () => ({ kind: 'noop', reason: 'Font mapper flags' }),
  0x324: (reader) => ({ kind: 'polygon', points: readWmfPoints(reader, 8, reader.u16(6)) }),
  0x325: (reader) => ({ kind: 'polyline', points: readWmfPoints(reader, 8, reader.u16(6)) }),
  0x410: scale('scale-window-extent'),
  0x412: scale('scale-viewport-extent'),
  0x415: rect('exclude-clip-rect'),
  0x416: rect('intersect-clip-rect'),
  0x418: rect('ellipse'),
  0x41b: rect('rectangle'),
  0x41f: (reader) => ({ kind: 'set-pixel', color: gdiColor(reader.u32(6)), point: readWmfPoint(reader, 10) }),
  0x429: region('frame'),
  0x521: textOut,
  0x538(reader) {
    const figures = reader.u16(6)
    const counts = Array.from({ length: figures }, (_, index) => reader.u16(8 + index * 2))
    // All the counts stand together before the first point. Two figures of 3 and 4 points have
    // their points at 8 + 4 = 12 and 12 + 12 = 24.
    let offset = 8 + figures * 2
    const polygons = counts.map((count) => {
      const points = readWmfPoints(reader, offset, count)
      // The offset carries over from one figure to the next, so the counts must be handled in file
      // order.
      offset += count * 4
      return points
    })
    return { kind: 'poly-polygon', polygons }
  },
  0x61c(reader) {
    const { x: width, y: height } = readWmfPoint(reader, 6)
    const corner = { width: Math.abs(width), height: Math.abs(height) }
    return { kind: 'round-rectangle', rect: readWmfRect(reader, 10), corner }
  },
  0x61d: (reader) => ({ kind: 'pat-blt', rop: reader.u32(6), destination: readArea(reader, 10) }),
  0x817: arc('arc'),
  0x81a: arc('pie'),
  0x830: arc('chord'),
  0x922: blockTransfer(false, deviceBitmap),
  0x940: blockTransfer(false, dibToEnd),
  0xa32: extTextOut,
  0xb23: blockTransfer(true, deviceBitmap),
  0xb41: blockTransfer(true, dibToEnd),
  0xd33: setDibToDevice,
  0xf43: stretchDib,
}

const COMMENT = 15
const EMBEDDED_PICTURE = 0x43464d57

/** Escapes were once meant for printers; some set lines, and comments may carry a newer picture. */
export const escapeRecord: WmfDecoder = (reader, { embedded }) => {
  const escape = reader.u16(6)
  const size = reader.u16(8)
  // The declared size must fit in the record. The size checks below then suffice for reading the
  // fields.
  reader.require(10, size)
  if (escape === 21 && size >= 2) return { kind: 'set-line-cap', cap: reader.u16(10) }
  if (escape === 22 && size >= 2) return { kind: 'set-line-join', join: reader.u16(10) }
  if (escape === 23 && size >= 4) return { kind: 'set-miter-limit', limit: reader.u32(10) }
  const noop = (reason: string): MetafileCommand => ({ kind: 'noop', reason })
  if (escape !== COMMENT) return noop(`WMF escape ${escape}`)
  // The fields of a piece take 34 bytes from 10 on, so its data starts at 44. Shorter comments, or
  // those with another mark, belong to other programs and are passed over.
  if (size < 34 || reader.u32(10) !== EMBEDDED_PICTURE) return noop('Private WMF escape comment')

  const chunkSize = reader.u32(32)
  const total = reader.u32(40)
  // A piece can't be longer than the room after its fields, nor than the whole picture.
  if (chunkSize > size - 34 || chunkSize > total) {
    throw new MetafileParseError('Invalid embedded EMF chunk', reader.start + 32)
  }
  // Another total means that another picture has begun, so pieces left from an unfinished one are
  // dropped.
  if (embedded.total !== total) embedded.chunks.length = 0
  embedded.total = total
  embedded.chunks.push(reader.slice(44, chunkSize))
  // The field at 36 is 0 in the last piece only; until then the pieces are just collected.
  if (reader.u32(36) !== 0) return noop('Embedded EMF continuation')

  // Pieces are joined in the order they came. The sum must match exactly, or the copy below would
  // leave a gap or run past the end of the array.
  if (embedded.chunks.reduce((sum, chunk) => sum + chunk.length, 0) !== total) {
    throw new MetafileParseError('Embedded EMF chunks do not match declared size', reader.start + 40)
  }
  const data = new Uint8Array(total)
  let offset = 0
  for (const chunk of embedded.chunks) {
    data.set(chunk, offset)
    offset += chunk.length
  }
  // Clears the shared state, so that a second picture with the same total doesn't add to the
  // pieces of this one.
  embedded.chunks.length = 0
  embedded.total = 0
  return { kind: 'embedded-metafile', data }
}
