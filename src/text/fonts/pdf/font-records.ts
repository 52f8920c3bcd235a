import type { PDFFont } from '@cantoo/pdf-lib'
import { JOINER } from '@/text/scripts'
import type { CodePointRange } from '../unicode-range'

export interface SimulatedEmphasis {
  readonly bold: boolean
  readonly italic: boolean
}

export interface FallbackFont {
  readonly font: PDFFont
  /** The characters it is meant for; any when absent. */
  readonly ranges?: readonly CodePointRange[]
}

/** What the export knows of an embedded font beyond the font itself. */
export interface FontRecord {
  readonly fallbacks?: readonly FallbackFont[]
  readonly emphasis?: SimulatedEmphasis
  /** The one character to draw with an embedded symbol font. */
  readonly symbolText?: string
}

const records = new WeakMap<PDFFont, FontRecord>()
const characterSets = new WeakMap<PDFFont, ReadonlySet<number>>()

export function recordFont(font: PDFFont, record: FontRecord): void {
  records.set(font, { ...records.get(font), ...record })
}

export function fallbackFontsOf(font: PDFFont): readonly FallbackFont[] {
  return records.get(font)?.fallbacks ?? []
}

/** How a text must be drawn bolder or slanted, because its face isn't. */
export function simulatedEmphasisOf(font: PDFFont): SimulatedEmphasis | undefined {
  return records.get(font)?.emphasis
}

export function embeddedSymbolTextOf(font: PDFFont): string | undefined {
  return records.get(font)?.symbolText
}

/** Whether the font draws every code point of a text. Joiners have no look. */
export function hasCharacters(font: PDFFont, text: string): boolean {
  let characters = characterSets.get(font)
  if (!characters) {
    characters = new Set(font.getCharacterSet())
    characterSets.set(font, characters)
  }
  for (const character of text) {
    if (character !== JOINER && !characters.has(character.codePointAt(0)!)) return false
  }
  return true
}
