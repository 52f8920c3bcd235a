/*
 * Builds the objects of a drawing, such as brushes, pens, paths, images and fonts, and stores them
 * in the parse state by number. A record's data is first joined with earlier pieces if it was
 * split, then handed to the reader that a table gives for its type. Pieces wait in the state under
 * the object's number until the announced size is reached. Unreadable objects give undefined,
 * while breaches of the limits throw and aren't caught here.
 */
import { BinaryReader } from '../binary-reader'
import { emfPlusColor } from '../color'
import type { MetafileFont } from '../drawing-objects'
import { exceedsBitmapLimits, type MetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import { decodeEmfPlusBitmap } from './bitmap'
import { readEmfPlusBrush } from './brush'
import { MAX_COUNT, sniffImageMimeType } from './fields'
import type { EmfPlusDecoder, EmfPlusObjectEntry, EmfPlusParseState, EmfPlusRecord } from './parse-state'
import { readEmfPlusPath, readEmfPlusRegion } from './paths'
import { readEmfPlusPen } from './pen'

const CONTINUED = 0x8000

/** Defines the object that later records name by its number. Large ones come in several records. */
export const parseEmfPlusObject: EmfPlusDecoder = (record, state) => {
  // Flags 0x8305 mean object 5 of type 3, with more to come: number in the low byte, type in the
  // next 7 bits, continuation in the highest.
  const id = record.flags & 255
  const assembled = assemble(record, state, id)
  if (!assembled) return undefined
  if (assembled === 'incomplete') return { kind: 'noop', reason: `EMF+ continued object ${id}` }
  const type = OBJECT_TYPES[assembled.type]
  const entry = type && readObject(type.read, assembled.reader, state.limits)
  // Returning before the store leaves an earlier object with this number in place.
  if (!entry) return undefined
  state.objects.set(id, entry)
  return { kind: 'noop', reason: `EMF+ ${type.word} object ${id}` }
}

function assemble(
  { flags, data }: EmfPlusRecord,
  state: EmfPlusParseState,
  id: number,
): { type: number; reader: BinaryReader } | 'incomplete' | undefined {
  const type = (flags >>> 8) & 0x7f
  const isContinued = (flags & CONTINUED) !== 0
  let pending = state.pendingObjects.get(id)
  // The usual case: a whole object in one record, read straight from its data without joining.
  if (!isContinued && !pending) return { type, reader: data }
  let chunk = data.slice(0, data.length)
  if (isContinued) {
    if (data.length < 4) return undefined
    const totalSize = data.u32(0)
    // Checked before a piece is kept, so an oversized object is refused on its first record and
    // not after its data has piled up.
    if (totalSize < 4 || totalSize > state.limits.maxRecordBytes || totalSize > state.limits.maxBytes) {
      throw new MetafileParseError('EMF+ continued object exceeds configured limits', data.start, 'limit-exceeded')
    }
    // Each continued record repeats the total size and type, and they must agree with the first
    // one.
    if (pending && (pending.totalSize !== totalSize || pending.objectType !== type)) return undefined
    // The total size takes the first 4 bytes and isn't part of the object, so it mustn't count as
    // received.
    chunk = chunk.subarray(4)
    pending ??= { objectType: type, totalSize, chunks: [], received: 0 }
  }
  // Without the flag, a record can only finish a pending object. Pieces that overrun the announced
  // size are refused before they are added.
  if (!pending || pending.received + chunk.length > pending.totalSize) return undefined
  pending.chunks.push(chunk)
  pending.received += chunk.length
  state.pendingObjects.set(id, pending)
  // A record without the flag has to complete the object, so falling short is an error there and
  // normal otherwise.
  if (pending.received < pending.totalSize) return isContinued ? 'incomplete' : undefined
  // Clearing the entry lets a later object with the same number start afresh.
  state.pendingObjects.delete(id)
  const bytes = new Uint8Array(pending.totalSize)
  let offset = 0
  // Pieces are laid end to end in order of arrival: 6 and 4 bytes go to offsets 0 and 6 of 10.
  for (const part of pending.chunks) {
    bytes.set(part, offset)
    offset += part.length
  }
  return { type: pending.objectType, reader: new BinaryReader(bytes) }
}

type ReadObject = (reader: BinaryReader, limits: MetafileLimits) => EmfPlusObjectEntry | undefined

/** A field past the end makes the object unreadable; only limits end the whole file. */
function readObject(read: ReadObject, reader: BinaryReader, limits: MetafileLimits): EmfPlusObjectEntry | undefined {
  try {
    return read(reader, limits)
  } catch (error) {
    if (error instanceof MetafileParseError && error.code === 'truncated-record') return undefined
    // Other errors, among them those with the code for exceeded limits, must go on to the caller.
    throw error
  }
}

const readImage: ReadObject = (reader, limits) => {
  if (reader.length < 8) return undefined
  const type = reader.u32(4)
  if (type === 2) {
    const size = reader.u32(12)
    return reader.contains(16, size) ? { kind: 'metafile', data: reader.slice(16, size) } : undefined
  }
  // An image of unknown type is still stored, as an entry of its own kind, so its number doesn't
  // go on naming an older object.
  if (type !== 1) return { kind: 'unsupported-image' }
  const bitmap = decodeEmfPlusBitmap(reader, limits)
  if (bitmap) return { kind: 'bitmap', ...bitmap }
  // Reached for compressed data and for pixels that couldn't be decoded; only kind 1 with at least
  // one byte of data goes on.
  if (reader.length < 29 || reader.u32(24) !== 1) return { kind: 'unsupported-image' }
  const width = Math.abs(reader.i32(8))
  const height = Math.abs(reader.i32(12))
  // A size of 0 by 0 passes as not stated and is handed on as it is. If just one side is 0, the
  // image is refused with an error.
  const isUnsized = width === 0 && height === 0
  if (!isUnsized && (width < 1 || height < 1 || exceedsBitmapLimits(width, height, limits))) {
    const message = 'EMF+ compressed bitmap dimensions exceed configured limits'
    throw new MetafileParseError(message, reader.start + 8, 'limit-exceeded')
  }
  const data = reader.slice(28, reader.length - 28)
  return { kind: 'compressed-image', data, mimeType: sniffImageMimeType(data), width, height }
}

/** Pixels at 96 per inch, by the number of the unit. */
const PIXELS_PER_UNIT: Readonly<Record<number, number>> = { 3: 96 / 72, 4: 96, 5: 0.32, 6: 96 / 25.4 }

const readFont: ReadObject = (reader) => {
  if (reader.length < 24) return undefined
  const length = reader.u32(20)
  // The length counts 16-bit units of text, hence two bytes for each.
  if (length > MAX_COUNT || !reader.contains(24, length * 2)) return undefined
  // One bit for each style; a clear bit spreads the number 0, which adds no property, so the font
  // names only the styles it has.
  const style = reader.u32(12)
  const font: MetafileFont = {
    family: reader.utf16le(24, length * 2),
    size: reader.f32(4) * (PIXELS_PER_UNIT[reader.u32(8)] ?? 1),
    ...(style & 1 && { bold: true }),
    ...(style & 2 && { italic: true }),
    ...(style & 4 && { underline: true }),
    ...(style & 8 && { strikeOut: true }),
  }
  return { kind: 'font', font }
}

/** By the number that stands in the record, from 1 on. */
const OBJECT_TYPES: readonly ({ readonly word: string; readonly read: ReadObject } | undefined)[] = [
  undefined,
  {
    word: 'brush',
    read(reader, limits) {
      const paint = readEmfPlusBrush(reader, limits)
      return paint && { kind: 'brush', paint }
    },
  },
  {
    word: 'pen',
    read(reader, limits) {
      const stroke = readEmfPlusPen(reader, limits)
      return stroke && { kind: 'pen', stroke }
    },
  },
  {
    word: 'path',
    read(reader) {
      const path = readEmfPlusPath(reader)
      return path && { kind: 'path', path }
    },
  },
  {
    word: 'region',
    read(reader) {
      const shape = readEmfPlusRegion(reader)
      return shape && { kind: 'region', shape }
    },
  },
  { word: 'image', read: readImage },
  { word: 'font', read: readFont },
  {
    word: 'string format',
    // The length is checked for the whole fixed part, though only the two alignments are kept.
    read: (reader) =>
      reader.length < 60
        ? undefined
        : { kind: 'string-format', alignment: reader.u32(12), lineAlignment: reader.u32(16) },
  },
  {
    word: 'image attributes',
    // No length check of its own: a field past the end is left to the handling in readObject.
    read: (reader) => ({
      kind: 'image-attributes',
      wrapMode: reader.u32(8),
      clampColor: emfPlusColor(reader.u32(12)),
      objectClamp: reader.i32(16),
    }),
  },
]
