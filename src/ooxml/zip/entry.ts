import { crc32 } from './crc32'
import {
  type DeflatedPiece,
  DEFLATED,
  inflate,
  inflateInPieces,
  inflateReadable,
  joinChunks,
  joinDeflatedPieces,
  type PackedData,
  packData,
  STORED,
} from './deflate'
import { ZipError } from './error'

/** What an archive keeps about an entry besides its data. Entries copied from another archive keep theirs. */
export interface ZipEntryHeader {
  readonly nameBytes: Uint8Array
  readonly flags: number
  readonly madeBy: number
  /** Date and time as MS-DOS counts them: two seconds are the smallest step, and the clock is the local one. */
  readonly dosTime: number
  readonly internalAttributes: number
  readonly externalAttributes: number
  readonly extra: Uint8Array
  readonly comment: Uint8Array
}

/** Packed data of an entry that was read from an archive, with the extra fields that stand before the data. */
export interface ArchivedData extends PackedData {
  readonly extra?: Uint8Array
}

const UTF8_NAME = 0x800
const NOTHING = new Uint8Array(0)

/**
 * A file inside a ZIP archive. Its name and content never change: to change an archive, put another entry in its
 * place. Data stays packed until it is asked for, and new data is packed when the archive is first written.
 */
export class ZipEntry {
  private data: Uint8Array | ArchivedData | (() => ArchivedData)

  /** Use `createZipEntry` for new entries. */
  constructor(
    readonly name: string,
    /** Bytes once unpacked. */
    readonly size: number,
    data: Uint8Array | ArchivedData | (() => ArchivedData),
    readonly header: ZipEntryHeader,
  ) {
    this.data = data
  }

  get isDirectory(): boolean {
    return this.name.endsWith('/')
  }

  get modified(): Date {
    return dateFromDosTime(this.header.dosTime)
  }

  /** The whole content, unpacked and checked. Read only: it may be the entry's own. */
  bytes(): Uint8Array {
    if (this.data instanceof Uint8Array) return this.data
    const packed = this.pack()
    return this.guard(() => {
      const content = packed.method === STORED ? joinedOnce(packed.chunks) : inflate(packed.chunks, this.size)
      checkContent(packed, content.length, crc32(content))
      return content
    })
  }

  /**
   * The content piece by piece, for data that shouldn't be held whole. The checksum can only be verified with the last
   * piece: damaged data fails there at the latest.
   */
  *pieces(): Generator<Uint8Array, void> {
    if (this.data instanceof Uint8Array) {
      yield this.data
      return
    }
    const packed = this.pack()
    const pieces =
      packed.method === STORED ? packed.chunks.values() : this.guard(() => inflateInPieces(packed.chunks, this.size))
    let length = 0
    let checksum = 0
    for (;;) {
      const next = this.guard(() => pieces.next())
      if (next.done) break
      length += next.value.length
      checksum = crc32(next.value, checksum)
      yield next.value
    }
    this.guard(() => checkContent(packed, length, checksum))
  }

  /** What can be unpacked, however damaged. Of another length than `size`, its end is none of the content. */
  readable(): Uint8Array {
    if (this.data instanceof Uint8Array) return this.data
    const { method, chunks } = this.pack()
    if (method === DEFLATED) return inflateReadable(chunks, this.size)
    return method === STORED ? joinedOnce(chunks) : NOTHING
  }

  /** The data as an archive holds it. New content is packed once, and from then on kept packed only. */
  pack(): ArchivedData {
    if (this.data instanceof Uint8Array) this.data = packData(this.data)
    else if (typeof this.data === 'function') this.data = this.data()
    return this.data
  }

  private guard<T>(unpack: () => T): T {
    const { method } = this.pack()
    if (method !== STORED && method !== DEFLATED) {
      throw new ZipError('unsupported', `"${this.name}" is compressed in a way that isn't supported (${method})`)
    }
    try {
      return unpack()
    } catch (cause) {
      throw new ZipError('damaged', `"${this.name}" is damaged`, { cause })
    }
  }
}

/** Names of the entries that came, went or have other content. Nothing is unpacked for that. */
export function changedEntries(
  before: ReadonlyMap<string, ZipEntry>,
  after: ReadonlyMap<string, ZipEntry>,
): readonly string[] {
  return [...new Set([...after.keys(), ...before.keys()])].filter((name) => {
    const [old, next] = [before.get(name), after.get(name)]
    return !old || !next || old.size !== next.size || checksumOf(old) !== checksumOf(next)
  })
}

/** Nothing where the data of a damaged archive can't be found. */
function checksumOf(entry: ZipEntry): number | undefined {
  try {
    return entry.pack().crc32
  } catch (error) {
    if (error instanceof ZipError) return undefined
    throw error
  }
}

function joinedOnce(chunks: readonly Uint8Array[]): Uint8Array {
  return chunks.length === 1 ? chunks[0]! : joinChunks(chunks)
}

function checkContent(packed: PackedData, length: number, checksum: number): void {
  if (length !== packed.size) throw new Error(`${length} bytes instead of ${packed.size}`)
  if (checksum !== packed.crc32) throw new Error('The checksum differs')
}

export interface NewZipEntryOptions {
  /** By default 1 January 2000, so that equal content gives equal archives. */
  readonly modified?: Date
}

/** A name as headers hold it, with the flag that tells how it is written. */
export function encodedName(name: string): Pick<ZipEntryHeader, 'nameBytes' | 'flags'> {
  const nameBytes = new TextEncoder().encode(name)
  return { nameBytes, flags: nameBytes.length === name.length ? 0 : UTF8_NAME }
}

/**
 * A new entry with this content, which must not be changed any more. Pieces that were deflated before are put together
 * as they are.
 */
export function createZipEntry(
  name: string,
  content: Uint8Array | readonly DeflatedPiece[],
  { modified = new Date(2000, 0, 1) }: NewZipEntryOptions = {},
): ZipEntry {
  const data = content instanceof Uint8Array ? content : joinDeflatedPieces(content)
  return new ZipEntry(name, data instanceof Uint8Array ? data.length : data.size, data, {
    ...encodedName(name),
    madeBy: 20,
    dosTime: dosTimeFromDate(modified),
    internalAttributes: 0,
    externalAttributes: 0,
    extra: NOTHING,
    comment: NOTHING,
  })
}

function dateFromDosTime(time: number): Date {
  return new Date(
    1980 + (time >>> 25),
    ((time >>> 21) & 15) - 1,
    (time >>> 16) & 31,
    (time >>> 11) & 31,
    (time >>> 5) & 63,
    (time & 31) * 2,
  )
}

/** Years before 1980 and after 2107 can't be written; the nearest moment stands for them. */
function dosTimeFromDate(date: Date): number {
  const year = date.getFullYear() - 1980
  if (!(year >= 0)) return 0x00210000
  if (year > 127) return 0xff9fbf7d
  return (
    ((year << 25) |
      ((date.getMonth() + 1) << 21) |
      (date.getDate() << 16) |
      (date.getHours() << 11) |
      (date.getMinutes() << 5) |
      (date.getSeconds() >> 1)) >>>
    0
  )
}
