import type { PDFFont } from '@cantoo/pdf-lib'

/** The library keeps what it embeds of a font to itself. */
interface Subset {
  /** The glyphs of the whole font, by their codes. */
  readonly subset?: { readonly glyphs: number[] }
  /** What readers are told of each, without the first, which stands for missing letters. */
  readonly glyphs: { id: unknown; advanceWidth: number; codePoints: readonly number[] }[]
  readonly glyphIdMap: Map<unknown, number>
  readonly glyphCache: { invalidate(): void }
}

const known = new WeakMap<PDFFont, Map<string, string>>()

/**
 * A code of four digits that draws the same glyph as the given one, and that readers take for these letters. Fonts that
 * are embedded whole have only one code for each glyph.
 */
export function codeOfLetters(font: PDFFont, code: string, letters: string): string {
  const { subset, glyphs, glyphIdMap, glyphCache } = (font as unknown as { readonly embedder: Subset }).embedder
  const like = subset && glyphs[parseInt(code, 16) - 1]
  if (!like) return code
  const codes = known.get(font) ?? new Map<string, string>()
  known.set(font, codes)
  const id = `${code} ${letters}`
  let own = codes.get(id)
  if (own === undefined) {
    const place = subset.glyphs.push(subset.glyphs[parseInt(code, 16)]!) - 1
    const codePoints = Array.from(letters, (letter) => letter.codePointAt(0)!)
    glyphs[place - 1] = { id, advanceWidth: like.advanceWidth, codePoints }
    glyphIdMap.set(id, place)
    glyphCache.invalidate()
    codes.set(id, (own = place.toString(16).toUpperCase().padStart(4, '0')))
  }
  return own
}
