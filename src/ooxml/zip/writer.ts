import { joinChunks } from './deflate'
import type { ArchivedData, ZipEntry, ZipEntryHeader } from './entry'
import { ZipError } from './error'

/** The first flag bits that may stay: how hard data was compressed, and that the name is UTF-8. */
const KEPT_FLAGS = 0x0806
const LARGEST = 0xffffffff

/** An archive of these entries in this order. Entries that were read from an archive are copied as they are packed. */
export function writeZip(entries: Iterable<ZipEntry>): Uint8Array<ArrayBuffer> {
  return joinChunks(writeZipChunks(entries))
}

/**
 * The same as the stretches of bytes that make up the archive, one after another: data is shared, not copied. It is
 * the cheapest form for a blob.
 */
export function writeZipChunks(entries: Iterable<ZipEntry>): Uint8Array[] {
  const records = Array.from(entries, recordOf)
  const headers = new Uint8Array(
    sum(records, ({ header, localExtra }) => 30 + header.nameBytes.length + localExtra.length),
  )
  const directory = new Uint8Array(
    sum(records, ({ header, extra }) => 46 + header.nameBytes.length + extra.length + header.comment.length),
  )
  const headersView = new DataView(headers.buffer)
  const directoryView = new DataView(directory.buffer)
  const chunks: Uint8Array[] = []
  let headerStart = 0
  let directoryEnd = 0
  let position = 0
  for (const record of records) {
    if (position > LARGEST || record.packedSize >= LARGEST || record.packed.size >= LARGEST) throw tooLarge()
    directoryEnd = writeDirectoryEntry(directory, directoryView, directoryEnd, record, position)
    const headerEnd = writeLocalHeader(headers, headersView, headerStart, record)
    chunks.push(headers.subarray(headerStart, headerEnd), ...record.packed.chunks)
    position += headerEnd - headerStart + record.packedSize
    headerStart = headerEnd
  }
  if (position + directory.length > LARGEST) throw tooLarge()
  chunks.push(directory, endRecord(records.length, position, directory.length))
  return chunks
}

interface ZipRecord {
  readonly header: ZipEntryHeader
  readonly packed: ArchivedData
  readonly packedSize: number
  /** The extra fields of the directory, and those that stand before the data. */
  readonly extra: Uint8Array
  readonly localExtra: Uint8Array
}

function recordOf(entry: ZipEntry): ZipRecord {
  const { header } = entry
  const packed = entry.pack()
  return {
    header,
    packed,
    packedSize: sum(packed.chunks, ({ length }) => length),
    extra: withoutZip64Field(header.extra),
    localExtra: withoutZip64Field(packed.extra),
  }
}

function writeLocalHeader(bytes: Uint8Array, view: DataView, start: number, record: ZipRecord): number {
  const { header, localExtra } = record
  const extraStart = start + 30 + header.nameBytes.length
  view.setUint32(start, 0x04034b50, true)
  writeCommonFields(view, start + 4, record)
  view.setUint16(start + 28, localExtra.length, true)
  bytes.set(header.nameBytes, start + 30)
  bytes.set(localExtra, extraStart)
  return extraStart + localExtra.length
}

function writeDirectoryEntry(
  bytes: Uint8Array,
  view: DataView,
  start: number,
  record: ZipRecord,
  position: number,
): number {
  const { header, extra } = record
  const extraStart = start + 46 + header.nameBytes.length
  view.setUint32(start, 0x02014b50, true)
  view.setUint16(start + 4, header.madeBy, true)
  writeCommonFields(view, start + 6, record)
  view.setUint16(start + 30, extra.length, true)
  view.setUint16(start + 32, header.comment.length, true)
  view.setUint16(start + 36, header.internalAttributes, true)
  view.setUint32(start + 38, header.externalAttributes, true)
  view.setUint32(start + 42, position, true)
  bytes.set(header.nameBytes, start + 46)
  bytes.set(extra, extraStart)
  bytes.set(header.comment, extraStart + extra.length)
  return extraStart + extra.length + header.comment.length
}

function writeCommonFields(view: DataView, start: number, { header, packed, packedSize }: ZipRecord): void {
  view.setUint16(start, 20, true)
  view.setUint16(start + 2, header.flags & KEPT_FLAGS, true)
  view.setUint16(start + 4, packed.method, true)
  view.setUint32(start + 6, header.dosTime, true)
  view.setUint32(start + 10, packed.crc32, true)
  view.setUint32(start + 14, packedSize, true)
  view.setUint32(start + 18, packed.size, true)
  view.setUint16(start + 22, header.nameBytes.length, true)
}

/** The end record, preceded by its large form when there are more entries than it can count. */
function endRecord(count: number, directoryStart: number, directorySize: number): Uint8Array {
  const largeSize = count < 0xffff ? 0 : 76
  const bytes = new Uint8Array(largeSize + 22)
  const view = new DataView(bytes.buffer)
  if (largeSize) {
    view.setUint32(0, 0x06064b50, true)
    view.setUint32(4, 44, true)
    view.setUint16(12, 45, true)
    view.setUint16(14, 45, true)
    view.setUint32(24, count, true)
    view.setUint32(32, count, true)
    view.setUint32(40, directorySize, true)
    view.setUint32(48, directoryStart, true)
    view.setUint32(56, 0x07064b50, true)
    view.setUint32(64, directoryStart + directorySize, true)
    view.setUint32(72, 1, true)
  }
  view.setUint32(largeSize, 0x06054b50, true)
  view.setUint16(largeSize + 8, Math.min(count, 0xffff), true)
  view.setUint16(largeSize + 10, Math.min(count, 0xffff), true)
  view.setUint32(largeSize + 12, directorySize, true)
  view.setUint32(largeSize + 16, directoryStart, true)
  return bytes
}

const NOTHING = new Uint8Array(0)

/** Sizes are written in their plain form, so the field with their large form must go. */
function withoutZip64Field(extra: Uint8Array = NOTHING): Uint8Array {
  if (!extra.length) return extra
  const kept: Uint8Array[] = []
  for (let start = 0; start < extra.length;) {
    const end = start + 4 <= extra.length ? start + 4 + (extra[start + 2]! | (extra[start + 3]! << 8)) : extra.length
    if (extra[start] !== 1 || extra[start + 1] !== 0) kept.push(extra.subarray(start, end))
    start = end
  }
  return joinChunks(kept)
}

function sum<T>(items: readonly T[], measure: (item: T) => number): number {
  return items.reduce((total, item) => total + measure(item), 0)
}

function tooLarge(): ZipError {
  return new ZipError('limit', 'The archive exceeds 4 GB')
}
