/** An entry of a font file's table directory. */
export interface SfntTable {
  readonly tag: string
  readonly checksum: number
  readonly offset: number
  readonly length: number
  /** The bytes that take the place of those in the file; `length` and `checksum` then describe them. */
  readonly data?: Uint8Array
}

export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

export function tagAt(view: DataView, offset: number): string {
  return String.fromCharCode(
    view.getUint8(offset),
    view.getUint8(offset + 1),
    view.getUint8(offset + 2),
    view.getUint8(offset + 3),
  )
}

/** The tables of the font that begins at `start`; nothing where there is none or a table lies outside the bytes. */
export function readTableDirectory(bytes: Uint8Array, start = 0): SfntTable[] | undefined {
  const view = viewOf(bytes)
  if (start + 12 > bytes.length || tagAt(view, start) === 'ttcf') return undefined
  const count = view.getUint16(start + 4)
  if (count === 0 || start + 12 + 16 * count > bytes.length) return undefined
  const tables = Array.from({ length: count }, (_, index) => {
    const entry = start + 12 + 16 * index
    return {
      tag: tagAt(view, entry),
      checksum: view.getUint32(entry + 4),
      offset: view.getUint32(entry + 8),
      length: view.getUint32(entry + 12),
    }
  })
  return tables.every(({ offset, length }) => offset + length <= bytes.length) ? tables : undefined
}

export function tableBytes(bytes: Uint8Array, { data, offset, length }: SfntTable): Uint8Array {
  return data ?? bytes.subarray(offset, offset + length)
}

export function findTable(bytes: Uint8Array, tables: readonly SfntTable[], tag: string): Uint8Array | undefined {
  const table = tables.find((entry) => entry.tag === tag)
  return table && tableBytes(bytes, table)
}

/** A table with new bytes. */
export function madeTable(tag: string, data: Uint8Array): SfntTable {
  return { tag, checksum: sfntChecksum(data), offset: 0, length: data.length, data }
}

/** The sum of the big-endian 32-bit words, the last one filled up with zeros. */
export function sfntChecksum(bytes: Uint8Array): number {
  const view = viewOf(bytes)
  const whole = bytes.length & ~3
  let sum = 0
  for (let at = 0; at < whole; at += 4) sum = (sum + view.getUint32(at)) >>> 0
  for (let at = whole; at < bytes.length; at += 1) sum = (sum + bytes[at]! * 2 ** (24 - 8 * (at & 3))) >>> 0
  return sum
}

/** The checksum as a table directory holds it: that of `head` leaves the file's own checksum out. */
function tableChecksum(tag: string, data: Uint8Array): number {
  const sum = sfntChecksum(data)
  return tag === 'head' && data.length >= 12 ? (sum - viewOf(data).getUint32(8)) >>> 0 : sum
}

/**
 * A font file of its own from tables of `source`, in the order given. A face cut out of a collection, where
 * `faceStart` isn't 0, gets all its checksums anew.
 */
export function writeSfnt(source: Uint8Array, tables: readonly SfntTable[], faceStart = 0): Uint8Array {
  const version = source.length >= faceStart + 4 ? viewOf(source).getUint32(faceStart) : 0x00010000
  return assembleSfnt(
    version,
    tables.map((table) => {
      const data = tableBytes(source, table)
      return { tag: table.tag, data, checksum: faceStart === 0 ? table.checksum : tableChecksum(table.tag, data) }
    }),
  )
}

export function assembleSfnt(
  version: number,
  tables: readonly { readonly tag: string; readonly data: Uint8Array; readonly checksum: number }[],
): Uint8Array {
  const count = tables.length
  const size = tables.reduce((sum, { data }) => sum + padded(data.length), 12 + 16 * count)
  const file = new Uint8Array(size)
  const view = viewOf(file)
  const entrySelector = 31 - Math.clz32(count)
  view.setUint32(0, version)
  view.setUint16(4, count)
  view.setUint16(6, 16 * 2 ** entrySelector)
  view.setUint16(8, entrySelector)
  view.setUint16(10, 16 * (count - 2 ** entrySelector))
  let offset = 12 + 16 * count
  let head: number | undefined
  tables.forEach(({ tag, data, checksum }, index) => {
    const entry = 12 + 16 * index
    for (let at = 0; at < 4; at += 1) file[entry + at] = tag.charCodeAt(at)
    view.setUint32(entry + 4, checksum)
    view.setUint32(entry + 8, offset)
    view.setUint32(entry + 12, data.length)
    file.set(data, offset)
    if (tag === 'head' && data.length >= 12) head = offset
    offset += padded(data.length)
  })
  if (head !== undefined) {
    view.setUint32(head + 8, 0)
    view.setUint32(head + 8, (0xb1b0afba - sfntChecksum(file)) >>> 0)
  }
  return file
}

function padded(length: number): number {
  return (length + 3) & ~3
}

export type FontOutlineKind = 'cff' | 'truetype' | 'unknown'

export function fontOutlineKind(bytes: Uint8Array): FontOutlineKind {
  const tags = new Set(readTableDirectory(bytes)?.map(({ tag }) => tag))
  return tags.has('CFF ') || tags.has('CFF2') ? 'cff' : tags.has('glyf') ? 'truetype' : 'unknown'
}

/** Bits of `fsType`, a font's word on being embedded. */
export const FS_TYPE = { restricted: 0x0002, noSubsetting: 0x0100, bitmapsOnly: 0x0200 } as const

export function readFsType(bytes: Uint8Array, tables = readTableDirectory(bytes)): number | undefined {
  const table = tables && findTable(bytes, tables, 'OS/2')
  return table && table.length >= 10 ? viewOf(table).getUint16(8) : undefined
}

/** The container of font bytes that a browser loads as they are: "ttf" and "otf" are plain OpenType data. */
export function recognizeFontContainer(bytes: Uint8Array): 'ttf' | 'otf' | 'woff' | 'woff2' | undefined {
  if (bytes.length < 12) return undefined
  const tag = tagAt(viewOf(bytes), 0)
  if (tag === '\0\x01\0\0' || tag === 'true') return 'ttf'
  return ({ OTTO: 'otf', wOFF: 'woff', wOF2: 'woff2' } as const)[tag]
}
