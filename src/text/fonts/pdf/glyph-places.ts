import type { PDFFont } from '@cantoo/pdf-lib'
import { JOINED_LETTERS } from '@/text/scripts'

/** Scripts in which letters have parts or marks whose place only the font knows. */
const MARKED = /\p{Mark}/u

/** Where a glyph stands and how far the next one is, in font sizes. */
export interface GlyphPlace {
  readonly x: number
  readonly y: number
  readonly advance: number
  /** How many letters it stands for; none for the dots and marks of the letter that comes after them. */
  readonly letters: number
  /** Of such dots and marks between joined letters, as an SVG path in thousandths of the font's size, upwards. */
  readonly outline?: string
}

interface Outline {
  scale(factor: number): Outline
  toSVG(): string
}

interface Program {
  readonly unitsPerEm: number
  layout(text: string): {
    readonly glyphs: readonly {
      readonly advanceWidth: number
      readonly codePoints: readonly number[]
      readonly path: Outline
    }[]
    readonly positions: readonly { readonly xAdvance: number; readonly xOffset: number; readonly yOffset: number }[]
  }
}

/** The library keeps the program of embedded fonts to itself. */
function programOf(font: PDFFont): Program | undefined {
  const { font: program } = (font as unknown as { readonly embedder: { readonly font?: Program } }).embedder
  return typeof program?.layout === 'function' ? program : undefined
}

/**
 * How much closer each glyph of a text brings the next one than its width says, in font sizes. Nothing where letters
 * simply follow one another.
 */
export function kerningOf(font: PDFFont, text: string): readonly number[] | undefined {
  const program = programOf(font)
  if (!program) return undefined
  const { glyphs, positions } = program.layout(text)
  if (positions.every(({ xAdvance }, index) => xAdvance === glyphs[index]!.advanceWidth)) return undefined
  return positions.map(({ xAdvance }, index) => (glyphs[index]!.advanceWidth - xAdvance) / program.unitsPerEm)
}

/**
 * The places of a text's glyphs, in the order in which the font encodes them. Nothing where they simply follow one
 * another and tell by themselves what letters they are.
 */
export function glyphPlaces(font: PDFFont, text: string): readonly GlyphPlace[] | undefined {
  const program = programOf(font)
  const isJoined = JOINED_LETTERS.test(text)
  if (!program || !(isJoined || MARKED.test(text))) return undefined
  const { glyphs, positions } = program.layout(text)
  if (!isJoined && !positions.some(({ xOffset, yOffset }) => xOffset || yOffset)) return undefined
  const em = program.unitsPerEm
  return positions.map(({ xAdvance, xOffset, yOffset }, index) => ({
    x: xOffset / em,
    y: yOffset / em,
    advance: xAdvance / em,
    letters: xAdvance > 0 ? Math.max(1, glyphs[index]!.codePoints.length) : 0,
    ...(isJoined && xAdvance <= 0 && { outline: glyphs[index]!.path.scale(1000 / em).toSVG() }),
  }))
}
