import type { ZipEntryHeader } from './entry'
import { ZipError } from './error'

/** Where the bytes of an archive are. A byte array will do; another object can read them from a file when asked. */
export interface ZipSource {
  readonly length: number
  subarray(start: number, end: number): Uint8Array
}

/** What an archive tells of an entry. */
export interface ZipRecord {
  readonly header: ZipEntryHeader
  readonly method: number
  readonly crc32: number
  readonly packedSize: number
  readonly size: number
  /** Where the local header begins in the source. */
  readonly start: number
}

export const LOCAL_HEADER = 0x04034b50
export const DIRECTORY_ENTRY = 0x02014b50
const END = 0x06054b50
const END_64 = 0x06064b50
const END_64_LOCATOR = 0x07064b50
const FULL_16 = 0xffff
const FULL_32 = 0xffffffff

interface Directory {
  readonly bytes: Uint8Array
  readonly view: DataView
  /** Bytes before the archive proper, which its offsets don't count. */
  readonly shift: number
  readonly count: number
}

function locateDirectory(source: ZipSource): Directory {
  const tailStart = Math.max(0, source.length - 22 - FULL_16 - 76)
  const tail = viewOf(source.subarray(tailStart, source.length))
  let end = tail.byteLength - 22
  while (end >= 0 && (tail.getUint32(end, true) !== END || end + 22 + tail.getUint16(end + 20, true) > tail.byteLength))
    end--
  const beginning = source.length >= 4 ? viewOf(source.subarray(0, 4)).getUint32(0, true) : undefined
  if (end < 0) {
    if (beginning === LOCAL_HEADER) throw incomplete()
    // What a power cut or an unfinished copy leaves.
    if (beginning === 0) throw new ZipError('damaged', 'The file begins with zeros')
    throw new ZipError('foreign', 'This is no ZIP archive')
  }
  let count = tail.getUint16(end + 10, true)
  let size = tail.getUint32(end + 12, true)
  let offset = tail.getUint32(end + 16, true)
  const isLarge = count === FULL_16 || size === FULL_32 || offset === FULL_32
  if (isLarge && end >= 76 && tail.getUint32(end - 20, true) === END_64_LOCATOR) {
    end -= 76
    if (tail.getUint32(end, true) !== END_64) throw brokenDirectory()
    count = uint64(tail, end + 32)
    size = uint64(tail, end + 40)
    offset = uint64(tail, end + 48)
  }
  // The directory ends where its end record begins, also behind bytes that were put before the archive later on.
  for (const start of [tailStart + end - size, offset]) {
    if (start < offset || start + size > source.length) continue
    const bytes = source.subarray(start, start + size)
    const view = viewOf(bytes)
    if (!count || (size >= 46 && view.getUint32(0, true) === DIRECTORY_ENTRY)) {
      // An archive before this one is the real one: it was cut off behind a workbook or the like that it holds.
      if (start > offset && beginning === LOCAL_HEADER) throw incomplete()
      return { bytes, view, shift: start - offset, count }
    }
  }
  throw brokenDirectory()
}

/** Reads the list of entries at the end of an archive, and nothing else. */
export function* readDirectory(source: ZipSource): Generator<ZipRecord, void> {
  const { bytes, view, count, shift } = locateDirectory(source)
  let position = 0
  let found = 0
  for (; position + 46 <= bytes.length && view.getUint32(position, true) === DIRECTORY_ENTRY; found++) {
    const nameEnd = position + 46 + view.getUint16(position + 28, true)
    const extraEnd = nameEnd + view.getUint16(position + 30, true)
    const commentEnd = extraEnd + view.getUint16(position + 32, true)
    if (commentEnd > bytes.length) throw brokenDirectory()
    let size = view.getUint32(position + 24, true)
    let packedSize = view.getUint32(position + 20, true)
    let offset = view.getUint32(position + 42, true)
    if (size === FULL_32 || packedSize === FULL_32 || offset === FULL_32) {
      // The large values stand in a field of their own: only those that didn't fit, in this order.
      let field = findZip64Field(view, nameEnd, extraEnd)
      const next = () => {
        if (field === undefined || field + 8 > extraEnd) throw brokenDirectory()
        field += 8
        return uint64(view, field - 8)
      }
      if (size === FULL_32) size = next()
      if (packedSize === FULL_32) packedSize = next()
      if (offset === FULL_32) offset = next()
    }
    yield {
      header: {
        nameBytes: bytes.subarray(position + 46, nameEnd),
        madeBy: view.getUint16(position + 4, true),
        flags: view.getUint16(position + 8, true),
        dosTime: view.getUint32(position + 12, true),
        internalAttributes: view.getUint16(position + 36, true),
        externalAttributes: view.getUint32(position + 38, true),
        extra: bytes.subarray(nameEnd, extraEnd),
        comment: bytes.subarray(extraEnd, commentEnd),
      },
      method: view.getUint16(position + 10, true),
      crc32: view.getUint32(position + 16, true),
      packedSize,
      size,
      start: offset + shift,
    }
    position = commentEnd
  }
  // Some writers count no further than 65,535.
  if (found % 0x10000 !== count % 0x10000) throw brokenDirectory()
}

function findZip64Field(view: DataView, start: number, end: number): number | undefined {
  for (let field = start; field + 4 <= end; field += 4 + view.getUint16(field + 2, true)) {
    if (view.getUint16(field, true) === 1) return field + 4
  }
  return undefined
}

export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

function uint64(view: DataView, position: number): number {
  return view.getUint32(position, true) + view.getUint32(position + 4, true) * 2 ** 32
}

function incomplete(): ZipError {
  return new ZipError('damaged', 'The archive is incomplete: its list of entries is missing')
}

function brokenDirectory(): ZipError {
  return new ZipError('damaged', 'The list of entries of the archive is damaged')
}
