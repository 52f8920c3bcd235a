import { readTableDirectory, viewOf } from './sfnt'

/** True when a face draws the code point with a glyph of its own. */
export type GlyphCoverage = (codePoint: number) => boolean

const SFNT_VERSIONS = new Set([0x00010000, 0x4f54544f, 0x74727565])
const CMAP = 0x636d6170

/**
 * The characters of plain OpenType or TrueType data, read in place. Nothing for other containers, for fonts without
 * a Unicode character map and for damaged ones.
 */
export function readSfntCmapCoverage(bytes: Uint8Array): GlyphCoverage | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (view.byteLength < 12 || !SFNT_VERSIONS.has(view.getUint32(0))) return undefined
  const count = view.getUint16(4)
  if (12 + 16 * count > view.byteLength) return undefined
  for (let record = 12; record < 12 + 16 * count; record += 16) {
    if (view.getUint32(record) !== CMAP) continue
    const offset = view.getUint32(record + 8)
    const length = view.getUint32(record + 12)
    if (length < 4 || offset + length > view.byteLength) return undefined
    return selectCmapSubtable(new DataView(bytes.buffer, bytes.byteOffset + offset, length))
  }
  return undefined
}

/** The first Unicode subtable that holds; one that reaches beyond U+FFFF before the others. */
function selectCmapSubtable(cmap: DataView): GlyphCoverage | undefined {
  const count = cmap.getUint16(2)
  if (4 + 8 * count > cmap.byteLength) return undefined
  let short: GlyphCoverage | undefined
  for (let record = 4; record < 4 + 8 * count; record += 8) {
    const platform = cmap.getUint16(record)
    const encoding = cmap.getUint16(record + 2)
    if (platform !== 0 && !(platform === 3 && (encoding === 1 || encoding === 10))) continue
    const offset = cmap.getUint32(record + 4)
    if (offset + 16 > cmap.byteLength) continue
    const format = cmap.getUint16(offset)
    if (format !== 12 && format !== 4) continue
    const length = format === 12 ? cmap.getUint32(offset + 4) : cmap.getUint16(offset + 2)
    if (length < 16 || offset + length > cmap.byteLength) continue
    const subtable = new DataView(cmap.buffer, cmap.byteOffset + offset, length)
    if (format === 12) {
      const coverage = cmapFormat12Coverage(subtable)
      if (coverage) return coverage
    } else short ??= cmapFormat4Coverage(subtable)
  }
  return short
}

function cmapFormat12Coverage(table: DataView): GlyphCoverage | undefined {
  const count = table.getUint32(12)
  if (16 + 12 * count > table.byteLength) return undefined
  const start = (group: number) => table.getUint32(16 + 12 * group)
  const end = (group: number) => table.getUint32(20 + 12 * group)
  for (let group = 0, last = -1; group < count; group += 1) {
    if (start(group) <= last || end(group) < start(group) || end(group) > 0x10ffff) return undefined
    last = end(group)
  }
  return (codePoint) => {
    const group = findRange(count, end, codePoint)
    if (group === count || start(group) > codePoint) return false
    return table.getUint32(24 + 12 * group) + codePoint - start(group) !== 0
  }
}

function cmapFormat4Coverage(table: DataView): GlyphCoverage | undefined {
  const count = table.getUint16(6) / 2
  if (!Number.isInteger(count) || count === 0 || 16 + 8 * count > table.byteLength) return undefined
  const end = (segment: number) => table.getUint16(14 + 2 * segment)
  const start = (segment: number) => table.getUint16(16 + 2 * (count + segment))
  const rangePosition = (segment: number) => 16 + 2 * (3 * count + segment)
  for (let segment = 0, last = -1; segment < count; segment += 1) {
    if (start(segment) <= last || end(segment) < start(segment)) return undefined
    last = end(segment)
    const range = table.getUint16(rangePosition(segment))
    const lastGlyph = rangePosition(segment) + range + 2 * (end(segment) - start(segment)) + 2
    if (range !== 0 && lastGlyph > table.byteLength) return undefined
  }
  return (codePoint) => {
    if (codePoint > 0xffff) return false
    const segment = findRange(count, end, codePoint)
    if (segment === count || start(segment) > codePoint) return false
    const delta = table.getUint16(16 + 2 * (2 * count + segment))
    const range = table.getUint16(rangePosition(segment))
    if (range === 0) return ((codePoint + delta) & 0xffff) !== 0
    const glyph = table.getUint16(rangePosition(segment) + range + 2 * (codePoint - start(segment)))
    return glyph !== 0 && ((glyph + delta) & 0xffff) !== 0
  }
}

/** The first of `count` ranges in order that doesn't end before the code point. */
function findRange(count: number, end: (index: number) => number, codePoint: number): number {
  let low = 0
  let high = count
  while (low < high) {
    const middle = (low + high) >>> 1
    if (end(middle) < codePoint) low = middle + 1
    else high = middle
  }
  return low
}

/** Where subtables of a character map name a language, by their format, and how many bytes that takes. */
const LANGUAGE_AT: Readonly<Record<number, readonly [offset: number, length: number]>> = {
  0: [4, 2],
  4: [4, 2],
  6: [4, 2],
  10: [8, 4],
  12: [8, 4],
  13: [8, 4],
}

/**
 * The font without languages in its character map. Only old Macintosh maps have any; browsers refuse a font with others,
 * and subsets that office programs embed have chance numbers there. The same bytes when there is nothing to change.
 */
export function withoutMapLanguages(bytes: Uint8Array): Uint8Array {
  const view = viewOf(bytes)
  if (bytes.length < 12 || !SFNT_VERSIONS.has(view.getUint32(0))) return bytes
  const map = readTableDirectory(bytes)?.find(({ tag }) => tag === 'cmap')
  if (!map || map.length < 4) return bytes
  const end = map.offset + map.length
  const count = view.getUint16(map.offset + 2)
  const named: { readonly at: number; readonly length: number }[] = []
  for (let entry = map.offset + 4; entry < Math.min(end - 7, map.offset + 4 + 8 * count); entry += 8) {
    const subtable = map.offset + view.getUint32(entry + 4)
    if (view.getUint16(entry) === 1 || subtable + 12 > end) continue
    const [offset, length] = LANGUAGE_AT[view.getUint16(subtable)] ?? [0, 0]
    const place = bytes.subarray(subtable + offset, subtable + offset + length)
    if (place.some((byte) => byte !== 0)) named.push({ at: subtable + offset, length })
  }
  if (named.length === 0) return bytes
  const changed = bytes.slice()
  for (const { at, length } of named) changed.fill(0, at, at + length)
  return changed
}
