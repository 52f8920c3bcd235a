import { entryOfFont } from './catalog'
import {
  arialNarrowWidths,
  cambriaWidths,
  gulimWidths,
  lucidaSansWidths,
  segoeSemilightWidths,
  soeiGothicWidths,
  verdanaWidths,
} from './letter-widths'
import { assembleSfnt, findTable, readTableDirectory, sfntChecksum, tableBytes, viewOf } from './sfnt'
import { readCharacterMap } from './slices'

type FaceName = 'regular' | 'bold' | 'italic' | 'boldItalic'

/** An open font that is made as wide as the one that it stands in for, so that lines break where their author saw it. */
export interface StandIn {
  readonly family: string
  /** How much larger its letters are drawn. */
  readonly scale: number
  /** See `letter-widths.ts`; letters without a width have that of the scaled font. */
  readonly widths?: Partial<Readonly<Record<FaceName, string>>>
  /** The face that looks like all of the original's. */
  readonly weight?: number
  /** Draws what isn't Chinese or Japanese in its place. */
  readonly latin?: StandIn
}

const soeiGothic: StandIn = {
  family: 'Noto Sans JP',
  scale: 1,
  weight: 900,
  widths: { bold: soeiGothicWidths.kana },
  latin: { family: 'Carlito', scale: 1.1, weight: 700, widths: { bold: soeiGothicWidths.letters } },
}

const { regular, bold } = arialNarrowWidths
const arialNarrow: StandIn = {
  family: 'Archivo Narrow',
  scale: 1,
  widths: { regular, italic: regular, bold, boldItalic: bold },
}

const STAND_INS: ReadonlyMap<string, StandIn> = new Map([
  ['arial narrow', arialNarrow],
  ['liberation sans narrow', arialNarrow],
  ['cambria', { family: 'Caladea', scale: 1.047, widths: cambriaWidths }],
  ['calibri light', { family: 'Carlito', scale: 0.987 }],
  ['consolas', { family: 'Cousine', scale: 0.9165 }],
  ['segoe ui', { family: 'Noto Sans', scale: 0.935 }],
  ['segoe ui light', { family: 'Noto Sans', scale: 0.912 }],
  ['segoe ui semilight', { family: 'Noto Sans', scale: 0.912, widths: segoeSemilightWidths }],
  ['tahoma', { family: 'Noto Sans', scale: 0.945 }],
  ['trebuchet ms', { family: 'Noto Sans', scale: 0.962 }],
  ['verdana', { family: 'Noto Sans', scale: 1.087, widths: verdanaWidths }],
  ['lucida sans unicode', { family: 'Noto Sans', scale: 1.037, widths: lucidaSansWidths }],
  ['lucida grande', { family: 'Noto Sans', scale: 1.037, widths: lucidaSansWidths }],
  // Korean letters are as wide as high in these.
  ['gulim', { family: 'Noto Sans KR', scale: 1.087, widths: gulimWidths }],
  ['dotum', { family: 'Noto Sans KR', scale: 1.087, widths: gulimWidths }],
  ['batang', { family: 'Noto Serif KR', scale: 1.087 }],
  ['gungsuh', { family: 'Noto Serif KR', scale: 1.087 }],
  ['hgp創英角ｺﾞｼｯｸub', soeiGothic],
  ['hgpsoeikakugothicub', soeiGothic],
])

export const standInFor = (family: string): StandIn | undefined => entryOfFont(STAND_INS, family)

/** The stand-in's font file with the widths of the original. Throws a RangeError where the file is no sound font. */
export function fitFont(font: Uint8Array, { scale, widths, latin }: StandIn, face: FaceName): Uint8Array {
  const directory = readTableDirectory(font)
  const table = (tag: string) => {
    const bytes = directory && findTable(font, directory, tag)
    if (!bytes) throw new RangeError(`The font has no ${tag} table.`)
    return viewOf(bytes.slice())
  }
  const [head, hhea, metrics] = [table('head'), table('hhea'), table('hmtx')]
  const glyphs = table('maxp').getUint16(4)
  // A smaller em makes all letters larger.
  const em = Math.round(head.getUint16(18) / scale)
  head.setUint16(18, em)
  const long = hhea.getUint16(34)
  const hmtx = new DataView(new ArrayBuffer(4 * glyphs))
  for (let glyph = 0; glyph < glyphs; glyph += 1) {
    const own = Math.min(glyph, long - 1)
    hmtx.setUint16(4 * glyph, metrics.getUint16(4 * own))
    hmtx.setInt16(4 * glyph + 2, metrics.getInt16(glyph < long ? 4 * glyph + 2 : 4 * long + 2 * (glyph - long)))
  }
  hhea.setUint16(34, glyphs)
  const [outlines, places] = [table('glyf'), table('loca')]
  const hasLongPlaces = head.getInt16(50) !== 0
  const placeOf = (glyph: number) => (hasLongPlaces ? places.getUint32(4 * glyph) : 2 * places.getUint16(2 * glyph))
  const inkWidth = (glyph: number) => {
    const at = placeOf(glyph)
    return placeOf(glyph + 1) > at ? outlines.getInt16(at + 6) - outlines.getInt16(at + 2) : 0
  }
  const known = new Map(
    Array.from((widths?.[face] ?? '').matchAll(/([^])(\d+) ?/gu), ([, letter, width]) => [letter!, Number(width)]),
  )
  for (const [point, glyph] of known.size > 0 ? readCharacterMap(table('cmap')) : []) {
    const letter = String.fromCodePoint(point)
    // Accents make no letter wider.
    const width = known.get(letter) ?? known.get(letter.normalize('NFD')[0]!)
    if (width === undefined || glyph >= glyphs) continue
    const advance = Math.round((width * em) / 1000)
    const [usual, left] = [hmtx.getUint16(4 * glyph), hmtx.getInt16(4 * glyph + 2)]
    const drawn = inkWidth(glyph)
    const free = usual - drawn
    // Brackets and commas stay at their side.
    const share = free > 0 ? Math.min(1, Math.max(0, left / free)) : 0.5
    hmtx.setUint16(4 * glyph, advance)
    hmtx.setInt16(4 * glyph + 2, Math.round((advance - drawn) * share))
  }
  const changed: Readonly<Record<string, DataView>> = { head, hhea, hmtx }
  return assembleSfnt(
    viewOf(font).getUint32(0),
    // Kana that have the original's widths must not be moved closer again.
    directory!.flatMap((entry) => {
      if (entry.tag === 'GPOS' && latin) return []
      const view = changed[entry.tag]
      const data = view ? new Uint8Array(view.buffer, view.byteOffset, view.byteLength) : tableBytes(font, entry)
      return { tag: entry.tag, data, checksum: sfntChecksum(data) }
    }),
  )
}
