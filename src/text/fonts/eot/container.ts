/*
 * Turns the three compressed blocks of a container into a complete sfnt font. The first block
 * holds the table directory and the tables; the other two join `glyf` in rebuilding the outlines.
 * All tables then live in one map, whose entries are replaced or deleted step by step until the
 * font is assembled from it. One limit bounds both the unpacked blocks and the final size.
 */
import { assembleSfnt, sfntChecksum, viewOf } from '../sfnt'
import { decompressBlock } from './decompress'
import { rebuildGlyphs } from './glyphs'
import { mendCharacterMap, mendKerning } from './mend'
import { FontReader } from './reader'
import { unpackControlValues, unpackDeviceMetrics, unpackVerticalMetrics } from './tables'

/** Least sizes of the tables without which no font can be shown. */
const REQUIRED = { head: 54, hhea: 36, hmtx: 0, maxp: 6 } as const
const OPEN_TYPE_WITH_CFF = 0x4f54544f

/** Rebuilds a font from a MicroType Express container. */
export function unpackFont(container: Uint8Array, limit: number): Uint8Array {
  const [first, pushes, code] = unpackBlocks(container, limit)
  const tables = readPackedTables(first)
  for (const [tag, size] of Object.entries(REQUIRED)) {
    // A missing table counts as -1, so `hmtx` has to be present even though its least size is 0.
    if ((tables.get(tag)?.length ?? -1) < size) throw new RangeError(`The font has no valid ${tag} table.`)
  }
  // The tables are views into the first block, so the two that get patched below are copied first.
  const head = tables.get('head')!.slice()
  const maxp = tables.get('maxp')!.slice()
  const hhea = tables.get('hhea')!
  const hmtx = tables.get('hmtx')!
  tables.set('head', head)
  tables.set('maxp', maxp)
  tables.delete('DSIG')
  // Offsets into the packed glyphs don't fit the rebuilt ones; `loca` is written anew below when
  // there is a `glyf`.
  tables.delete('loca')

  const glyphs = viewOf(maxp).getUint16(4)
  const glyf = tables.get('glyf')
  if (glyf) {
    if (maxp.length < 32) throw new RangeError('The font has no valid maxp table.')
    const outlines = rebuildGlyphs({ glyf, pushes, code }, glyphs, limit)
    tables.set('glyf', outlines.glyf)
    tables.set('loca', writeGlyphOffsets(outlines.offsets, head))
    // Rebuilt glyphs may carry longer programs than `maxp` declares, so its maximum is raised but
    // never lowered.
    if (outlines.longestProgram > viewOf(maxp).getUint16(26)) viewOf(maxp).setUint16(26, outlines.longestProgram)
  } else if (!tables.has('CFF ')) throw new RangeError('The font has no outlines.')

  replace(tables, 'cvt ', unpackControlValues)
  replace(tables, 'cmap', mendCharacterMap)
  replace(tables, 'kern', mendKerning)
  const context = { glyphs, unitsPerEm: viewOf(head).getUint16(18), hmtx, advances: viewOf(hhea).getUint16(34) }
  replaceOrDrop(tables, 'hdmx', (packed) => unpackDeviceMetrics(packed, context, limit))
  replaceOrDrop(tables, 'VDMX', (packed) => unpackVerticalMetrics(packed, limit))

  // Besides its data a table takes 16 bytes in the directory and at most 3 of padding, hence 19;
  // the 12 are the file header.
  const size = [...tables.values()].reduce((sum, table) => sum + table.length + 19, 12)
  if (size > limit) throw new RangeError('The font is too large.')
  // The checksum of `head` is defined with this field at zero, so it has to be cleared before the
  // checksums are taken below.
  viewOf(head).setUint32(8, 0)
  return assembleSfnt(
    glyf ? viewOf(first).getUint32(0) : OPEN_TYPE_WITH_CFF,
    Array.from(tables, ([tag, data]) => ({ tag, data, checksum: sfntChecksum(data) })).sort((a, b) =>
      a.tag < b.tag ? -1 : 1,
    ),
  )
}

function unpackBlocks(container: Uint8Array, limit: number): [Uint8Array, Uint8Array, Uint8Array] {
  const view = viewOf(container)
  const version = view.getUint8(0)
  // Block offsets are 24 bits wide: reading from byte 3 and masking leaves bytes 4 to 6, and the
  // next line gets bytes 7 to 9 the same way.
  const second = view.getUint32(3) & 0xffffff
  const third = view.getUint32(6) & 0xffffff
  if (second < 10 || third < second || third > container.length)
    throw new RangeError('The font blocks are out of order.')
  let left = limit
  const unpack = (from: number, to: number) => {
    // The blocks share one budget. With a limit of 1000, a first block of 600 bytes leaves 400 for
    // the other two.
    const block = decompressBlock(container.subarray(from, to), version, left)
    left -= block.length
    return block
  }
  return [unpack(10, second), unpack(second, third), unpack(third, container.length)]
}

function readPackedTables(block: Uint8Array): Map<string, Uint8Array> {
  const reader = new FontReader(block)
  reader.u32()
  const count = reader.u16()
  reader.bytes(6)
  const tables = new Map<string, Uint8Array>()
  for (let index = 0; index < count; index += 1) {
    const tag = String.fromCharCode(...reader.bytes(4))
    // The stored checksum is skipped, since new ones are computed on assembly.
    reader.u32()
    const offset = reader.u32()
    const length = reader.u32()
    if (tables.has(tag)) throw new RangeError(`The font lists ${tag} twice.`)
    if (offset + length > block.length) throw new RangeError(`The table ${tag} lies outside the font.`)
    tables.set(tag, block.subarray(offset, offset + length))
  }
  return tables
}

/** `loca` in the form that `head` names, or in the long one where the glyphs need it. */
function writeGlyphOffsets(offsets: readonly number[], head: Uint8Array): Uint8Array {
  const format = viewOf(head)
  // The short form stores half of each offset in 16 bits, so it ends at 2 * 65535 = 131070.
  // Switching changes `head` itself, which must happen before its checksum is taken.
  if (offsets.at(-1)! > 131_070) format.setUint16(50, 1)
  const isLong = format.getUint16(50) !== 0
  const table = new Uint8Array(offsets.length * (isLong ? 4 : 2))
  const view = viewOf(table)
  offsets.forEach((offset, index) => {
    if (isLong) view.setUint32(4 * index, offset)
    else view.setUint16(2 * index, offset / 2)
  })
  return table
}

function replace(tables: Map<string, Uint8Array>, tag: string, make: (table: Uint8Array) => Uint8Array): void {
  const table = tables.get(tag)
  if (table) tables.set(tag, make(table))
}

/** For tables that only speed up old text output: a font does without a broken one. */
function replaceOrDrop(tables: Map<string, Uint8Array>, tag: string, make: (table: Uint8Array) => Uint8Array): void {
  try {
    replace(tables, tag, make)
  } catch (error) {
    // Only damage in the data drops the table; other errors are passed on.
    if (!(error instanceof RangeError)) throw error
    tables.delete(tag)
  }
}
