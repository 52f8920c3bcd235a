import { assembleSfnt, sfntChecksum } from './sfnt'

const u16 = (value: number) => [(value >> 8) & 0xff, value & 0xff]
const u32 = (value: number) => [...u16(value >>> 16), ...u16(value)]

/** [first code point, last code point, glyph of the first] */
export type GlyphRange = readonly [first: number, last: number, glyph: number]

export function cmapFormat4(segments: readonly GlyphRange[]): number[] {
  const all = [...segments, [0xffff, 0xffff, 0] as const]
  const column = (value: (segment: GlyphRange) => number) => all.flatMap((segment) => u16(value(segment)))
  const body = [
    ...column(([, last]) => last),
    ...u16(0),
    ...column(([first]) => first),
    ...column(([first, , glyph]) => glyph - first),
    ...column(() => 0),
  ]
  return [
    ...u16(4),
    ...u16(14 + body.length),
    ...u16(0),
    ...u16(2 * all.length),
    ...u16(0),
    ...u16(0),
    ...u16(0),
    ...body,
  ]
}

export function cmapFormat12(groups: readonly GlyphRange[]): number[] {
  const body = groups.flatMap((group) => group.flatMap(u32))
  return [...u16(12), ...u16(0), ...u32(16 + body.length), ...u32(0), ...u32(groups.length), ...body]
}

/** A character map of subtables, each with its platform and encoding. */
export function cmapTable(
  subtables: readonly (readonly [platform: number, encoding: number, data: number[]])[],
): number[] {
  let offset = 4 + 8 * subtables.length
  const records = subtables.flatMap(([platform, encoding, data]) => {
    const record = [...u16(platform), ...u16(encoding), ...u32(offset)]
    offset += data.length
    return record
  })
  return [...u16(0), ...u16(subtables.length), ...records, ...subtables.flatMap(([, , data]) => data)]
}

/** Font data of the given tables, enough for what reads tables only. */
export function fontOf(tables: Readonly<Record<string, readonly number[]>>, version = 0x00010000): Uint8Array {
  return assembleSfnt(
    version,
    Object.entries(tables).map(([tag, bytes]) => {
      const data = Uint8Array.from(bytes)
      return { tag, data, checksum: sfntChecksum(data) }
    }),
  )
}

/** A font that has exactly these characters. */
export function fontWith(characters: string): Uint8Array {
  const points = Array.from(characters, (character) => character.codePointAt(0)!).sort((a, b) => a - b)
  const groups = points.map((point, index) => [point, point, index + 1] as const)
  return fontOf({ cmap: cmapTable([[3, 10, cmapFormat12(groups)]]) })
}

/** An `OS/2` table that says how the font may be embedded. */
export function embeddingRights(fsType: number): number[] {
  return [...Array<number>(8).fill(0), ...u16(fsType)]
}
