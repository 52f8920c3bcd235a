import { joinChunks } from '../zip/deflate'
import { ConvertError } from './convert-error'
import {
  DIFAT_SECTOR,
  END_OF_CHAIN,
  ENTRY_SIZE,
  FAT_SECTOR,
  FREE,
  HEADER_DIFAT_LENGTH,
  isCompoundFile,
  LAST_SECTOR,
  ROOT_ENTRY,
  STREAM_ENTRY,
  UNUSED_ENTRY,
} from './format'

/** A stream or storage of a compound file. Siblings form a tree; numbers point into the list of entries. */
export interface CompoundFileEntry {
  readonly name: string
  /** 1 storage, 2 stream, 5 root storage. */
  readonly type: number
  readonly left: number
  readonly right: number
  readonly child: number
  /** First sector of the content. */
  readonly start: number
  readonly size: number
  /** 16 bytes that name the application of an embedded object; zeros for none. */
  readonly classId: Uint8Array
}

const MOST_SECTORS = 1_000_000

/**
 * Reads the streams of an OLE2 compound file. Paths join names with "/"; case doesn't count. A chain of sectors that is
 * damaged or runs in a circle gives shorter data instead of an error. Data that is given out is read only: it may be
 * the file's own bytes.
 */
export class CompoundFileReader {
  private rootStream?: Uint8Array

  private constructor(
    readonly bytes: Uint8Array,
    readonly sectorSize: number,
    readonly miniSectorSize: number,
    /** Smaller streams lie together in the root's stream. */
    readonly miniCutoff: number,
    /** For each sector the next one of its chain. */
    readonly fat: Uint32Array,
    readonly miniFat: Uint32Array,
    readonly entries: readonly CompoundFileEntry[],
  ) {}

  /** The bytes stay the caller's and must not change while the reader is in use. */
  static open(bytes: Uint8Array): CompoundFileReader {
    if (!isCompoundFile(bytes)) throw ConvertError.malformed('not an OLE2 compound file')
    const view = viewOf(bytes)
    if (view.getUint16(28, true) !== 0xfffe) throw refusal('bad byte order')
    const sectorShift = view.getUint16(30, true)
    if (sectorShift !== 9 && sectorShift !== 12) throw refusal('bad sector shift')
    const sectorSize = 1 << sectorShift
    const fat = readFat(bytes, view, sectorSize)
    const miniFatSectors = view.getUint32(64, true)
    const miniFat = miniFatSectors
      ? readChain(bytes, fat, sectorSize, sectorSize, view.getUint32(60, true), miniFatSectors * sectorSize)
      : new Uint8Array(0)
    const directory = readChain(bytes, fat, sectorSize, sectorSize, view.getUint32(48, true), bytes.length)
    const entries: CompoundFileEntry[] = []
    const hasLargeSizes = view.getUint16(26, true) !== 3
    for (let start = 0; start + ENTRY_SIZE <= directory.length; start += ENTRY_SIZE) {
      entries.push(readCfbDirectoryEntry(directory.subarray(start, start + ENTRY_SIZE), hasLargeSizes))
    }
    if (entries[0]?.type !== ROOT_ENTRY) throw refusal('missing root storage')
    const miniSectorSize = 1 << (view.getUint16(32, true) || 6)
    const miniCutoff = view.getUint32(56, true) || 4096
    return new CompoundFileReader(bytes, sectorSize, miniSectorSize, miniCutoff, fat, wordsOf(miniFat), entries)
  }

  /** What stands at the top, in the order of its names. */
  readRootStorage(): { readonly name: string; readonly type: number }[] {
    return this.walkSiblings(this.entries[0]!.child).map(({ name, type }) => ({ name, type }))
  }

  exists(path: string): boolean {
    return this.lookup(path) !== undefined
  }

  readStream(path: string): Uint8Array {
    const entry = this.lookup(path)
    if (entry?.type !== STREAM_ENTRY) throw ConvertError.missingPart(path)
    return this.readEntryBytes(entry, entry.size)
  }

  /** The empty path is the root. */
  lookup(path: string): CompoundFileEntry | undefined {
    let entry = this.entries[0]
    for (const name of path.split('/')) {
      if (name) entry = entry && this.findChild(entry, name)
    }
    return entry
  }

  findChild(storage: CompoundFileEntry, name: string): CompoundFileEntry | undefined {
    const wanted = name.toUpperCase()
    const seen = new Set<number>()
    const waiting = [storage.child]
    while (waiting.length) {
      const entry = this.visit(waiting.pop()!, seen)
      if (!entry) continue
      if (entry.name.length === name.length && entry.name.toUpperCase() === wanted) return entry
      waiting.push(entry.left, entry.right)
    }
    return undefined
  }

  /** The entries of a sibling tree in order. */
  walkSiblings(number: number): CompoundFileEntry[] {
    const seen = new Set<number>()
    const walked: CompoundFileEntry[] = []
    const open: CompoundFileEntry[] = []
    let next = number
    for (;;) {
      const entry = this.visit(next, seen)
      if (entry) {
        open.push(entry)
        next = entry.left
      } else {
        const finished = open.pop()
        if (!finished) return walked
        walked.push(finished)
        next = finished.right
      }
    }
  }

  /** The entry of this number, when it is in use and hasn't been seen yet. */
  private visit(number: number, seen: Set<number>): CompoundFileEntry | undefined {
    const entry = number <= LAST_SECTOR && !seen.has(number) ? this.entries[number] : undefined
    seen.add(number)
    return entry?.type === UNUSED_ENTRY ? undefined : entry
  }

  readEntryBytes(entry: CompoundFileEntry, limit: number): Uint8Array {
    return entry.type === STREAM_ENTRY && entry.size < this.miniCutoff
      ? this.readMiniChain(entry.start, limit)
      : readChain(this.bytes, this.fat, this.sectorSize, this.sectorSize, entry.start, limit)
  }

  readMiniChain(start: number, limit: number): Uint8Array {
    const root = this.entries[0]!
    this.rootStream ??= readChain(this.bytes, this.fat, this.sectorSize, this.sectorSize, root.start, root.size)
    // A mini sector that the stream holds only in part doesn't count.
    const whole = this.rootStream.length - (this.rootStream.length % this.miniSectorSize)
    return readChain(this.rootStream.subarray(0, whole), this.miniFat, this.miniSectorSize, 0, start, limit)
  }
}

export function readCfbDirectoryEntry(bytes: Uint8Array, hasLargeSizes: boolean): CompoundFileEntry {
  const view = viewOf(bytes)
  const nameLength = Math.min(64, Math.max(0, view.getUint16(64, true) - 2))
  return {
    name: new TextDecoder('utf-16le').decode(bytes.subarray(0, nameLength)),
    type: bytes[66]!,
    left: view.getUint32(68, true),
    right: view.getUint32(72, true),
    child: view.getUint32(76, true),
    start: view.getUint32(116, true),
    // Older writers left the upper half undefined.
    size: view.getUint32(120, true) + (hasLargeSizes ? view.getUint32(124, true) * 2 ** 32 : 0),
    classId: bytes.slice(80, 96),
  }
}

/** The allocation table, gathered from the sectors that the header and its continuation name. */
function readFat(bytes: Uint8Array, view: DataView, sectorSize: number): Uint32Array {
  const sectorAt = (number: number) => {
    const start = (number + 1) * sectorSize
    return number <= LAST_SECTOR && start + sectorSize <= bytes.length
      ? wordsOf(bytes.subarray(start, start + sectorSize))
      : undefined
  }
  const fatSectors = [...wordsOf(bytes.subarray(76, 76 + HEADER_DIFAT_LENGTH * 4))]
  const seen = new Set<number>()
  let next = view.getUint32(68, true)
  for (let left = view.getUint32(72, true); left > 0 && !seen.has(next); left--) {
    seen.add(next)
    const sector = sectorAt(next)
    if (!sector) break
    fatSectors.push(...sector.subarray(0, -1))
    next = sector.at(-1)!
  }
  const named = fatSectors.filter((number) => number <= LAST_SECTOR)
  const count = Math.min(named.length, view.getUint32(44, true) || named.length, MOST_SECTORS)
  const sectors = Math.max(0, Math.ceil(bytes.length / sectorSize) - 1)
  // No sound table names a sector twice; a hostile one could grow without end by it.
  const fat = new Uint32Array(Math.max(sectors, (new Set(named).size * sectorSize) / 4)).fill(FREE)
  let length = 0
  for (const number of new Set(named.slice(0, count))) {
    const sector = sectorAt(number)
    if (!sector) break
    fat.set(sector, length)
    length += sector.length
  }
  const unused = [0, DIFAT_SECTOR, FAT_SECTOR, END_OF_CHAIN, FREE]
  while (length > sectors && unused.includes(fat[length - 1]!)) length--
  if (length > sectors) {
    throw refusal(`Malformed FAT (FAT has ${length} entries, but file has only ${sectors} sectors)`)
  }
  return fat.slice(0, sectors)
}

/**
 * Follows a chain as far as it is sound. The first sector begins at `offset`. Neighbouring sectors are one stretch, so
 * that most streams needn't be copied.
 */
function readChain(
  bytes: Uint8Array,
  next: Uint32Array,
  sectorSize: number,
  offset: number,
  start: number,
  limit: number,
): Uint8Array {
  const stretches: Uint8Array[] = []
  const seen = new Uint8Array(next.length)
  let rest = limit
  let stretchStart = 0
  let stretchEnd = 0
  const endStretch = () => {
    if (stretchEnd > stretchStart) stretches.push(bytes.subarray(stretchStart, stretchEnd))
  }
  for (let sector = start, visited = 0; visited < MOST_SECTORS && rest > 0 && sector <= LAST_SECTOR; visited++) {
    const position = offset + sector * sectorSize
    if (position >= bytes.length || seen[sector]) break
    seen[sector] = 1
    if (position !== stretchEnd) {
      endStretch()
      stretchStart = position
    }
    stretchEnd = Math.min(position + sectorSize, position + rest, bytes.length)
    rest -= stretchEnd - position
    sector = next[sector] ?? END_OF_CHAIN
  }
  endStretch()
  return stretches.length === 1 ? stretches[0]! : joinChunks(stretches)
}

function wordsOf(bytes: Uint8Array): Uint32Array {
  const view = viewOf(bytes)
  return Uint32Array.from({ length: bytes.length >> 2 }, (_, i) => view.getUint32(i * 4, true))
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

function refusal(detail: string): ConvertError {
  return ConvertError.malformed(`not an OLE2 compound file: ${detail}`)
}
