/*
 * Turns a font's character tables into one lookup from code point to glyph number. Each subtable
 * in a known format becomes a function over its own bytes, and these are ranked once. A lookup
 * then asks them in that order and takes the first glyph that isn't 0. So 0 means "not here"
 * throughout, and a character that a better table lacks can still come from a poorer one.
 */
import type { FontData } from './font-data'

type GlyphOf = (codePoint: number) => number

/** Symbol fonts put their characters at U+F000. */
const symbolStart = 0xf000

/** From characters to glyphs, by the best of the font's tables. */
export function readCharacterMap(cmap: FontData | undefined): GlyphOf {
  const found: { readonly rank: number; readonly glyphOf: GlyphOf }[] = []
  for (let index = 0, at = 4; cmap && index < Math.min(cmap.uint16(2), 64); index++, at += 8) {
    const [platform, encoding] = [cmap.uint16(at), cmap.uint16(at + 2)]
    const start = cmap.uint32(at + 4)
    const glyphOf = readTable(cmap.part(start, cmap.length))
    if (!glyphOf) continue
    const isSymbol = platform === 3 && encoding === 0
    // Lower ranks are asked first; equal ranks keep the font's order, because the sort is stable.
    const rank = platform === 3 && encoding === 10 ? 0 : platform === 0 || encoding === 1 ? 1 : isSymbol ? 2 : 3
    found.push({
      rank: platform === 1 ? 4 : rank,
      glyphOf: isSymbol
        ? (codePoint) => glyphOf(codePoint) || (codePoint < 256 ? glyphOf(symbolStart + codePoint) : 0)
        : glyphOf,
    })
  }
  const tables = found.toSorted((a, b) => a.rank - b.rank)
  return (codePoint) => {
    for (const { rank, glyphOf } of tables) {
      // Tables of the oldest kind have other characters above the plain ones.
      const glyph = rank === 4 && codePoint > 126 ? 0 : glyphOf(codePoint)
      if (glyph) return glyph
    }
    return 0
  }
}

function readTable(table: FontData): GlyphOf | undefined {
  switch (table.uint16(0)) {
    case 0:
      return (codePoint) => (codePoint < 256 ? table.byte(6 + codePoint) : 0)
    case 4:
      return segments(table)
    case 6: {
      const [first, count] = [table.uint16(6), table.uint16(8)]
      return (codePoint) =>
        codePoint >= first && codePoint < first + count ? table.uint16(10 + 2 * (codePoint - first)) : 0
    }
    case 12: {
      const count = Math.min(table.uint32(12), table.length / 12)
      return (codePoint) => {
        const group = firstEndingAt(count, codePoint, (index) => table.uint32(20 + 12 * index))
        const start = table.uint32(16 + 12 * group)
        // A group starting at 65 with glyph 10 gives 67 the glyph 10 + 67 - 65 = 12. Where no
        // group ends late enough, the index equals the count and the result is 0.
        return group < count && start <= codePoint ? table.uint32(24 + 12 * group) + codePoint - start : 0
      }
    }
    default:
      return undefined
  }
}

function segments(table: FontData): GlyphOf {
  const count = table.uint16(6) >> 1
  return (codePoint) => {
    if (codePoint > 0xffff) return 0
    const segment = firstEndingAt(count, codePoint, (index) => table.uint16(14 + 2 * index))
    // The start codes lie behind the end codes and two bytes of padding, hence 16 and not 14.
    const start = table.uint16(16 + 2 * (count + segment))
    if (segment === count || start > codePoint) return 0
    const delta = table.uint16(16 + 2 * (2 * count + segment))
    const rangeAt = 16 + 2 * (3 * count + segment)
    const range = table.uint16(rangeAt)
    // The sum wraps at 16 bits, which lets a delta work as a negative number: 65 + 65507 is 65572,
    // which becomes 36.
    if (range === 0 || range === 0xffff) return (codePoint + delta) & 0xffff
    // The range counts bytes from the place where it is itself stored, not from the start of the
    // table.
    const glyph = table.uint16(rangeAt + range + 2 * (codePoint - start))
    return glyph && (glyph + delta) & 0xffff
  }
}

/**
 * Binary search for the first entry whose end isn't below the code point, or the count if there is
 * none. The ends must ascend: with 90, 122 and 255, code point 100 gives 1.
 */
function firstEndingAt(count: number, codePoint: number, end: (index: number) => number): number {
  let [low, high] = [0, count]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (end(middle) < codePoint) low = middle + 1
    else high = middle
  }
  return low
}
