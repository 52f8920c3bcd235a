/*
 * Joins partial TrueType fonts into one by placing their glyphs one slice after another and
 * renumbering them. Each slice is first checked and turned into views on its tables; the merge
 * then copies outlines, rebuilds offsets, metrics and character map, and hands the tables to
 * `assembleSfnt`. A running glyph count and a running byte position tie the steps together: both
 * must advance by exactly what a slice contributed. The input bytes are never written to.
 */
import { assembleSfnt, findTable, readTableDirectory, sfntChecksum, viewOf } from './sfnt'

/** What a merged font takes from its first slice unchanged. */
const KEPT_TABLES = ['OS/2', 'name'] as const

interface Slice {
  readonly head: DataView
  readonly hhea: DataView
  readonly hmtx: DataView
  readonly maxp: DataView
  readonly glyf: Uint8Array
  /**
   * One entry more than there are glyphs: glyph n lies between entries n and n + 1, and equal
   * entries mean an empty glyph.
   */
  readonly offsets: readonly number[]
  /** Code point → glyph. */
  readonly characters: ReadonlyMap<number, number>
}

/**
 * One TrueType font from slices of the same font that each hold some of its characters, as web fonts come. Kerning and
 * ligatures are left behind. Throws a RangeError where a slice is no sound TrueType font.
 */
export function mergeFontSlices(slices: readonly Uint8Array[]): Uint8Array {
  const [first] = slices
  if (!first) throw new RangeError('There is no font to merge.')
  // A single slice comes back as the same array, without being read.
  if (slices.length === 1) return first
  const parts = slices.map(readSlice)
  const glyphs = parts.reduce((sum, { offsets }) => sum + offsets.length - 1, 0)
  // `maxp` and `hhea` hold the count in 16 bits.
  if (glyphs > 0xffff) throw new RangeError('The merged font has too many glyphs.')

  // Each slice's outlines are padded to an even length, so 5 bytes take up 6; `start` has to
  // advance by the same amount below.
  const glyf = new Uint8Array(parts.reduce((sum, part) => sum + part.glyf.length + (part.glyf.length & 1), 0))
  const loca = viewOf(new Uint8Array(4 * (glyphs + 1)))
  const hmtx = viewOf(new Uint8Array(4 * glyphs))
  const characters = new Map<number, number>()
  let glyph = 0
  let start = 0
  for (const part of parts) {
    glyf.set(part.glyf, start)
    // Where slices share a character, the first one wins. With 3 glyphs already placed, glyph 2 of
    // the next slice becomes 5.
    for (const [character, own] of part.characters)
      if (!characters.has(character)) characters.set(character, glyph + own)
    for (let own = 0; own < part.offsets.length - 1; own += 1) {
      const [from, to] = [start + part.offsets[own]!, start + part.offsets[own + 1]!]
      loca.setUint32(4 * (glyph + own), from)
      hmtx.setUint32(4 * (glyph + own), horizontalMetrics(part, own))
      // An empty glyph has no header to read. The view lies on the merged array, so the slice
      // keeps its own numbers.
      if (to > from) moveComponents(viewOf(glyf.subarray(from, to)), glyph)
    }
    glyph += part.offsets.length - 1
    start += part.glyf.length + (part.glyf.length & 1)
  }
  loca.setUint32(4 * glyphs, start)

  // The `head` checksum field is zeroed before the table is summed, as `assembleSfnt` fills it in
  // last. The 1 at offset 50 announces the 32-bit `loca` written above, and `hhea` now counts a
  // full metric for every glyph.
  const tables = new Map<string, Uint8Array>([
    ['cmap', writeCharacterMap(characters)],
    ['glyf', glyf],
    ['loca', bytesOf(loca)],
    ['hmtx', bytesOf(hmtx)],
    [
      'head',
      changed(
        parts[0]!.head,
        (head) => head.setUint32(8, 0),
        (head) => head.setInt16(50, 1),
      ),
    ],
    ['hhea', changed(parts[0]!.hhea, (hhea) => hhea.setUint16(34, glyphs))],
    ['maxp', mergeLimits(parts, glyphs)],
  ])
  // `readSlice` has already thrown if the first slice has no directory.
  const directory = readTableDirectory(first)!
  for (const tag of KEPT_TABLES) {
    const table = findTable(first, directory, tag)
    if (table) tables.set(tag, table)
  }
  const post = findTable(first, directory, 'post')
  if (post) tables.set('post', withoutGlyphNames(post))
  return assembleSfnt(
    0x00010000,
    Array.from(tables, ([tag, data]) => ({ tag, data, checksum: sfntChecksum(data) })).sort((a, b) =>
      a.tag < b.tag ? -1 : 1,
    ),
  )
}

function readSlice(font: Uint8Array): Slice {
  const directory = readTableDirectory(font)
  // The minimum sizes cover the fixed offsets that are read later without further checks.
  const table = (tag: string, size: number) => {
    const bytes = directory && findTable(font, directory, tag)
    if (!bytes || bytes.length < size) throw new RangeError(`A font slice has no valid ${tag} table.`)
    return viewOf(bytes)
  }
  const head = table('head', 54)
  const maxp = table('maxp', 32)
  const count = maxp.getUint16(4)
  const isLong = head.getInt16(50) !== 0
  const loca = table('loca', (count + 1) * (isLong ? 4 : 2))
  const glyf = bytesOf(table('glyf', 0))
  // Short offsets are stored halved: 50 stands for byte 100.
  const offsets = Array.from({ length: count + 1 }, (_, glyph) =>
    isLong ? loca.getUint32(4 * glyph) : 2 * loca.getUint16(2 * glyph),
  )
  if (offsets.some((offset, glyph) => offset > glyf.length || offset < (offsets[glyph - 1] ?? 0))) {
    throw new RangeError('The glyphs of a font slice are out of order.')
  }
  return {
    head,
    hhea: table('hhea', 36),
    hmtx: table('hmtx', 4),
    maxp,
    glyf,
    offsets,
    characters: readCharacterMap(table('cmap', 4)),
  }
}

function bytesOf(view: DataView): Uint8Array {
  return new Uint8Array(view.buffer, view.byteOffset, view.byteLength)
}

function changed(view: DataView, ...changes: ((copy: DataView) => void)[]): Uint8Array {
  // `bytesOf` shares memory with the font, so the copy keeps changes out of the caller's bytes.
  const copy = bytesOf(view).slice()
  for (const change of changes) change(viewOf(copy))
  return copy
}

/** Browsers refuse a font whose table of names counts other glyphs than it has. */
function withoutGlyphNames(post: Uint8Array): Uint8Array {
  // Version 3 consists of the 32-byte header alone, without names.
  return changed(viewOf(post.subarray(0, 32)), (table) => table.setUint32(0, 0x00030000))
}

/** Advance and left side bearing as they stand in the file. */
function horizontalMetrics({ hhea, hmtx }: Slice, glyph: number): number {
  const own = Math.max(1, hhea.getUint16(34))
  if (glyph < own) return hmtx.getUint32(4 * glyph)
  // Glyphs past the full metrics share the last advance and store only a bearing. With 3 full
  // metrics, glyph 5 takes its advance from byte 8 and its bearing from byte 16.
  return hmtx.getUint16(4 * (own - 1)) * 0x10000 + hmtx.getUint16(4 * own + 2 * (glyph - own))
}

/** Composite glyphs name their parts by number, which has grown by `shift`. */
function moveComponents(glyph: DataView, shift: number): void {
  // A negative contour count marks a composite glyph; its components follow the 10-byte header.
  if (glyph.getInt16(0) >= 0) return
  for (let at = 10, more = true; more;) {
    const flags = glyph.getUint16(at)
    glyph.setUint16(at + 2, glyph.getUint16(at + 2) + shift)
    // Flags decide the record's length: 0x23 has two 16-bit arguments and no transform, so `at`
    // moves on by 8, and bit 0x20 announces another component.
    at += 4 + (flags & 1 ? 4 : 2) + (flags & 0x80 ? 8 : flags & 0x40 ? 4 : flags & 8 ? 2 : 0)
    more = (flags & 0x20) !== 0
  }
}

/** The greatest of every limit from maxPoints on. */
function mergeLimits(parts: readonly Slice[], glyphs: number): Uint8Array {
  return changed(parts[0]!.maxp, (maxp) => {
    maxp.setUint16(4, glyphs)
    for (let at = 6; at < 32; at += 2) maxp.setUint16(at, Math.max(...parts.map((part) => part.maxp.getUint16(at))))
  })
}

export function readCharacterMap(cmap: DataView): Map<number, number> {
  const characters = new Map<number, number>()
  for (let record = 4; record < 4 + 8 * cmap.getUint16(2); record += 8) {
    const at = cmap.getUint32(record + 4)
    const format = cmap.getUint16(at)
    if (cmap.getUint16(record) === 1 || (format !== 4 && format !== 12)) continue
    if (format === 12) {
      for (let group = 0; group < cmap.getUint32(at + 12); group += 1) {
        const entry = at + 16 + 12 * group
        const start = cmap.getUint32(entry)
        // The cap keeps a damaged end from running the loop through billions of code points.
        const end = Math.min(cmap.getUint32(entry + 4), start + 0xffff)
        for (let point = start; point <= end; point += 1)
          characters.set(point, cmap.getUint32(entry + 8) + point - start)
      }
      continue
    }
    const count = cmap.getUint16(at + 6) / 2
    for (let segment = 0; segment < count; segment += 1) {
      const end = cmap.getUint16(at + 14 + 2 * segment)
      const start = cmap.getUint16(at + 16 + 2 * (count + segment))
      const delta = cmap.getUint16(at + 16 + 2 * (2 * count + segment))
      const rangeAt = at + 16 + 2 * (3 * count + segment)
      const range = cmap.getUint16(rangeAt)
      // 0xffff only closes the segment list and is no character.
      for (let point = start; point <= end && point < 0xffff; point += 1) {
        // A nonzero range offset counts from its own position in the table. With range 0 and delta
        // 0xffe4, code point 66 gives (66 + 65508) & 0xffff = 38.
        const listed = range === 0 ? point : cmap.getUint16(rangeAt + range + 2 * (point - start))
        const glyph = range !== 0 && listed === 0 ? 0 : (listed + delta) & 0xffff
        if (glyph !== 0) characters.set(point, glyph)
      }
    }
  }
  return characters
}

function writeCharacterMap(characters: ReadonlyMap<number, number>): Uint8Array {
  const groups: [start: number, end: number, glyph: number][] = []
  // Sorting brings neighbours together. Code points 65, 66, 67 with glyphs 5, 6, 9 become the
  // groups [65, 66, 5] and [67, 67, 9].
  for (const [point, glyph] of [...characters].sort(([a], [b]) => a - b)) {
    const last = groups.at(-1)
    if (last && point === last[1] + 1 && glyph === last[2] + point - last[0]) last[1] = point
    else groups.push([point, point, glyph])
  }
  // 12 bytes for the header and its single record, 16 for the format 12 header, then 12 for each
  // group, which is why groups start at byte 28.
  const view = viewOf(new Uint8Array(12 + 16 + 12 * groups.length))
  view.setUint16(2, 1)
  view.setUint16(4, 3)
  view.setUint16(6, 10)
  view.setUint32(8, 12)
  view.setUint16(12, 12)
  view.setUint32(16, 16 + 12 * groups.length)
  view.setUint32(24, groups.length)
  groups.flat().forEach((value, index) => view.setUint32(28 + 4 * index, value))
  return bytesOf(view)
}
