/*
 * Decodes the EMF records that draw shapes, build paths, paint regions and change the clip. Small
 * factories build decoders for records that differ only in the command kind or in the width of
 * their coordinates, and two tables map record types to them. Counts from the record are checked
 * against its length before anything is read or allocated by them. A list of points that doesn't
 * fit throws, whereas unsound region data gives undefined.
 */
import type { BinaryReader } from '../binary-reader'
import { gdiColor } from '../color'
import type { ArcMode, CommandOf, MetafileCommand, PathCommand } from '../command'
import type { Point, Rect } from '../geometry'
import { MetafileParseError } from '../parse-error'
import { type EmfDecoder, type EmfDecoders, MAX_COUNT } from './decoder'
import { noop } from './state-records'

export function readEmfPoints(reader: BinaryReader, offset: number, count: number, isShort: boolean): Point[] {
  const size = isShort ? 4 : 8
  // Short points take 4 bytes and long ones 8. A record with 36 bytes behind the offset holds 9
  // short points, so a count of 10 throws before the array is allocated.
  if (count > Math.floor((reader.length - offset) / size)) {
    throw new MetafileParseError('Point count exceeds EMF record', reader.start + offset, 'truncated-record')
  }
  return Array.from({ length: count }, (_, index) =>
    isShort ? reader.shortPoint(offset + index * 4) : reader.point(offset + index * 8),
  )
}

/**
 * The count stands at 24 and the points follow at 28. The `to` key is added only for the variants
 * that go on from the current position, so the other commands don't carry it at all.
 */
const poly =
  (kind: 'polygon' | 'polyline' | 'bezier', isShort: boolean, to?: boolean): EmfDecoder =>
  (reader) =>
    ({
      kind,
      points: readEmfPoints(reader, 28, reader.u32(24), isShort),
      ...(to && { to }),
    }) as MetafileCommand

/** Several figures: how many, the points of all, the points of each, then the points. */
function readEmfPolyPolygon(reader: BinaryReader, isShort: boolean): Point[][] {
  // The number of figures is at 24, the total of points at 28 and one count for each figure from
  // 32 on. The points therefore start at 32 + figures * 4, which is 40 for two figures.
  const figures = reader.u32(24)
  if (figures > Math.floor((reader.length - 32) / 4)) {
    throw new MetafileParseError('Polygon count exceeds EMF record', reader.start + 24, 'truncated-record')
  }
  const counts = Array.from({ length: figures }, (_, index) => reader.u32(32 + index * 4))
  const total = reader.u32(28)
  // The slices below rely on this equality: counts of 3 and 4 need a total of 7, or points would
  // be left over or a figure would come out short.
  if (counts.reduce((sum, count) => sum + count, 0) !== total) {
    throw new MetafileParseError('EMF polygon point counts do not match', reader.start + 28)
  }
  const points = readEmfPoints(reader, 32 + figures * 4, total, isShort)
  let start = 0
  // The first argument is evaluated before the assignment in the second one, so each slice starts
  // where the last ended: counts 3 and 4 give 0 to 3, then 3 to 7.
  return counts.map((count) => points.slice(start, (start += count)))
}

const polygons =
  (isShort: boolean): EmfDecoder =>
  (reader) => ({ kind: 'poly-polygon', polygons: readEmfPolyPolygon(reader, isShort) })

const polylines =
  (isShort: boolean): EmfDecoder =>
  (reader) => ({
    kind: 'group',
    commands: readEmfPolyPolygon(reader, isShort).map((points) => ({ kind: 'polyline', points })),
  })

const polyDraw =
  (isShort: boolean): EmfDecoder =>
  (reader) => {
    const count = reader.u32(24)
    const points = readEmfPoints(reader, 28, count, isShort)
    // One type byte for each point follows the points directly. Five short points end at 28 + 20 =
    // 48, so their types fill bytes 48 to 52.
    const types = 28 + count * (isShort ? 4 : 8)
    if (count > reader.length - types) {
      throw new MetafileParseError('PolyDraw point types exceed EMF record', reader.start + types, 'truncated-record')
    }
    return { kind: 'poly-draw', points, pointTypes: Array.from(reader.slice(types, count)) }
  }

const arc =
  (mode: ArcMode): EmfDecoder =>
  (reader) => ({ kind: 'arc', rect: reader.rect(8), start: reader.point(24), end: reader.point(32), mode })

const path =
  (kind: PathCommand['kind']): EmfDecoder =>
  () => ({ kind })

/** The rectangles of a region, as the system stores them; none when the data makes no sense. */
function readRegionData(reader: BinaryReader, offset: number, size: number): Rect[] | undefined {
  if (size < 32 || !reader.contains(offset, size)) return undefined
  const header = reader.u32(offset)
  const count = reader.u32(offset + 8)
  // The header gives its own size, and the rectangles start behind it, so a header longer than 32
  // bytes is skipped correctly. With a size of 64 and a header of 32, two rectangles of 16 bytes
  // fit and a count of 3 is refused.
  const isSound =
    header >= 32 &&
    header <= size &&
    reader.u32(offset + 4) === 1 &&
    count <= MAX_COUNT &&
    count <= Math.floor((size - header) / 16) &&
    reader.u32(offset + 12) >= 16 * count
  return isSound ? Array.from({ length: count }, (_, index) => reader.rect(offset + header + index * 16)) : undefined
}

const region =
  (offset: number, fields: (reader: BinaryReader) => Omit<CommandOf<'paint-region'>, 'kind' | 'rects'>): EmfDecoder =>
  (reader) => {
    // The size of the region data is always at 24, but its start depends on the fixed fields
    // before it, hence the offset parameter. An empty list of rectangles is still truthy, so a
    // sound region without rectangles gives a command; only unsound data gives undefined.
    const rects = readRegionData(reader, offset, reader.u32(24))
    return rects && { kind: 'paint-region', rects, ...fields(reader) }
  }

export const DRAWING_RECORDS: EmfDecoders = {
  2: poly('bezier', false),
  3: poly('polygon', false),
  4: poly('polyline', false),
  5: poly('bezier', false, true),
  6: poly('polyline', false, true),
  7: polylines(false),
  8: polygons(false),
  15: (reader) => ({ kind: 'set-pixel', point: reader.point(8), color: gdiColor(reader.u32(16)) }),
  27: (reader) => ({ kind: 'move-to', point: reader.point(8) }),
  41: (reader) => ({
    kind: 'angle-arc',
    center: reader.point(8),
    radius: reader.u32(16),
    startAngle: reader.f32(20),
    sweepAngle: reader.f32(24),
  }),
  42: (reader) => ({ kind: 'ellipse', rect: reader.rect(8) }),
  43: (reader) => ({ kind: 'rectangle', rect: reader.rect(8) }),
  44: (reader) => ({ kind: 'round-rectangle', rect: reader.rect(8), corner: reader.size(24) }),
  45: arc('arc'),
  46: arc('chord'),
  47: arc('pie'),
  53: (reader) => ({
    kind: 'flood-fill',
    point: reader.point(8),
    color: gdiColor(reader.u32(16)),
    mode: reader.u32(20),
  }),
  54: (reader) => ({ kind: 'line-to', point: reader.point(8) }),
  55: arc('arc-to'),
  56: polyDraw(false),
  57: (reader) => ({ kind: 'set-arc-direction', direction: reader.u32(8) }),
  59: path('begin-path'),
  60: path('end-path'),
  61: path('close-path'),
  62: path('fill-path'),
  63: path('stroke-fill-path'),
  64: path('stroke-path'),
  65: path('flatten-path'),
  66: path('widen-path'),
  68: path('abort-path'),
  71: region(32, (reader) => ({ operation: 'fill', brushHandle: reader.u32(28) })),
  72: region(40, (reader) => ({
    operation: 'frame',
    brushHandle: reader.u32(28),
    frame: { width: Math.abs(reader.i32(32)), height: Math.abs(reader.i32(36)) },
  })),
  73: region(28, () => ({ operation: 'invert' })),
  74: region(28, () => ({ operation: 'paint' })),
  85: poly('bezier', true),
  86: poly('polygon', true),
  87: poly('polyline', true),
  88: poly('bezier', true, true),
  89: poly('polyline', true, true),
  90: polylines(true),
  91: polygons(true),
  92: polyDraw(true),
  104: noop('Pixel format affects OpenGL playback, not Canvas GDI playback', 40),
}

export const CLIP_RECORDS: EmfDecoders = {
  26: (reader) => ({ kind: 'offset-clip', point: reader.point(8) }),
  28: () => ({ kind: 'reset-clip' }),
  29: (reader) => ({ kind: 'exclude-clip-rect', rect: reader.rect(8) }),
  30: (reader) => ({ kind: 'intersect-clip-rect', rect: reader.rect(8) }),
  67: (reader) => ({ kind: 'select-clip-path', mode: reader.u32(8) }),
  75(reader) {
    const size = reader.u32(8)
    const mode = reader.u32(12)
    // Mode 5 copies the new region over the clip, so without region data it removes the clip. With
    // another mode a size of 0 fails the minimum of 32 bytes in readRegionData, and the record
    // gives undefined.
    if (size === 0 && mode === 5) return { kind: 'reset-clip' }
    const rects = readRegionData(reader, 16, size)
    return rects && { kind: 'select-clip-region', rects, mode, coordinateSpace: 'device' }
  },
}
