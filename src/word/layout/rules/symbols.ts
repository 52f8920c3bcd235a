/*
 * Finds what symbol fonts draw in a text and in bullets. `splitSymbolRuns` cuts a run into plain
 * and symbol pieces that keep their offsets, and `bulletMarkerGlyph` maps a marker of one
 * character, first by the Wingdings table and then as a symbol font's private code. Both answer
 * undefined when there is nothing to replace.
 */
import {
  isSymbolFontFamily,
  isWingdingsFamily,
  mapSymbolFontChar,
  mapWingdingsCodePoint,
  wingdingsFallbackFamily,
} from '@/text/fonts'
import {
  type ParagraphBlock,
  resolveSymbolCharacter,
  type SymbolGlyph,
  type TextFormat,
  type TextNode,
} from '@/word/model'

export interface SymbolPiece {
  readonly start: number
  /** The run's own characters. */
  readonly source: string
  readonly symbol?: SymbolGlyph
}

/** A text by what symbol fonts draw in it and what not; nothing when they draw nothing. */
export function splitSymbolRuns(run: TextNode, format: TextFormat, text = run.text): SymbolPiece[] | undefined {
  const isSymbolRun = run.sourceType === 'symbol'
  const families = [format.fontFamily, ...Object.values(format.fontSlots ?? {})]
  const isDrawnByCodes = (family?: string) => family && (isWingdingsFamily(family) || isSymbolFontFamily(family))
  // A run marked as a symbol must hold exactly one UTF-16 unit. Other runs go on only when one of
  // their families, slots included, is a symbol font.
  if (isSymbolRun ? text.length !== 1 : !families.some(isDrawnByCodes)) return undefined
  const pieces: SymbolPiece[] = []
  let plain = 0
  let end = 0
  const endPlain = (at: number) => {
    if (at > plain) pieces.push({ start: plain, source: text.slice(plain, at) })
  }
  // Goes by code points but counts UTF-16 units, so that `start` fits `slice`. For two plain
  // letters, a symbol and a letter, the pieces start at 0, 2 and 3.
  for (const character of text) {
    const start = end
    end += character.length
    const symbol = resolveSymbolCharacter(run, format, character)
    if (!symbol) continue
    endPlain(start)
    pieces.push({ start, source: character, symbol })
    plain = end
  }
  if (pieces.length === 0) return undefined
  endPlain(text.length)
  return pieces
}

export interface BulletGlyph {
  readonly source: string
  readonly family: string | undefined
  readonly text: string
  readonly shape?: 'square' | 'round'
  /** Draws the text in place of the marker's font. */
  readonly unicodeFont?: string
}

const SQUARE = 0x25aa
const ROUND = '\uf0b7'

export function bulletMarkerGlyph({ numbering }: ParagraphBlock, family?: string): BulletGlyph | undefined {
  const source = numbering?.levelText ?? ''
  if (numbering?.format !== 'bullet' || [...source].length !== 1) return undefined
  const code = family ? mapWingdingsCodePoint(family, source.codePointAt(0)!) : undefined
  if (code !== undefined) {
    const look = code === SQUARE ? { shape: 'square' as const } : { unicodeFont: wingdingsFallbackFamily(code) }
    return { source, family, text: String.fromCodePoint(code), ...look }
  }
  // Just a single character from U+F020 to U+F0FF is looked up here.
  if (!family || !isSymbolFontFamily(family) || !/^[\uf020-\uf0ff]$/.test(source)) return undefined
  const text = mapSymbolFontChar(source)
  // A character that comes back unchanged has no mapping, and the caller gets no glyph.
  return text === source ? undefined : { source, family, text, ...(source === ROUND && { shape: 'round' }) }
}
