import { BinaryReader, toUint8Array } from '../binary-reader'
import type { MetafileCommand } from '../command'
import type { MetafileParseOptions, MetafileRecord, WmfDocument } from '../document'
import type { Point, Rect, Size } from '../geometry'
import { resolveMetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import { RecordLoop } from '../record-loop'
import type { WmfContext, WmfDecoders } from './decoder'
import { DRAWING_RECORDS, escapeRecord } from './drawing-records'
import { OBJECT_RECORDS } from './object-records'
import { wmfRecordName } from './record-names'

/** The first four bytes of a file that says how large it is and where it stands. */
export const PLACEABLE_WMF_KEY = 0x9ac6cdd7

const PLACEABLE_BYTES = 22
const HEADER_BYTES = 18
const END = 0

const DECODERS: WmfDecoders = { ...DRAWING_RECORDS, ...OBJECT_RECORDS, 0x626: escapeRecord }

export function parseWmf(input: ArrayBufferLike | ArrayBufferView, options: MetafileParseOptions = {}): WmfDocument {
  const bytes = toUint8Array(input)
  const limits = resolveMetafileLimits(options)
  if (bytes.length > limits.maxBytes) {
    throw new MetafileParseError(`Input exceeds ${limits.maxBytes} byte limit`, 0, 'limit-exceeded')
  }
  if (bytes.length < HEADER_BYTES) throw new MetafileParseError('WMF header is truncated', 0, 'invalid-header')
  const reader = new BinaryReader(bytes)
  const placeable = reader.u32(0) === PLACEABLE_WMF_KEY
  const start = placeable ? PLACEABLE_BYTES : 0
  reader.require(start, HEADER_BYTES)
  const fileType = reader.u16(start)
  const version = reader.u16(start + 4)
  if (![1, 2].includes(fileType) || reader.u16(start + 2) !== 9 || ![0x100, 0x300].includes(version)) {
    throw new MetafileParseError('Invalid WMF header', start, 'invalid-header')
  }
  const loop = new RecordLoop('WMF', bytes, limits, options)
  const declaredBytes = 2 * reader.u32(start + 6)
  // Many writers count the bytes that say where the picture stands, even after these have been cut off.
  loop.checkDeclaredSize(start + declaredBytes - PLACEABLE_BYTES, start + 6)

  const context: WmfContext = {
    charset: options.charset ?? 'windows-1252',
    objects: new Set(),
    embedded: { chunks: [], total: 0 },
  }
  loop.run(
    start + HEADER_BYTES,
    (offset) => {
      const words = recordWords(reader, offset)
      const type = reader.u16(offset + 4)
      const name = wmfRecordName(type)
      return { type, name, offset, size: words * 2, headerBytes: 6, isSizeSound: words >= 3, isEnd: type === END }
    },
    ({ type, offset, size }) => DECODERS[type]?.(reader.child(offset, size), context),
  )

  const unitsPerInch = placeable ? reader.u16(14) : 0
  const bounds = placeable ? readBounds(reader) : drawnBounds(loop.records)
  return {
    format: 'wmf',
    bounds,
    size: naturalSize(bounds, unitsPerInch, limits.maxDimension),
    ...(placeable && { intrinsicDpi: { width: 96, height: 96 } }),
    records: loop.records,
    warnings: loop.warnings,
    header: {
      placeable,
      fileType,
      version,
      declaredBytes,
      objectCount: reader.u16(start + 10),
      maxRecordBytes: 2 * reader.u32(start + 12),
      unitsPerInch,
    },
  }
}

/** Some old writers fill in the lower half of the size only and leave the upper one as it was in memory. */
function recordWords(reader: BinaryReader, offset: number): number {
  const words = reader.u32(offset)
  if (offset + words * 2 <= reader.length) return words
  const next = offset + (words & 0xffff) * 2
  const isFollowed =
    next >= offset + 6 && reader.contains(next, 6) && reader.u32(next) >= 3 && reader.u16(next + 4) in DECODERS
  return isFollowed ? words & 0xffff : words
}

function readBounds(reader: BinaryReader): Rect {
  const { x: left, y: top } = reader.shortPoint(6)
  const { x: right, y: bottom } = reader.shortPoint(10)
  return { left, top, right, bottom }
}

function naturalSize({ left, top, right, bottom }: Rect, unitsPerInch: number, maxDimension: number): Size {
  const scale = unitsPerInch ? 96 / unitsPerInch : 1
  const side = (length: number): number => Math.min(maxDimension, Math.max(1, Math.abs(length)) * scale)
  return { width: side(right - left), height: side(bottom - top) }
}

const corners = ({ left, top, right, bottom }: Rect): Point[] => [
  { x: left, y: top },
  { x: right, y: bottom },
]

function pointsOf(command: MetafileCommand): readonly Point[] {
  switch (command.kind) {
    case 'move-to':
    case 'line-to':
    case 'set-pixel':
    case 'set-window-origin':
      return [command.point]
    case 'polyline':
    case 'polygon':
    case 'bezier':
      return command.points
    case 'poly-polygon':
      return command.polygons.flat()
    case 'rectangle':
    case 'round-rectangle':
    case 'ellipse':
    case 'arc':
      return corners(command.rect)
    case 'text':
      return command.bounds ? [command.point, ...corners(command.bounds)] : [command.point]
    default:
      return []
  }
}

/** How far the drawing reaches, for files that don't say. */
function drawnBounds(records: readonly MetafileRecord[]): Rect {
  let bounds: Rect | undefined
  let extent: Size | undefined
  for (const { command } of records) {
    if (!command) continue
    if (command.kind === 'set-window-extent') extent = command.size
    for (const { x, y } of pointsOf(command)) {
      bounds = bounds
        ? {
            left: Math.min(bounds.left, x),
            top: Math.min(bounds.top, y),
            right: Math.max(bounds.right, x),
            bottom: Math.max(bounds.bottom, y),
          }
        : { left: x, top: y, right: x, bottom: y }
    }
  }
  if (bounds) {
    const { left, top, right, bottom } = bounds
    return { left, top, right: right === left ? left + 1 : right, bottom: bottom === top ? top + 1 : bottom }
  }
  const hasExtent = extent && extent.width !== 0 && extent.height !== 0
  return { left: 0, top: 0, right: hasExtent ? extent!.width : 1, bottom: hasExtent ? extent!.height : 1 }
}
