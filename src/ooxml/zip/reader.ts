import { DEFLATED, MOST_EXPANSION, STORED } from './deflate'
import { LOCAL_HEADER, readDirectory, viewOf, type ZipRecord, type ZipSource } from './directory'
import { type ArchivedData, encodedName, ZipEntry } from './entry'
import { ZipError } from './error'
import { recoverRecords } from './recovery'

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
  /**
   * Makes the best of a damaged archive: a missing or broken list of entries is put together again from the entries
   * themselves, an entry that is called otherwise there is found by both names, and of two equal names the last counts.
   */
  readonly isForgiving?: boolean
}

/**
 * Lists the entries of a ZIP archive in the order of its directory. Only the directory is read: data stays in the
 * source, which must not change while the entries are in use. An archive is refused whole when it is damaged so that
 * entries can't be told apart, is encrypted, holds two entries of one name, or goes beyond a limit.
 */
export function readZip(source: ZipSource, options: ZipReadOptions = {}): Map<string, ZipEntry> {
  try {
    return collectEntries(source, readDirectory(source), options)
  } catch (error) {
    if (!options.isForgiving || !(error instanceof ZipError) || error.code !== 'damaged') throw error
    const recovered = collectEntries(source, recoverRecords(source.subarray(0, source.length)), options)
    if (!recovered.size) throw error
    return recovered
  }
}

/** The entries as the headers before their data tell them, for those that the directory tells wrongly. */
export const readZipByHeaders = (bytes: Uint8Array): Map<string, ZipEntry> =>
  collectEntries(bytes, recoverRecords(bytes), { isForgiving: true })

function collectEntries(
  source: ZipSource,
  found: Iterable<ZipRecord>,
  { limits: given, nameEncoding, isForgiving }: ZipReadOptions,
): Map<string, ZipEntry> {
  const limits = { ...ZIP_LIMITS, ...given }
  const decodeName = nameDecoder(nameEncoding)
  const records: ZipRecord[] = []
  const entries = new Map<string, ZipEntry>()
  let total = 0
  for (const listed of found) {
    const record = withoutFalseLock(source, listed)
    if (records.push(record) > limits.entries) {
      throw new ZipError('limit', `The archive holds more than ${limits.entries} entries`)
    }
    const written = decodeName(record.header.nameBytes)
    const name = usualName(written)
    const header = name === written ? record.header : { ...record.header, ...encodedName(name) }
    // What went astray in a damaged archive has such names.
    if (isForgiving && !isSafeName(written)) continue
    checkRecord(record, written)
    if (record.size > limits.entryBytes) {
      throw new ZipError('limit', `"${name}" would unpack to more than ${inMegabytes(limits.entryBytes)}`)
    }
    total += record.size
    if (total > limits.totalBytes) {
      throw new ZipError('limit', `The archive would unpack to more than ${inMegabytes(limits.totalBytes)}`)
    }
    if (entries.has(name) && !isForgiving) throw new ZipError('damaged', `The archive holds "${name}" twice`)
    entries.set(name, new ZipEntry(name, record.size, () => locateData(source, record, name), header))
  }
  refuseOverlaps(records)
  if (isForgiving) {
    for (const [record, other] of otherNames(source, records, decodeName)) {
      if (entries.has(other)) continue
      const header = { ...record.header, ...encodedName(other) }
      entries.set(other, new ZipEntry(other, record.size, () => locateData(source, record, other), header))
    }
  }
  return entries
}

/** Some tools write folders with backslashes, or the root before each name. What is saved has the usual names. */
const usualName = (written: string): string => written.replaceAll('\\', '/').replace(/^\/+(?=.)/, '')

/** An archive says each name twice. These are the entries that are called otherwise right before their data. */
function* otherNames(
  source: ZipSource,
  records: Iterable<ZipRecord>,
  decodeName: (name: Uint8Array) => string,
): Generator<[record: ZipRecord, other: string], void> {
  for (const record of records) {
    const nameStart = record.start + 30
    const before = viewOf(source.subarray(record.start, nameStart))
    if (before.byteLength < 30 || before.getUint32(0, true) !== LOCAL_HEADER) continue
    const bytes = source.subarray(nameStart, nameStart + before.getUint16(26, true))
    if (isEqual(bytes, record.header.nameBytes)) continue
    const other = usualName(decodeName(bytes))
    if (isSafeName(other) && other !== usualName(decodeName(record.header.nameBytes))) yield [record, other]
  }
}

/** What the directory of an archive calls the entries that have another name right before their data, and that name. */
export function readOtherNames(source: ZipSource): ReadonlyMap<string, string> {
  const decodeName = nameDecoder()
  const found = Array.from(otherNames(source, readDirectory(source), decodeName))
  return new Map(found.map(([{ header }, other]) => [usualName(decodeName(header.nameBytes)), other]))
}

const isEqual = (one: Uint8Array, other: Uint8Array): boolean =>
  one.length === other.length && one.every((byte, at) => byte === other[at])

const isSafeName = (name: string): boolean => name !== '' && !name.includes('\0') && !name.split(/[/\\]/).includes('..')

/** A wrong bit in the directory alone locks nothing. */
function withoutFalseLock(source: ZipSource, record: ZipRecord): ZipRecord {
  const { header, start } = record
  if (!(header.flags & 1)) return record
  const before = viewOf(source.subarray(start, start + 8))
  const isLocked = before.byteLength < 8 || before.getUint32(0, true) !== LOCAL_HEADER || before.getUint16(6, true) & 1
  return isLocked ? record : { ...record, header: { ...header, flags: header.flags & ~1 } }
}

function checkRecord({ header, method, packedSize, size }: ZipRecord, name: string): void {
  if (header.flags & 1) throw new ZipError('encrypted', `"${name}" is encrypted`)
  if (!isSafeName(name)) {
    throw new ZipError('damaged', `"${name}" is a path that leaves the archive`)
  }
  if (method === DEFLATED && size > packedSize * MOST_EXPANSION) {
    throw new ZipError('damaged', `"${name}" claims to hold more than it can`)
  }
}

/** Entries that share data would let a small archive unpack to a giant. */
function refuseOverlaps(records: readonly ZipRecord[]): void {
  let end = 0
  for (const record of records.toSorted((a, b) => a.start - b.start)) {
    if (record.start < end) throw new ZipError('damaged', 'Entries of the archive overlap')
    end = record.start + 30 + record.header.nameBytes.length + record.packedSize
  }
}

function locateData(source: ZipSource, record: ZipRecord, name: string): ArchivedData {
  const { start, crc32, size } = record
  const header = viewOf(source.subarray(start, start + 30))
  if (header.byteLength < 30 || header.getUint32(0, true) !== LOCAL_HEADER) throw damaged(name)
  // A wrong bit in the directory makes this one that doesn't exist.
  const method = record.method === STORED || record.method === DEFLATED ? record.method : header.getUint16(8, true)
  const extraStart = start + 30 + header.getUint16(26, true)
  const dataStart = extraStart + header.getUint16(28, true)
  const data = source.subarray(dataStart, dataStart + record.packedSize)
  if (data.length !== record.packedSize) throw damaged(name)
  return { method, crc32, size, extra: source.subarray(extraStart, dataStart), chunks: [data] }
}

function damaged(name: string): ZipError {
  return new ZipError('damaged', `"${name}" is damaged`)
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

function inMegabytes(bytes: number): string {
  return `${Math.round(bytes / 2 ** 20)} MB`
}
