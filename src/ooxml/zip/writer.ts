import { joinChunks } from './deflate'
import type { ZipEntry, ZipEntryHeader } from './entry'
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
  const chunks: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let position = 0
  const add = (chunk: Uint8Array) => {
    chunks.push(chunk)
    position += chunk.length
  }
  for (const entry of entries) {
    const start = position
    const { header } = entry
    const packed = entry.pack()
    const packedSize = packed.chunks.reduce((length, chunk) => length + chunk.length, 0)
    if (start > LARGEST || packedSize >= LARGEST || packed.size >= LARGEST) throw tooLarge()
    const common = new Uint8Array(22)
    const view = new DataView(common.buffer)
    view.setUint16(0, header.flags & KEPT_FLAGS, true)
    view.setUint16(2, packed.method, true)
    view.setUint32(4, header.dosTime, true)
    view.setUint32(8, packed.crc32, true)
    view.setUint32(12, packedSize, true)
    view.setUint32(16, packed.size, true)
    view.setUint16(20, header.nameBytes.length, true)
    add(localHeader(common, header, withoutZip64Field(packed.extra)))
    packed.chunks.forEach(add)
    directory.push(directoryEntry(common, header, withoutZip64Field(header.extra), start))
  }
  const directoryStart = position
  directory.forEach(add)
  if (position > LARGEST) throw tooLarge()
  add(endRecord(directory.length, directoryStart, position - directoryStart))
  return chunks
}

function localHeader(common: Uint8Array, header: ZipEntryHeader, extra: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(30 + header.nameBytes.length + extra.length)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, 0x04034b50, true)
  view.setUint16(4, 20, true)
  bytes.set(common, 6)
  view.setUint16(28, extra.length, true)
  bytes.set(header.nameBytes, 30)
  bytes.set(extra, 30 + header.nameBytes.length)
  return bytes
}

function directoryEntry(common: Uint8Array, header: ZipEntryHeader, extra: Uint8Array, start: number): Uint8Array {
  const extraStart = 46 + header.nameBytes.length
  const bytes = new Uint8Array(extraStart + extra.length + header.comment.length)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, 0x02014b50, true)
  view.setUint16(4, header.madeBy, true)
  view.setUint16(6, 20, true)
  bytes.set(common, 8)
  view.setUint16(30, extra.length, true)
  view.setUint16(32, header.comment.length, true)
  view.setUint16(36, header.internalAttributes, true)
  view.setUint32(38, header.externalAttributes, true)
  view.setUint32(42, start, true)
  bytes.set(header.nameBytes, 46)
  bytes.set(extra, extraStart)
  bytes.set(header.comment, extraStart + extra.length)
  return bytes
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

/** Sizes are written in their plain form, so the field with their large form must go. */
function withoutZip64Field(extra: Uint8Array = new Uint8Array(0)): Uint8Array {
  const kept: Uint8Array[] = []
  for (let start = 0; start < extra.length;) {
    const end = start + 4 <= extra.length ? start + 4 + (extra[start + 2]! | (extra[start + 3]! << 8)) : extra.length
    if (extra[start] !== 1 || extra[start + 1] !== 0) kept.push(extra.subarray(start, end))
    start = end
  }
  return kept.length === 1 ? kept[0]! : joinChunks(kept)
}

function tooLarge(): ZipError {
  return new ZipError('limit', 'The archive exceeds 4 GB')
}
