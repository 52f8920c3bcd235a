/*
 * Drops layout tables by tag and moves glyph outlines to even offsets, rewriting `glyf` and `loca`
 * together. `alignGlyphs` returns the array it was given when it changes nothing; this identity,
 * with no table dropped, lets `stripAatTables` return the input itself.
 */
import { findTable, madeTable, readTableDirectory, type SfntTable, viewOf, writeSfnt } from '../sfnt'

/** Layout tables of another system, over which font parsers stumble. */
const AAT_TABLES = new Set(['morx', 'mort', 'kerx', 'feat', 'prop', 'lcar', 'opbd', 'just', 'trak', 'bsln'])

/** The font program as it can be embedded: without AAT layout, and with every glyph at an even place. */
export function stripAatTables(bytes: Uint8Array): Uint8Array {
  const directory = readTableDirectory(bytes)
  if (!directory) return bytes
  const kept = directory.filter(({ tag }) => !AAT_TABLES.has(tag))
  const tables = alignGlyphs(bytes, kept)
  return tables === kept && kept.length === directory.length ? bytes : writeSfnt(bytes, tables)
}

function alignGlyphs(bytes: Uint8Array, tables: SfntTable[]): SfntTable[] {
  const [head, maxp, loca, glyf] = ['head', 'maxp', 'loca', 'glyf'].map((tag) => findTable(bytes, tables, tag))
  if (!head || head.length < 54 || !maxp || maxp.length < 6 || !loca || !glyf) return tables
  // Short offsets are stored halved and so can't be odd; only long ones need work.
  if (viewOf(head).getInt16(50) !== 1) return tables
  const count = viewOf(maxp).getUint16(4)
  if (loca.length < 4 * (count + 1)) return tables
  const view = viewOf(loca)
  const offsets = Array.from({ length: count + 1 }, (_, glyph) => view.getUint32(4 * glyph))
  // Offsets that fall or leave the table would cut wrong outlines, so such a font keeps its
  // tables.
  const isOrdered = offsets.every((offset, glyph) => offset <= glyf.length && offset >= (offsets[glyph - 1] ?? 0))
  if (!isOrdered || offsets.every((offset) => offset % 2 === 0)) return tables

  // Padding adds at most one byte for each glyph.
  const padded = new Uint8Array(glyf.length + count)
  const moved = loca.slice()
  const movedView = viewOf(moved)
  let end = 0
  for (let glyph = 0; glyph < count; glyph += 1) {
    movedView.setUint32(4 * glyph, end)
    const outline = glyf.subarray(offsets[glyph], offsets[glyph + 1])
    padded.set(outline, end)
    end += outline.length + (outline.length & 1)
  }
  // The last entry only marks where the last glyph ends.
  movedView.setUint32(4 * count, end)
  return tables.map((table) =>
    table.tag === 'glyf'
      ? madeTable('glyf', padded.subarray(0, end))
      : table.tag === 'loca'
        ? madeTable('loca', moved)
        : table,
  )
}
