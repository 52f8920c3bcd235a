import type { PDFFont } from '@cantoo/pdf-lib'

/** Scripts in which letters have parts or marks whose place only the font knows. */
const MARKED = /\p{Mark}|\p{Script=Arabic}|\p{Script=Syriac}|\p{Script=Nko}/u

/** Where a glyph stands and how far the next one is, in font sizes. */
export interface GlyphPlace {
  readonly x: number
  readonly y: number
  readonly advance: number
}

interface Program {
  readonly unitsPerEm: number
  layout(text: string): {
    readonly positions: readonly { readonly xAdvance: number; readonly xOffset: number; readonly yOffset: number }[]
  }
}

/**
 * The places of a text's glyphs, in the order in which the font encodes them. Nothing where they simply follow one
 * another.
 */
export function glyphPlaces(font: PDFFont, text: string): readonly GlyphPlace[] | undefined {
  // The library keeps the program of embedded fonts to itself.
  const { font: program } = (font as unknown as { readonly embedder: { readonly font?: Program } }).embedder
  if (!MARKED.test(text) || typeof program?.layout !== 'function') return undefined
  const { positions } = program.layout(text)
  if (!positions.some(({ xOffset, yOffset }) => xOffset || yOffset)) return undefined
  const em = program.unitsPerEm
  return positions.map(({ xAdvance, xOffset, yOffset }) => ({
    x: xOffset / em,
    y: yOffset / em,
    advance: xAdvance / em,
  }))
}
