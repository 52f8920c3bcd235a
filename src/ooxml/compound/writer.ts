/*
 * Lays streams out as a compound file in a single buffer: header, FAT, DIFAT, directory, mini FAT,
 * mini stream, then the large streams. Streams below 4096 bytes share the mini stream in units of
 * 64 bytes. All sectors are counted first, because the buffer is allocated once and the tables'
 * size depends on the count; placing them must then use exactly those counts. Tables, directory
 * and header are written last, when every start is known.
 */
import {
  DIFAT_SECTOR,
  END_OF_CHAIN,
  ENTRY_SIZE,
  FAT_SECTOR,
  FREE,
  HEADER_DIFAT_LENGTH,
  ROOT_ENTRY,
  SIGNATURE,
  STREAM_ENTRY,
} from './format'

/**
 * The header repeats this size and MINI_SECTOR as powers of two, 9 and 6, so they have to change
 * together.
 */
const SECTOR = 512
const MINI_SECTOR = 64
const MINI_CUTOFF = 4096
const WORDS = SECTOR / 4

export interface CompoundFileContent {
  /** Up to 31 UTF-16 units a name, all at the top of the file. */
  readonly streams: readonly { readonly name: string; readonly bytes: Uint8Array }[]
  /** 16 bytes that name the application of an embedded object. */
  readonly classId?: Uint8Array
}

interface PlacedStream {
  readonly name: string
  readonly bytes: Uint8Array
  /** Number of its first sector, or of its first mini sector. */
  readonly start: number
}

/** Writes an OLE2 compound file of version 3, whose streams lie one after another. */
export function writeCompoundFile({ streams, classId }: CompoundFileContent): Uint8Array<ArrayBuffer> {
  // linkTree builds a search tree from positions alone, so it relies on this order. The caller's
  // array stays as it is.
  const sorted = streams.toSorted((a, b) => compareNames(a.name, b.name))
  const isSmall = (bytes: Uint8Array) => bytes.length < MINI_CUTOFF
  const miniSectors = sum(sorted, ({ bytes }) => (isSmall(bytes) ? sectorsFor(bytes.length, MINI_SECTOR) : 0))
  // The directory has one entry more than there are streams, for the root. Ten mini sectors need
  // 40 bytes of mini FAT, one sector, and 640 bytes of mini stream, two sectors.
  const counts = {
    directory: sectorsFor((sorted.length + 1) * ENTRY_SIZE),
    miniFat: sectorsFor(miniSectors * 4),
    miniStream: sectorsFor(miniSectors * MINI_SECTOR),
  }
  const large = sum(sorted, ({ bytes }) => (isSmall(bytes) ? 0 : sectorsFor(bytes.length)))
  const data = counts.directory + counts.miniFat + counts.miniStream + large
  const { fatSectors, difatSectors } = allocationSectors(data)

  // The 1 is the header, which isn't a numbered sector. Padding needs no code, as the buffer
  // starts out zeroed.
  const file = new Uint8Array(SECTOR * (1 + fatSectors + difatSectors + data))
  const view = new DataView(file.buffer)
  const fat = new Uint32Array(fatSectors * WORDS).fill(FREE)
  fat.fill(FAT_SECTOR, 0, fatSectors)
  fat.fill(DIFAT_SECTOR, fatSectors, fatSectors + difatSectors)
  let free = fatSectors + difatSectors
  // Hands out the next sectors in a row, so the order of the calls is the order in the file. A
  // count of 0 takes none and gives END_OF_CHAIN.
  const place = (count: number) => {
    const first = chain(fat, free, count)
    free += count
    return first
  }
  const directoryStart = place(counts.directory)
  const miniFatStart = place(counts.miniFat)
  const miniStreamStart = place(counts.miniStream)

  const miniFat = new Uint32Array(counts.miniFat * WORDS).fill(FREE)
  let freeMini = 0
  const placed: PlacedStream[] = sorted.map(({ name, bytes }) => {
    if (!isSmall(bytes)) {
      const start = place(sectorsFor(bytes.length))
      file.set(bytes, positionOf(start))
      return { name, bytes, start }
    }
    const count = sectorsFor(bytes.length, MINI_SECTOR)
    const start = chain(miniFat, freeMini, count)
    // An empty stream must skip this: without any mini stream its start is END_OF_CHAIN, and set
    // would throw for a position so far out, even with no bytes.
    if (count) file.set(bytes, positionOf(miniStreamStart) + freeMini * MINI_SECTOR)
    freeMini += count
    return { name, bytes, start }
  })

  // Has to wait until the large streams are placed, since each adds its chain to the table.
  fat.forEach((next, i) => view.setUint32(positionOf(0) + i * 4, next, true))
  miniFat.forEach((next, i) => view.setUint32(positionOf(miniFatStart) + i * 4, next, true))
  // The root entry carries the mini stream's start and size in place of a stream of its own.
  writeDirectory(file, view, positionOf(directoryStart), counts.directory, placed, {
    start: miniStreamStart,
    size: miniSectors * MINI_SECTOR,
    classId,
  })
  writeHeader(file, view, { fatSectors, difatSectors, directoryStart, miniFatStart, miniFatSectors: counts.miniFat })
  return file
}

/** Names are ordered by their length first. */
function compareNames(a: string, b: string): number {
  // Case is ignored, and "B" comes before "aa" because it is shorter.
  const [first, second] = [a.toUpperCase(), b.toUpperCase()]
  return a.length - b.length || (first < second ? -1 : first > second ? 1 : 0)
}

function sectorsFor(length: number, sectorSize = SECTOR): number {
  return Math.ceil(length / sectorSize)
}

function positionOf(sector: number): number {
  // The header fills the first 512 bytes, so sector 0 starts at 512 and sector 3 at 2048.
  return (sector + 1) * SECTOR
}

/** The table of sectors needs sectors itself, which it lists too. */
function allocationSectors(data: number): { readonly fatSectors: number; readonly difatSectors: number } {
  // Finds the smallest table that covers the data and itself: 127 data sectors fit one FAT sector
  // of 128 entries, 128 need two.
  for (let fatSectors = 1; ; fatSectors++) {
    // The header names the first FAT sectors itself. Each DIFAT sector names 127 more, as its last
    // word links to the next.
    const difatSectors = Math.max(0, Math.ceil((fatSectors - HEADER_DIFAT_LENGTH) / (WORDS - 1)))
    if (WORDS * fatSectors >= data + fatSectors + difatSectors) return { fatSectors, difatSectors }
  }
}

/** Links neighbouring sectors, and gives the first. */
function chain(table: Uint32Array, first: number, count: number): number {
  // The table stays untouched, so nothing is marked for an empty stream.
  if (!count) return END_OF_CHAIN
  for (let i = first; i < first + count - 1; i++) table[i] = i + 1
  table[first + count - 1] = END_OF_CHAIN
  return first
}

function writeHeader(
  file: Uint8Array,
  view: DataView,
  header: {
    readonly fatSectors: number
    readonly difatSectors: number
    readonly directoryStart: number
    readonly miniFatStart: number
    readonly miniFatSectors: number
  },
): void {
  const { fatSectors, difatSectors } = header
  file.set(SIGNATURE)
  view.setUint16(24, 0x3e, true)
  view.setUint16(26, 3, true)
  view.setUint16(28, 0xfffe, true)
  // 2 ** 9 is SECTOR, and 2 ** 6 below is MINI_SECTOR.
  view.setUint16(30, 9, true)
  view.setUint16(32, 6, true)
  view.setUint32(44, fatSectors, true)
  view.setUint32(48, header.directoryStart, true)
  view.setUint32(56, MINI_CUTOFF, true)
  view.setUint32(60, header.miniFatStart, true)
  view.setUint32(64, header.miniFatSectors, true)
  view.setUint32(68, difatSectors ? fatSectors : END_OF_CHAIN, true)
  view.setUint32(72, difatSectors, true)
  // FAT sectors come first in the file, so entry i simply names sector i.
  for (let i = 0; i < HEADER_DIFAT_LENGTH; i++) view.setUint32(76 + i * 4, i < fatSectors ? i : FREE, true)
  for (let sector = 0; sector < difatSectors; sector++) {
    const start = positionOf(fatSectors + sector)
    for (let i = 0; i < WORDS - 1; i++) {
      // Numbering goes on where the header stopped, 127 further for each DIFAT sector.
      const named = HEADER_DIFAT_LENGTH + sector * (WORDS - 1) + i
      view.setUint32(start + i * 4, named < fatSectors ? named : FREE, true)
    }
    const isLast = sector === difatSectors - 1
    view.setUint32(start + SECTOR - 4, isLast ? END_OF_CHAIN : fatSectors + sector + 1, true)
  }
}

function writeDirectory(
  file: Uint8Array,
  view: DataView,
  position: number,
  sectors: number,
  streams: readonly PlacedStream[],
  root: { readonly start: number; readonly size: number; readonly classId?: Uint8Array },
): void {
  // Fills one entry; its tree links are left to `link`.
  const write = (number: number, name: string, type: number, start: number, size: number) => {
    const entry = position + number * ENTRY_SIZE
    for (let i = 0; i < name.length; i++) view.setUint16(entry + i * 2, name.charCodeAt(i), true)
    // Counted in bytes with the closing zero: "Root Entry" gives 22. The name's field has 64
    // bytes, hence at most 31 units.
    view.setUint16(entry + 64, (name.length + 1) * 2, true)
    file[entry + 66] = type
    file[entry + 67] = 1
    view.setUint32(entry + 116, start, true)
    view.setUint32(entry + 120, size, true)
  }
  const link = (number: number, left: number, right: number, child: number) => {
    ;[left, right, child].forEach((target, i) =>
      view.setUint32(position + number * ENTRY_SIZE + 68 + i * 4, target, true),
    )
  }
  /** Makes a balanced tree of the streams from `first` to before `end`, and gives the number of its top. */
  const linkTree = (first: number, end: number): number => {
    if (first === end) return FREE
    // Entry numbers are one above stream positions, because entry 0 is the root. Of three streams
    // the second, entry 2, becomes the top with 1 and 3 beside it.
    const middle = first + ((end - first) >> 1)
    link(middle + 1, linkTree(first, middle), linkTree(middle + 1, end), FREE)
    return middle + 1
  }
  write(0, 'Root Entry', ROOT_ENTRY, root.start, root.size)
  if (root.classId) file.set(root.classId, position + 80)
  link(0, FREE, FREE, linkTree(0, streams.length))
  streams.forEach(({ name, bytes, start }, i) => write(i + 1, name, STREAM_ENTRY, start, bytes.length))
  // Unused entries in the last sector need this too, since a link left at zero would point to the
  // root.
  for (let i = streams.length + 1; i < (sectors * SECTOR) / ENTRY_SIZE; i++) link(i, FREE, FREE, FREE)
}

function sum<T>(items: readonly T[], measure: (item: T) => number): number {
  return items.reduce((total, item) => total + measure(item), 0)
}
