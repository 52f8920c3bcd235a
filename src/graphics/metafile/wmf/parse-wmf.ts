/*
 * Reads a whole WMF file into a list of records with their commands, along with its bounds,
 * natural size, header and warnings. The header is checked first, then RecordLoop walks the
 * records and each goes to the decoder for its type, all sharing one context. Bounds are settled
 * after that, since without a placeable header they come from the decoded commands. Last, the
 * records are adjusted: a drawing beside its bounds is brought into them, and if the file embeds a
 * drawable newer picture, its own commands are silenced.
 */
import { BinaryReader, toUint8Array } from '../binary-reader'
import type { MetafileCommand } from '../command'
import type { MetafileParseOptions, MetafileRecord, WmfDocument } from '../document'
import { parseEmf } from '../emf/parse-emf'
import type { Point, Rect, Size } from '../geometry'
import { resolveMetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import { RecordLoop } from '../record-loop'
import { TextEncoding } from '../text-encoding'
import type { WmfContext, WmfDecoders } from './decoder'
import { DRAWING_RECORDS, escapeRecord } from './drawing-records'
import { OBJECT_RECORDS } from './object-records'
import { wmfRecordName } from './record-names'

/** The first four bytes of a file that says how large it is and where it stands. */
export const PLACEABLE_WMF_KEY = 0x9ac6cdd7

const PLACEABLE_BYTES = 22
const HEADER_BYTES = 18
const END = 0

/**
 * Also consulted by recordWords, where a type found in this table counts as a sign of a real
 * record.
 */
const DECODERS: WmfDecoders = { ...DRAWING_RECORDS, ...OBJECT_RECORDS, 0x626: escapeRecord }

export function parseWmf(input: ArrayBufferLike | ArrayBufferView, options: MetafileParseOptions = {}): WmfDocument {
  const bytes = toUint8Array(input)
  const limits = resolveMetafileLimits(options)
  // The limit is applied before any of the input is parsed.
  if (bytes.length > limits.maxBytes) {
    throw new MetafileParseError(`Input exceeds ${limits.maxBytes} byte limit`, 0, 'limit-exceeded')
  }
  if (bytes.length < HEADER_BYTES) throw new MetafileParseError('WMF header is truncated', 0, 'invalid-header')
  const reader = new BinaryReader(bytes)
  const placeable = reader.u32(0) === PLACEABLE_WMF_KEY
  const start = placeable ? headerStart(reader) : 0
  reader.require(start, HEADER_BYTES)
  const fileType = reader.u16(start)
  const version = reader.u16(start + 4)
  if (!isHeaderAt(reader, start)) {
    throw new MetafileParseError('Invalid WMF header', start, 'invalid-header')
  }
  const loop = new RecordLoop('WMF', bytes, limits, options)
  // Sizes in the header are counted in words of 2 bytes.
  const declaredBytes = 2 * reader.u32(start + 6)
  // Many writers count the bytes that say where the picture stands, even after these have been cut off.
  loop.checkDeclaredSize(start + declaredBytes - PLACEABLE_BYTES, start + 6)

  const encoding = new TextEncoding(options.charset)
  const context: WmfContext = {
    // A getter, because the charset can change while the records are read. Each text record gets
    // the value that holds at its turn.
    get charset() {
      return encoding.charset
    },
    objects: new Set(),
    embedded: { chunks: [], total: 0 },
  }
  loop.run(
    start + HEADER_BYTES,
    (offset) => {
      const words = recordWords(reader, offset)
      const type = reader.u16(offset + 4)
      const name = wmfRecordName(type)
      // Sizes include the header of 3 words, so a smaller one can't be right.
      return { type, name, offset, size: words * 2, headerBytes: 6, isSizeSound: words >= 3, isEnd: type === END }
    },
    ({ type, offset, size }) => {
      // The child reader covers this record alone, so decoders count offsets from its start. An
      // unknown type gives no command, but the record stays in the list.
      const command = DECODERS[type]?.(reader.child(offset, size), context)
      // Noted after decoding, so a command affects the charset of later records and not its own.
      encoding.note(command)
      return command
    },
  )

  const unitsPerInch = placeable ? reader.u16(14) : 0
  // The stated bounds come first, then the window opened before drawing, and only then the reach
  // of the drawing itself.
  const bounds = placeable ? readBounds(reader) : (windowOf(loop.records) ?? drawnBounds(loop.records))
  return {
    format: 'wmf',
    bounds,
    size: naturalSize(bounds, unitsPerInch, limits.maxDimension),
    ...(placeable && { intrinsicDpi: { width: 96, height: 96 } }),
    records: withoutOlderCopy(placeable ? withDrawingInBounds(loop.records, bounds) : loop.records, options),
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
  // A size that fits in the file is taken as it stands, and only one that runs past the end is
  // doubted. For 0xcdcd0007 the lower half gives 7 words, so the next record should begin 14 bytes
  // on.
  const words = reader.u32(offset)
  if (offset + words * 2 <= reader.length) return words
  const next = offset + (words & 0xffff) * 2
  // The lower half is believed only if a plausible record follows: a size of at least 3 words,
  // then a known type or the end. Otherwise the size is returned as read.
  if (next < offset + 6 || !reader.contains(next, 6) || reader.u32(next) < 3) return words
  const type = reader.u16(next + 4)
  return type === END || type in DECODERS ? words & 0xffff : words
}

/**
 * The fixed 9 is the header's own length in words, the same 18 bytes as HEADER_BYTES. The range is
 * checked first, so this may be asked of any offset.
 */
function isHeaderAt(reader: BinaryReader, offset: number): boolean {
  return (
    reader.contains(offset, HEADER_BYTES) &&
    [1, 2].includes(reader.u16(offset)) &&
    reader.u16(offset + 2) === 9 &&
    [0x100, 0x300].includes(reader.u16(offset + 4))
  )
}

/** Within other pictures two bytes of filling stand before the header. */
const headerStart = (reader: BinaryReader): number =>
  !isHeaderAt(reader, PLACEABLE_BYTES) && isHeaderAt(reader, PLACEABLE_BYTES + 2)
    ? PLACEABLE_BYTES + 2
    : PLACEABLE_BYTES

/**
 * Here x stands before y, unlike in the records, so readWmfPoint would exchange the sides.
 */
function readBounds(reader: BinaryReader): Rect {
  const { x: left, y: top } = reader.shortPoint(6)
  const { x: right, y: bottom } = reader.shortPoint(10)
  return { left, top, right, bottom }
}

/**
 * Converts to pixels at 96 to the inch: 2880 units at 1440 per inch give 192. Without units per
 * inch, one unit is one pixel. Flipped bounds count by their absolute length, an empty side counts
 * as 1 unit, and the result is capped at maxDimension.
 */
function naturalSize({ left, top, right, bottom }: Rect, unitsPerInch: number, maxDimension: number): Size {
  const scale = unitsPerInch ? 96 / unitsPerInch : 1
  const side = (length: number): number => Math.min(maxDimension, Math.max(1, Math.abs(length)) * scale)
  return { width: side(right - left), height: side(bottom - top) }
}

const corners = ({ left, top, right, bottom }: Rect): Point[] => [
  { x: left, y: top },
  { x: right, y: bottom },
]

/**
 * The points by which a command extends the drawing. Bitmaps and filled regions give none, so they
 * neither widen the bounds nor end the search in windowOf. A window origin does count, and callers
 * that don't want it must handle it first.
 */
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

/** The window that a file opens before it draws is what it means to show. */
function windowOf(records: readonly MetafileRecord[]): Rect | undefined {
  // The last origin and extent before the first drawing win, in whichever order they come. Origin
  // (100, 50) with extent 400 by 300 gives 100, 50, 500, 350.
  let { x: left, y: top } = { x: 0, y: 0 }
  let extent: Size | undefined
  for (const { command } of records) {
    if (command?.kind === 'set-window-origin') ({ x: left, y: top } = command.point)
    else if (command?.kind === 'set-window-extent') extent = command.size
    else if (command && pointsOf(command).length > 0) break
  }
  // A missing, empty or mirrored extent can't serve as bounds, and the caller falls back on
  // drawnBounds.
  if (!extent || extent.width <= 0 || extent.height <= 0) return undefined
  return { left, top, right: left + extent.width, bottom: top + extent.height }
}

/** Some writers give the right size but draw beside it: the window is moved to the drawing. */
function withDrawingInBounds(records: readonly MetafileRecord[], bounds: Rect): readonly MetafileRecord[] {
  // The origin is left out, since it would stretch the reach of the drawing towards the very point
  // that may be wrong.
  const drawn = drawnBounds(records.filter(({ command }) => command?.kind !== 'set-window-origin'))
  const [width, height] = [bounds.right - bounds.left, bounds.bottom - bounds.top]
  // Within 5 percent. Empty or flipped bounds never pass, as the allowed difference is then zero
  // or negative, and such files stay unchanged.
  const isNear = (length: number, expected: number): boolean => Math.abs(length - expected) <= expected / 20
  const isSameSize = isNear(drawn.right - drawn.left, width) && isNear(drawn.bottom - drawn.top, height)
  const [dx, dy] = [drawn.left - bounds.left, drawn.top - bounds.top]
  const isBeside = Math.abs(dx) > width / 20 || Math.abs(dy) > height / 20
  const origins = records.filter(({ command }) => command?.kind === 'set-window-origin')
  // All three must hold: same size, clearly beside, and a single origin to correct. For bounds
  // from 0 to 1000 and a drawing from 300 to 1300, dx is 300, above the 50 allowed, and an origin
  // x of 0 becomes 300.
  if (!isSameSize || !isBeside || origins.length !== 1) return records
  return records.map((record) => {
    const { command } = record
    if (command?.kind !== 'set-window-origin') return record
    return { ...record, command: { ...command, point: { x: command.point.x + dx, y: command.point.y + dy } } }
  })
}

/** A newer picture in the comments of a file shows the same as the file's own records: only one may be drawn. */
function withoutOlderCopy(
  records: readonly MetafileRecord[],
  options: MetafileParseOptions,
): readonly MetafileRecord[] {
  const newer = records.find(({ command }) => command?.kind === 'embedded-metafile')?.command
  // If the newer picture can't be drawn, the file's own records stay in force. Otherwise they
  // remain in the list, but their commands turn into noops.
  if (newer?.kind !== 'embedded-metafile' || !isDrawable(newer.data, options)) return records
  return records.map((record) =>
    record.command && record.command !== newer
      ? { ...record, command: { kind: 'noop', reason: 'Drawn by the other copy of the picture' } }
      : record,
  )
}

/**
 * Parses the newer picture in full, under the same options, and asks for at least one command that
 * does something. Any error counts as not drawable, so a broken copy can't make the outer file
 * fail.
 */
function isDrawable(data: Uint8Array, options: MetafileParseOptions): boolean {
  try {
    return parseEmf(data, options).records.some(({ command }) => command && command.kind !== 'noop')
  } catch {
    return false
  }
}

/** How far the drawing reaches, for files that don't say. */
function drawnBounds(records: readonly MetafileRecord[]): Rect {
  let bounds: Rect | undefined
  for (const { command } of records) {
    if (!command) continue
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
  // Neither side may be empty: a level line at y 10 gets a bottom of 11. With no points at all the
  // result is a square of one unit.
  if (bounds) {
    const { left, top, right, bottom } = bounds
    return { left, top, right: right === left ? left + 1 : right, bottom: bottom === top ? top + 1 : bottom }
  }
  return { left: 0, top: 0, right: 1, bottom: 1 }
}
