import { DIRECTORY_ENTRY, LOCAL_HEADER, viewOf, type ZipRecord } from './directory'

const DESCRIPTOR = 0x08074b50
const NOTHING = new Uint8Array(0)

/**
 * Finds entries by the headers before their data, without the list of entries. The last one may be cut off: it has the
 * data that is left.
 */
export function* recoverRecords(bytes: Uint8Array): Generator<ZipRecord, void> {
  const view = viewOf(bytes)
  for (let start = findMark(view, 0, LOCAL_HEADER); start !== undefined;) {
    const nameEnd = start + 30 + view.getUint16(start + 26, true)
    const dataStart = nameEnd + view.getUint16(start + 28, true)
    const left = bytes.length - dataStart
    if (left <= 0) return
    const sizes = readSizes(view, start, dataStart)
    const flags = view.getUint16(start + 6, true)
    const method = view.getUint16(start + 8, true)
    const isWhole = sizes !== undefined && sizes.packedSize <= left
    if (!isWhole && !isReadable(flags, method)) return
    yield {
      ...(isWhole ? sizes : cutOff(sizes, left)),
      header: {
        nameBytes: bytes.subarray(start + 30, nameEnd),
        flags,
        madeBy: 20,
        dosTime: view.getUint32(start + 10, true),
        internalAttributes: 0,
        externalAttributes: 0,
        extra: NOTHING,
        comment: NOTHING,
      },
      method,
      start,
    }
    if (!isWhole) return
    start = findMark(view, dataStart + sizes.packedSize, LOCAL_HEADER)
  }
}

/** Text rarely packs better than this. */
const USUAL_EXPANSION = 50
/** Nobody reserves more for what may not be there, in bytes. */
const MOST_GUESSED = 2 ** 26

const cutOff = (sizes: Sizes | undefined, left: number): Sizes => ({
  crc32: sizes?.crc32 ?? 0,
  packedSize: left,
  size: Math.min(left * USUAL_EXPANSION, sizes?.size ?? left + MOST_GUESSED),
})

/** Encrypted data and flags that don't exist: its mark only stands there by chance, or nobody could read it. */
const isReadable = (flags: number, method: number): boolean => !(flags & ~0x80e) && (method === 0 || method === 8)

type Sizes = Pick<ZipRecord, 'crc32' | 'packedSize' | 'size'>

function readSizes(view: DataView, start: number, dataStart: number): Sizes | undefined {
  const isBehindData = view.getUint16(start + 6, true) & 8
  if (!isBehindData || view.getUint32(start + 18, true)) return sizesAt(view, start + 14)
  // Programs that write in one go put the sizes behind the data, with or without a mark: the size tells the place.
  for (let at = findMark(view, dataStart); at !== undefined; at = findMark(view, at + 1)) {
    const mark = view.getUint32(at, true)
    const place = mark === DESCRIPTOR ? at + 4 : mark === LOCAL_HEADER || mark === DIRECTORY_ENTRY ? at - 12 : undefined
    if (place === undefined || place < dataStart || place + 12 > view.byteLength) continue
    const sizes = sizesAt(view, place)
    if (sizes.packedSize === (mark === DESCRIPTOR ? at : place) - dataStart) return sizes
  }
  return undefined
}

function sizesAt(view: DataView, position: number): Sizes {
  return {
    crc32: view.getUint32(position, true),
    packedSize: view.getUint32(position + 4, true),
    size: view.getUint32(position + 8, true),
  }
}

/** The next place where "PK" stands, or this whole mark with room for a header. */
function findMark(view: DataView, from: number, mark?: number): number | undefined {
  const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength)
  const room = mark === undefined ? 4 : 30
  for (let at = bytes.indexOf(0x50, from); at >= 0 && at + room <= bytes.length; at = bytes.indexOf(0x50, at + 1)) {
    if (mark === undefined ? bytes[at + 1] === 0x4b : view.getUint32(at, true) === mark) return at
  }
  return undefined
}
