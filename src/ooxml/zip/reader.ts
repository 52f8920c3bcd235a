import { DEFLATED, MOST_EXPANSION } from './deflate'
import { type ArchivedData, ZipEntry, type ZipEntryHeader } from './entry'
import { ZipError } from './error'

/** Where the bytes of an archive are. A byte array will do; another object can read them from a file when asked. */
export interface ZipSource {
  readonly length: number
  subarray(start: number, end: number): Uint8Array
}

/** What an archive may hold. All are checked before anything is unpacked. */
export interface ZipLimits {
  readonly entries: number
  /** Unpacked bytes of one entry, and of all together. */
  readonly entryBytes: number
  readonly totalBytes: number
}

export const ZIP_LIMITS: ZipLimits = { entries: 100_000, entryBytes: 512 * 2 ** 20, totalBytes: 2 * 2 ** 30 }

export interface ZipReadOptions {
  readonly limits?: Partial<ZipLimits>
  /** The encoding of names that are no UTF-8; Western by default. */
  readonly nameEncoding?: string
}

const END = 0x06054b50
const END_64 = 0x06064b50
const END_64_LOCATOR = 0x07064b50
const DIRECTORY_ENTRY = 0x02014b50
const LOCAL_HEADER = 0x04034b50
const FULL_16 = 0xffff
const FULL_32 = 0xffffffff

/**
 * Lists the entries of a ZIP archive in the order of its directory. Only the directory is read: data stays in the
 * source, which must not change while the entries are in use. An archive is refused whole when it is damaged so that
 * entries can't be told apart, is encrypted, holds two entries of one name, or goes beyond a limit.
 */
export function readZip(source: ZipSource, options: ZipReadOptions = {}): Map<string, ZipEntry> {
  const limits = { ...ZIP_LIMITS, ...options.limits }
  const directory = locateDirectory(source)
  const records: DirectoryRecord[] = []
  const entries = new Map<string, ZipEntry>()
  const decodeName = nameDecoder(options.nameEncoding)
  let total = 0
  for (const record of readRecords(directory)) {
    if (records.push(record) > limits.entries) {
      throw new ZipError('limit', `The archive holds more than ${limits.entries} entries`)
    }
    const name = decodeName(record.header.nameBytes)
    checkRecord(record, name)
    if (record.size > limits.entryBytes) {
      throw new ZipError('limit', `"${name}" would unpack to more than ${inMegabytes(limits.entryBytes)}`)
    }
    total += record.size
    if (total > limits.totalBytes) {
      throw new ZipError('limit', `The archive would unpack to more than ${inMegabytes(limits.totalBytes)}`)
    }
    if (entries.has(name)) throw new ZipError('damaged', `The archive holds "${name}" twice`)
    entries.set(name, new ZipEntry(name, record.size, () => locateData(source, record, name), record.header))
  }
  separateRecords(records, directory.start)
  return entries
}

interface Directory {
  readonly bytes: Uint8Array
  readonly view: DataView
  /** Position in the source. */
  readonly start: number
  /** Bytes before the archive proper, which its offsets don't count. */
  readonly shift: number
  readonly count: number
}

interface DirectoryRecord {
  readonly header: ZipEntryHeader
  readonly method: number
  readonly crc32: number
  readonly packedSize: number
  readonly size: number
  /** Where the local header begins in the source, and where the next entry or the directory does. */
  readonly start: number
  end: number
}

function locateDirectory(source: ZipSource): Directory {
  const tailStart = Math.max(0, source.length - 22 - FULL_16 - 76)
  const tail = viewOf(source.subarray(tailStart, source.length))
  let end = tail.byteLength - 22
  while (end >= 0 && (tail.getUint32(end, true) !== END || end + 22 + tail.getUint16(end + 20, true) > tail.byteLength))
    end--
  if (end < 0) {
    const isCutOff = source.length >= 4 && viewOf(source.subarray(0, 4)).getUint32(0, true) === LOCAL_HEADER
    if (isCutOff) throw new ZipError('damaged', 'The archive is incomplete: its list of entries is missing')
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
      return { bytes, view, start, shift: start - offset, count }
    }
  }
  throw brokenDirectory()
}

function* readRecords({ bytes, view, count, shift }: Directory): Generator<DirectoryRecord, void> {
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
      end: 0,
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

function checkRecord({ header, method, packedSize, size }: DirectoryRecord, name: string): void {
  if (header.flags & 1) throw new ZipError('encrypted', `"${name}" is encrypted`)
  if (name.includes('\0') || name.split(/[/\\]/).includes('..')) {
    throw new ZipError('damaged', `"${name}" is a path that leaves the archive`)
  }
  if (method === DEFLATED && size > packedSize * MOST_EXPANSION) {
    throw new ZipError('damaged', `"${name}" claims to hold more than it can`)
  }
}

/** Gives each entry its own stretch of the source, so that the same data can't be unpacked again and again. */
function separateRecords(records: readonly DirectoryRecord[], directoryStart: number): void {
  let end = directoryStart
  for (const record of records.toSorted((a, b) => b.start - a.start)) {
    if (record.start + 30 + record.header.nameBytes.length + record.packedSize > end) {
      throw new ZipError('damaged', 'Entries of the archive overlap')
    }
    record.end = end
    end = record.start
  }
}

function locateData(source: ZipSource, record: DirectoryRecord, name: string): ArchivedData {
  const header = viewOf(source.subarray(record.start, record.start + 30))
  const extraStart = record.start + 30 + header.getUint16(26, true)
  const dataStart = extraStart + header.getUint16(28, true)
  const dataEnd = dataStart + record.packedSize
  if (header.getUint32(0, true) !== LOCAL_HEADER || dataEnd > record.end) {
    throw new ZipError('damaged', `"${name}" is damaged`)
  }
  const { method, crc32, size } = record
  const extra = source.subarray(extraStart, dataStart)
  return { method, crc32, size, extra, chunks: [source.subarray(dataStart, dataEnd)] }
}

function nameDecoder(encoding = 'windows-1252'): (name: Uint8Array) => string {
  const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
  let other: TextDecoder | undefined
  return (name) => {
    // Nearly all names are short and plain, for which a decoder is slow.
    let text = ''
    for (const byte of name) {
      if (byte >= 0x80) {
        try {
          return utf8.decode(name)
        } catch {
          return (other ??= new TextDecoder(encoding)).decode(name)
        }
      }
      text += String.fromCharCode(byte)
    }
    return text
  }
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

function uint64(view: DataView, position: number): number {
  return view.getUint32(position, true) + view.getUint32(position + 4, true) * 2 ** 32
}

function brokenDirectory(): ZipError {
  return new ZipError('damaged', 'The list of entries of the archive is damaged')
}

function inMegabytes(bytes: number): string {
  return `${Math.round(bytes / 2 ** 20)} MB`
}
