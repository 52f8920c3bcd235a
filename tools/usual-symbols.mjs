// node tools/usual-symbols.mjs: cuts the usual symbols out of the font that has them all, after a change of either.
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { deflateSync } from 'node:zlib'
import * as fontkit from 'fontkit'
import { bundle } from './documents/modules.mjs'
import { root } from './root.mjs'

await mkdir(join(root, 'node_modules/.cache'), { recursive: true })
const folder = await mkdtemp(join(root, 'node_modules/.cache/symbols-'))
/**
 * Bundles one TypeScript module into the temporary folder and imports the outcome. Slashes become
 * dashes, so `src/text/fonts/index.ts` is written as `src-text-fonts-index.ts.mjs` and files of
 * equal name in different folders don't overwrite each other.
 */
const load = async (file) => import(await bundle(join(root, file), join(folder, `${file.replaceAll('/', '-')}.mjs`)))
try {
  const { parseUnicodeRange, woffToSfnt } = await load('src/text/fonts/index.ts')
  const { assembleSfnt, findTable, readTableDirectory, sfntChecksum } = await load('src/text/fonts/sfnt.ts')
  const { cmapFormat12, cmapTable } = await load('src/text/fonts/font.fixture.ts')
  const { USUAL_SYMBOLS } = await load('src/text/fonts/view/usual-symbols.ts')

  const files = join(root, 'node_modules/@fontsource/noto-sans-symbols-2/files')
  const whole = woffToSfnt(await readFile(join(files, 'noto-sans-symbols-2-symbols-400-normal.woff')))
  const font = fontkit.create(whole)
  const subset = font.createSubset()
  // Both ends of a range count: a range from 0x2600 to 0x2602 gives three points.
  const points = parseUnicodeRange(USUAL_SYMBOLS).flatMap(([first, last]) =>
    Array.from({ length: last - first + 1 }, (_, index) => first + index),
  )
  // Checked before any glyph is taken, since a point that the font lacks would otherwise be mapped
  // to its glyph for missing characters.
  const missing = points.filter((point) => !font.hasGlyphForCodePoint(point))
  if (missing.length > 0) throw new Error(`The font doesn't have ${String.fromCodePoint(...missing)}`)
  // Including a glyph returns its new number in the subset, so each one-point group leads to the
  // renumbered glyph, not to its number in the whole font.
  const groups = points.map((point) => [point, point, subset.includeGlyph(font.glyphForCodePoint(point))])
  const cut = new Uint8Array(subset.encode())
  const tables = new Map(readTableDirectory(cut).map(({ tag }) => [tag, findTable(cut, readTableDirectory(cut), tag)]))
  // These describe the font as a whole and not single glyphs, so they are copied, whereas `cmap`
  // has to be built anew for the new glyph numbers.
  for (const tag of ['OS/2', 'name']) tables.set(tag, findTable(whole, readTableDirectory(whole), tag))
  tables.set('cmap', Uint8Array.from(cmapTable([[3, 10, cmapFormat12(groups)]])))
  // Glyphs without names.
  tables.set('post', Uint8Array.from([0, 3, ...Array(30).fill(0)]))
  // A font's table directory is ordered by the tags' character codes, in which capitals precede
  // small letters: `OS/2` comes before `cmap`.
  const sorted = [...tables].sort(([a], [b]) => (a < b ? -1 : 1))
  const sfnt = assembleSfnt(
    0x00010000,
    sorted.map(([tag, data]) => ({ tag, data, checksum: sfntChecksum(data) })),
  )
  const file = packed(sfnt, readTableDirectory(sfnt))
  await writeFile(join(root, 'src/text/fonts/view/usual-symbols.woff'), file)
  console.log(`${groups.length} symbols, ${file.length} bytes`)
} finally {
  await rm(folder, { recursive: true })
}

/** The font as a WOFF file. */
function packed(sfnt, tables) {
  const parts = tables.map((table) => {
    const data = Buffer.from(sfnt.subarray(table.offset, table.offset + table.length))
    // WOFF marks a table as uncompressed by giving it equal stored and original lengths, so the
    // deflated bytes are used just where they are really shorter.
    const small = deflateSync(data, { level: 9 })
    return { ...table, data: small.length < data.length ? small : data }
  })
  // Bytes needed to reach a multiple of four: 3 for a length of 5, none for 8.
  const padding = ({ length }) => -length & 3
  const header = Buffer.alloc(44 + 20 * parts.length)
  let offset = header.length
  parts.forEach(({ tag, checksum, length, data }, index) => {
    // An entry takes 20 bytes: the tag, then offset, stored length, original length and checksum.
    // The checksum is that of the uncompressed table.
    const entry = 44 + 20 * index
    header.write(tag, entry, 'latin1')
    ;[offset, data.length, length, checksum].forEach((value, at) => header.writeUInt32BE(value, entry + 4 + 4 * at))
    offset += data.length + padding(data)
  })
  header.write('wOFF')
  header.writeUInt32BE(0x00010000, 4)
  // By now `offset` has passed the last table and its padding, so it equals the length of the
  // whole file.
  header.writeUInt32BE(offset, 8)
  header.writeUInt16BE(parts.length, 12)
  header.writeUInt32BE(sfnt.length, 16)
  header.writeUInt16BE(1, 20)
  return Buffer.concat([header, ...parts.flatMap(({ data }) => [data, Buffer.alloc(padding(data))])])
}
