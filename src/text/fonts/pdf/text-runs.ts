import type { PDFFont } from '@cantoo/pdf-lib'
import { JOINER, splitGraphemes } from '@/text/scripts'
import { isInRanges } from '../unicode-range'
import { type ExportTextRun, OriginalPdfFontError } from './export-fonts'
import { fallbackFontsOf, hasCharacters } from './font-records'

/** A part of a text that one font draws, or a ballot box that no font has and the export draws itself. */
export type PdfTextPiece =
  | {
      readonly font: PDFFont
      readonly text: string
      /** What the text stands for, when another character is drawn. */
      readonly actualText?: string
    }
  | { readonly ballotBox: 'empty' | 'check' | 'cross'; readonly text: string }

const BALLOT_BOXES: Readonly<Record<string, 'empty' | 'check' | 'cross'>> = { '☐': 'empty', '☑': 'check', '☒': 'cross' }

/**
 * Cuts a text by the fonts that draw it. `originalFamily` names the font in failures under the strict policies, which
 * allow no missing character; without it the main font takes what none has.
 */
export function encodeTextRuns(
  font: PDFFont,
  text: string,
  originalFamily?: string,
  requireOriginal = false,
): PdfTextPiece[] {
  if (drawsAll(font, text)) return [{ font, text }]
  const pieces: PdfTextPiece[] = []
  const characters = splitGraphemes(text)
  // A joiner at the start belongs to the letter behind it.
  if (characters[0] === JOINER) characters.splice(0, 2, characters.slice(0, 2).join(''))
  for (const character of characters) {
    const hyphen = !hasCharacters(font, character) && hyphenFor(font, character)
    if (hyphen) {
      pieces.push({ font, text: hyphen, actualText: character })
      continue
    }
    const chosen = fontFor(font, character, originalFamily)
    if (!chosen && requireOriginal) {
      throw new OriginalPdfFontError(`Original font ${originalFamily} has no glyph for ${codePointNames(character)}.`)
    }
    const ballotBox = chosen ? undefined : BALLOT_BOXES[character]
    if (ballotBox) {
      pieces.push({ ballotBox, text: character })
      continue
    }
    if (!chosen && originalFamily !== undefined) {
      throw new Error(`PDF/A-2b: ${originalFamily} has no glyph for ${codePointNames(character)}.`)
    }
    const own = chosen ?? font
    const last = pieces.at(-1)
    if (last && 'font' in last && last.font === own && last.actualText === undefined) {
      pieces[pieces.length - 1] = { font: own, text: last.text + character }
    } else pieces.push({ font: own, text: character })
  }
  return pieces
}

/** Whether the main font has all characters, and no other is meant for any of them. */
function drawsAll(font: PDFFont, text: string): boolean {
  if (!text || !hasCharacters(font, text)) return false
  const meant = fallbackFontsOf(font).flatMap(({ ranges }) => (ranges ? [ranges] : []))
  return (
    meant.length === 0 || !Array.from(text).some((part) => meant.some((one) => isInRanges(part.codePointAt(0)!, one)))
  )
}

/** Hyphens that don't break are seldom in fonts and look like plain ones. */
function hyphenFor(font: PDFFont, character: string): string | undefined {
  if (character !== '\u2010' && character !== '\u2011') return undefined
  return ['\u2010', '-'].find((hyphen) => hasCharacters(font, hyphen))
}

/** A fallback that is meant for the character goes before the main font, any other one after it. */
function fontFor(font: PDFFont, character: string, originalFamily: string | undefined): PDFFont | undefined {
  const able = fallbackFontsOf(font).filter((fallback) => hasCharacters(fallback.font, character))
  const codePoints = Array.from(character, (part) => part.codePointAt(0)!)
  const meant = able.find(({ ranges }) => !ranges || codePoints.some((codePoint) => isInRanges(codePoint, ranges)))
  if (meant?.ranges) return meant.font
  if (hasCharacters(font, character)) return font
  return meant?.font ?? (originalFamily === undefined ? able[0]?.font : undefined)
}

function codePointNames(text: string): string {
  return Array.from(text, (part) => `U+${part.codePointAt(0)!.toString(16).toUpperCase()}`).join(' ')
}

const REPLACEMENTS: Readonly<Record<string, string>> = { '\u2010': '-', '\u2011': '-', '\u2212': '-', '\u2060': '' }

/** The text with what the font can't encode replaced by the nearest that it can. */
export function substituteUnencodableText(
  font: PDFFont,
  text: string,
): { readonly text: string; readonly substituted: boolean } {
  if (canEncode(font, text)) return { text, substituted: false }
  const replaced = Array.from(text, (character) => {
    if (canEncode(font, character)) return character
    const similar = REPLACEMENTS[character] ?? character.normalize('NFKD').replace(/\p{M}/gu, '')
    return [similar, '?', ' '].find((candidate) => candidate !== character && canEncode(font, candidate)) ?? ''
  })
  return { text: replaced.join(''), substituted: true }
}

function canEncode(font: PDFFont, text: string): boolean {
  if (!hasCharacters(font, text)) return false
  try {
    font.encodeText(text)
    return true
  } catch {
    return false
  }
}

const PLAIN = /^[\0-\u024f\u2010-\u2026]*$/

/** Names the face of a text; texts with equal keys share one embedded font. */
export function exportFontCacheKey(run: ExportTextRun): string {
  const { text, fontFamily, fontWeight, fontStyle, sourceGlyph } = run
  // Only for further letters it matters what the text names behind its font.
  const others = PLAIN.test(text) ? '' : (run.cssFontFamily ?? '')
  const glyph = sourceGlyph ? [sourceGlyph.family, sourceGlyph.character] : []
  return [fontFamily.toLowerCase(), fontWeight, fontStyle, ...(others ? [others] : []), ...glyph].join('\0')
}

/** An item of a render plan, as far as its text goes. */
export type ExportPlanItem =
  | ({ readonly kind: 'text' } & ExportTextRun)
  | { readonly kind: 'group'; readonly items: readonly ExportPlanItem[] }
  | { readonly kind: 'rectangle' | 'path' | 'image' | 'line' }

/** The distinct characters of each face on all pages, by `exportFontCacheKey`. */
export function collectExportFontSamples(
  plan: { readonly pages: readonly { readonly items: readonly ExportPlanItem[] }[] },
  maximum = 256,
): Map<string, string> {
  const samples = new Map<string, Set<string>>()
  const collect = (items: readonly ExportPlanItem[]) => {
    for (const item of items) {
      if (item.kind === 'group') collect(item.items)
      if (item.kind !== 'text') continue
      const key = exportFontCacheKey(item)
      const characters = samples.get(key) ?? new Set()
      samples.set(key, characters)
      for (const character of item.text) {
        if (characters.size >= maximum) break
        characters.add(character)
      }
    }
  }
  for (const { items } of plan.pages) collect(items)
  return new Map(Array.from(samples, ([key, characters]) => [key, [...characters].join('')]))
}
