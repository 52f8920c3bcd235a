import { Encodings, Font as StandardMetrics, FontNames } from '@pdf-lib/standard-fonts'
import { KernelFailure } from '@/kernels/frame'
import { isDict, isName, PdfDict, type PdfFile, PdfName, type PdfValue } from '@/kernels/pdf-core'
import { isUnseen } from '@/pdf/model'
import type { DrawnCharacter } from './joining'

/** A font that text is drawn with. Widths are those at size 1. */
export interface TextFont {
  has(character: string): boolean
  width(character: string): number
  /** The string that draws these signs. */
  encode(signs: readonly DrawnCharacter[]): string
  readonly ascent: number
  readonly descent: number
  /** What the resources of a drawing hold. */
  resource(): PdfValue
  /** Writes what all the text has used. */
  finish?(): void
}

/** Other names by which the standard fonts are known. */
const aliases: Readonly<Record<string, string>> = {
  Arial: 'Helvetica',
  ArialMT: 'Helvetica',
  'Arial,Bold': 'Helvetica-Bold',
  'Arial-BoldMT': 'Helvetica-Bold',
  'Arial-ItalicMT': 'Helvetica-Oblique',
  CourierNew: 'Courier',
  CourierNewPSMT: 'Courier',
  TimesNewRoman: 'Times-Roman',
  TimesNewRomanPSMT: 'Times-Roman',
  'TimesNewRomanPS-BoldMT': 'Times-Bold',
}
const standardNames = new Set<string>(Object.values(FontNames))

const nameOf = (character: string): { code: number; name: string } | undefined => {
  const code = character.codePointAt(0)!
  return Encodings.WinAnsi.canEncodeUnicodeCodePoint(code) ? Encodings.WinAnsi.encodeUnicodeCodePoint(code) : undefined
}

const hexCodes = (codes: readonly number[]) => `<${codes.map((code) => code.toString(16).padStart(2, '0')).join('')}>`

/** One of the fonts that every reader has. */
export function standardFont(baseName = 'Helvetica', dict?: PdfValue): TextFont {
  const metrics = StandardMetrics.load(baseName as FontNames)
  return {
    has: (character) => nameOf(character) !== undefined,
    width: (character) => (metrics.getWidthOfGlyph(nameOf(character)?.name ?? 'space') ?? 600) / 1000,
    encode: (signs) => hexCodes(signs.map(({ character }) => nameOf(character)?.code ?? 32)),
    ascent: (metrics.Ascender ?? 750) / 1000,
    descent: (metrics.Descender ?? -250) / 1000,
    resource: () =>
      dict ??
      PdfDict.of({
        Type: PdfName.of('Font'),
        Subtype: PdfName.of('Type1'),
        BaseFont: PdfName.of(baseName),
        Encoding: PdfName.of('WinAnsiEncoding'),
      }),
  }
}

/** A font that the document has already, if it can draw the text: a standard one, or a whole embedded one. */
export function documentFont(file: PdfFile, value: PdfValue, text: string): TextFont | undefined {
  const dict = file.dict(value)
  const baseName = file.name(dict?.raw('BaseFont')) ?? ''
  if (!dict || file.name(dict.raw('Subtype')) === 'Type0' || /^[A-Z]{6}\+/.test(baseName)) return undefined
  const codes = characterCodes(file, dict)
  if (!codes) return undefined
  const isStandard = standardNames.has(aliases[baseName] ?? baseName)
  const descriptor = file.dict(dict.raw('FontDescriptor'))
  const isEmbedded = ['FontFile', 'FontFile2', 'FontFile3'].some((key) => descriptor?.has(key))
  if (!isStandard && !isEmbedded) return undefined
  if (![...text].every((character) => isUnseen(character) || codes.has(character))) return undefined
  const metrics = isStandard ? StandardMetrics.load((aliases[baseName] ?? baseName) as FontNames) : undefined
  const first = file.number(dict.raw('FirstChar')) ?? 0
  const widths = file.list(dict.raw('Widths'))
  const missing = file.number(descriptor?.raw('MissingWidth')) ?? 500
  const code = (character: string) => codes.get(character) ?? codes.get(' ') ?? 32
  return {
    has: (character) => codes.has(character),
    width(character) {
      const stated = file.number(widths[code(character) - first])
      return (stated ?? metrics?.getWidthOfGlyph(nameOf(character)?.name ?? 'space') ?? missing) / 1000
    },
    encode: (signs) => hexCodes(signs.map(({ character }) => code(character))),
    ascent: (file.number(descriptor?.raw('Ascent')) || metrics?.Ascender || 750) / 1000,
    descent: -Math.abs(file.number(descriptor?.raw('Descent')) || metrics?.Descender || 250) / 1000,
    resource: () => value,
  }
}

/** The code of each character of the Latin set; undefined for encodings that aren't known by name. */
function characterCodes(file: PdfFile, dict: PdfDict): Map<string, number> | undefined {
  const encoding = file.get(dict.raw('Encoding'))
  const base = isDict(encoding) ? encoding.raw('BaseEncoding') : encoding
  if (base !== null && !isName(base, 'WinAnsiEncoding') && !isName(base, 'StandardEncoding')) return undefined
  const codes = new Map<string, number>()
  const byName = new Map<string, string>()
  for (let unicode = 32; unicode < 0x2200; unicode++) {
    const character = String.fromCharCode(unicode)
    const known = nameOf(character)
    if (!known) continue
    byName.set(known.name, character)
    // The standard encoding differs from this one beyond the plain letters.
    if (isName(base, 'WinAnsiEncoding') || known.code < 127) codes.set(character, known.code)
  }
  let code = 0
  for (const entry of file.list(isDict(encoding) ? encoding.raw('Differences') : null)) {
    const value = file.get(entry)
    if (typeof value === 'number') code = value
    else if (isName(value)) {
      for (const [character, taken] of codes) if (taken === code) codes.delete(character)
      const character = byName.get(value.text)
      if (character) codes.set(character, code)
      code++
    }
  }
  return codes
}

/** Fails for a character that the font lacks: nothing is written then. */
export function assertShown(font: Pick<TextFont, 'has'>, signs: readonly DrawnCharacter[]): void {
  const missing = signs.find(({ character }) => !font.has(character) && !/\s/.test(character))
  if (!missing) return
  throw new KernelFailure(
    'MissingGlyphs',
    `No available font shows the character ${missing.text}. Choose another font.`,
    { character: missing.text },
  )
}
