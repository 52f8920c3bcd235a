/*
 * Parses a whole EMF file into a document with its records, size, resolution and header. The
 * header is checked first, then the record loop reads each record's type and size and passes a
 * child reader over it to the decoder for that type. All decoders share one context, made up of
 * the EMF+ state and the current charset, so records must be decoded in file order. Files that
 * hold their picture in both EMF and EMF+ form are sorted out at the end, when it is known whether
 * the EMF+ copy was understood in full.
 */
import { BinaryReader, toUint8Array } from '../binary-reader'
import type { EmfDocument, EmfHeader, MetafileParseOptions, MetafileRecord } from '../document'
import { createEmfPlusParseState } from '../emf-plus/parse-state'
import type { Rect, Size } from '../geometry'
import { type MetafileLimits, resolveMetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import { RecordLoop } from '../record-loop'
import { BITMAP_RECORDS } from './bitmap-records'
import { commentRecord, isEmfPlusComment } from './comment-record'
import { TextEncoding } from '../text-encoding'
import type { EmfContext, EmfDecoders } from './decoder'
import { CLIP_RECORDS, DRAWING_RECORDS } from './drawing-records'
import { OBJECT_RECORDS } from './object-records'
import { emfRecordName } from './record-names'
import { STATE_RECORDS } from './state-records'
import { TEXT_RECORDS } from './text-records'

/** " EMF" at byte 40. */
export const EMF_SIGNATURE = 0x464d4520

const HEADER_BYTES = 88
const END = 14
const COMMENT = 70

const DECODERS: EmfDecoders = {
  ...STATE_RECORDS,
  ...DRAWING_RECORDS,
  ...CLIP_RECORDS,
  ...TEXT_RECORDS,
  ...OBJECT_RECORDS,
  ...BITMAP_RECORDS,
  [COMMENT]: commentRecord,
}

export function parseEmf(input: ArrayBufferLike | ArrayBufferView, options: MetafileParseOptions = {}): EmfDocument {
  const bytes = toUint8Array(input)
  const limits = resolveMetafileLimits(options)
  const reader = new BinaryReader(bytes)
  const headerSize = checkHeader(reader, limits)
  const header = readHeader(reader, headerSize)
  const loop = new RecordLoop('EMF', bytes, limits, options)
  loop.checkDeclaredSize(header.declaredBytes, 48)
  // The loop starts behind the header, so the header is added by hand. It takes index 0, which the
  // indexes noted in PictureCopies count on.
  loop.records.push({ type: 1, name: emfRecordName(1), offset: 0, size: headerSize })

  const plus = createEmfPlusParseState(limits)
  const encoding = new TextEncoding(options.charset)
  const context: EmfContext = {
    // This must stay a getter: the encoding is told of every command, and a decoder has to see the
    // charset as it stands after the records before it.
    get charset() {
      return encoding.charset
    },
    plus,
  }
  const copies = new PictureCopies()
  loop.run(
    headerSize,
    (offset) => {
      const type = reader.u32(offset)
      const size = reader.u32(offset + 4)
      const isSizeSound = size >= 8 && size % 4 === 0
      return { type, name: emfRecordName(type), offset, size, headerBytes: 8, isSizeSound, isEnd: type === END }
    },
    ({ type, offset, size }) => {
      const record = reader.child(offset, size)
      // A type without a decoder gives undefined, just like a record that its decoder refuses.
      const command = DECODERS[type]?.(record, context)
      encoding.note(command)
      // The decoder has already run here, so the EMF+ state includes what this record changed. The
      // length of the list serves as the index of the current record, which holds only as long as
      // the loop adds a record after this callback returns. Records played while the EMF+ side
      // shares the device context belong to the newer picture too and aren't noted as older.
      if (type === COMMENT && isEmfPlusComment(record)) copies.noteNewer(loop.records.length, command !== undefined)
      else if (plus.isDual && !plus.sharesDeviceContext) copies.noteOlder(loop.records.length, type)
      return command
    },
  )
  const bounds = reader.rect(8)
  const frame = reader.rect(24)
  const intrinsicDpi = deviceResolution(header)
  return {
    format: 'emf',
    bounds,
    frame,
    size: naturalSize(frame, bounds, limits),
    ...(intrinsicDpi && { intrinsicDpi }),
    records: plus.isDual ? copies.withoutDuplicates(loop.records) : loop.records,
    warnings: loop.warnings,
    header,
  }
}

/** Gives where the first record after the header starts. */
function checkHeader(reader: BinaryReader, limits: MetafileLimits): number {
  if (reader.length > limits.maxBytes) {
    throw new MetafileParseError(`Input exceeds ${limits.maxBytes} byte limit`, 0, 'limit-exceeded')
  }
  if (reader.length < HEADER_BYTES) throw new MetafileParseError('EMF header is truncated', 0, 'invalid-header')
  if (reader.u32(0) !== 1 || reader.u32(40) !== EMF_SIGNATURE) {
    throw new MetafileParseError('Invalid EMF header', 0, 'invalid-header')
  }
  const size = reader.u32(4)
  if (size < HEADER_BYTES || size > reader.length) {
    throw new MetafileParseError('Invalid EMF header record size', 4, 'invalid-header')
  }
  return size
}

function readHeader(reader: BinaryReader, headerSize: number): EmfHeader {
  const length = reader.u32(60)
  const offset = reader.u32(64)
  // The length counts UTF-16 units of two bytes. With a header of 108 bytes and an offset of 88,
  // at most 10 units fit; an offset beyond the header makes the limit negative. A description that
  // fails the test becomes an empty string and doesn't stop the parse.
  const hasDescription = length > 0 && offset > 0 && length <= Math.floor((headerSize - offset) / 2)
  return {
    version: reader.u32(44),
    declaredBytes: reader.u32(48),
    declaredRecords: reader.u32(52),
    handleCount: reader.u16(56),
    paletteEntries: reader.u32(68),
    description: hasDescription ? reader.utf16le(offset, length * 2) : '',
    device: reader.size(72),
    millimetres: reader.size(80),
  }
}

function naturalSize(frame: Rect, bounds: Rect, { maxDimension }: MetafileLimits): Size {
  const extent = ({ left, top, right, bottom }: Rect, scale: number): [width: number, height: number] => [
    Math.abs(right - left) * scale,
    Math.abs(bottom - top) * scale,
  ]
  // The frame is measured in hundredths of a millimetre, 2540 to the inch, so a frame 2540 wide
  // gives 96 pixels. If either side is zero, both sides come from the bounds, which are taken as
  // pixels.
  const ofFrame = extent(frame, 96 / 2540)
  const [width, height] = ofFrame.every((side) => side > 0) ? ofFrame : extent(bounds, 1)
  const clamp = (side: number): number => Math.min(maxDimension, Math.max(1, side))
  return { width: clamp(width), height: clamp(height) }
}

function deviceResolution({ device, millimetres }: EmfHeader): Size | undefined {
  // Pixels over millimetres, times 25.4, gives dots per inch: 1920 pixels on 508 mm are 96. Zero
  // millimetres give Infinity or NaN, which fail the range test below, and one bad axis discards
  // both.
  const width = (25.4 * device.width) / millimetres.width
  const height = (25.4 * device.height) / millimetres.height
  return [width, height].every((dpi) => dpi >= 24 && dpi <= 1200) ? { width, height } : undefined
}

/**
 * Most files hold their picture twice, for newer and for older readers. Only one copy may be drawn: the newer one when
 * all of it was understood.
 */
class PictureCopies {
  private readonly newer = new Set<number>()
  private readonly older = new Set<number>()
  private isNewerComplete = true

  noteNewer(index: number, isUnderstood: boolean): void {
    this.newer.add(index)
    if (!isUnderstood) this.isNewerComplete = false
  }

  noteOlder(index: number, type: number): void {
    // Only records that draw, build paths or clip are noted. Records that set state or create
    // objects keep their commands, whichever copy is dropped.
    if (type in DRAWING_RECORDS || type in CLIP_RECORDS || type in BITMAP_RECORDS || isTextOutput(type)) {
      this.older.add(index)
    }
  }

  withoutDuplicates(records: readonly MetafileRecord[]): readonly MetafileRecord[] {
    // A single newer record that wasn't understood is enough to drop the whole newer copy and keep
    // the older one.
    const duplicates = this.isNewerComplete ? this.older : this.newer
    return records.map((record, index) =>
      duplicates.has(index) && record.command
        ? { ...record, command: { kind: 'noop', reason: 'Drawn by the other copy of the picture' } }
        : record,
    )
  }
}

/**
 * Lists the text records that draw. Others in TEXT_RECORDS, such as 82 for fonts and 24 for the
 * text color, change state and must survive.
 */
const isTextOutput = (type: number): boolean => [83, 84, 96, 97, 108].includes(type)
