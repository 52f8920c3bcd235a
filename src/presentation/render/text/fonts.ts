import { classifyScript, isEastAsianLanguage, isEastAsianScript } from '@/text/scripts'
import {
  expandFontFamilyStack,
  findFontCatalogRow,
  isEastAsianFamily,
  isSymbolFontFamily,
  isWingdingsFamily,
  readableSymbol,
  standInFor as fittedFontFor,
  writtenSymbols,
} from '@/text/fonts'
import type { PptxRun, PptxRunStyle } from '../../model'

export const DEFAULT_FONT = 'Calibri'
/** Points. */
export const DEFAULT_SIZE = 18

type Families = Pick<PptxRunStyle, 'fontFamily' | 'eastAsianFontFamily' | 'complexFontFamily' | 'language'>

/** "Segoe UI Semibold" is a cut of "Segoe UI". */
const WEIGHT_WORDS = / (?:(?:extra|ultra|semi|demi)? ?(?:light|bold)|thin|medium|black|heavy|regular)$/i

const quoted = (family: string) => `"${family.replaceAll(/["\\]/g, '\\$&')}"`

const scriptOf = (text: string, language?: string, ideographLanguage?: string) => {
  // Most text is Latin and needs no look at its characters.
  const other =
    // Kana say more than Chinese characters and punctuation, which many languages share.
    /[\u3041-\u309F\u30A1-\u30FA]/.exec(text) ??
    /[\u0590-\u07FF\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF]/.exec(text)
  const reading = isEastAsianLanguage(language) ? language : ideographLanguage
  return other ? classifyScript(other[0], reading) : 'latin'
}

/** For the Latin letters of an unknown font. Those of Japanese ones are wide. */
function standInFor(family: string): string {
  if (!/^HG|[\u3040-\u30FF\uFF66-\uFF9F]|明朝/.test(family)) return DEFAULT_FONT
  return /明朝|行書|楷書/.test(family) ? 'Times New Roman' : 'Arial'
}

/**
 * The CSS families of a run: the font for Latin text first, for other scripts the ones that the run names for them.
 * `ideographLanguage` is that of the deck, for runs that name no East Asian one.
 */
export function fontStack(
  { fontFamily, eastAsianFontFamily, complexFontFamily, language }: Families,
  text: string,
  ideographLanguage?: string,
) {
  const script = scriptOf(text, language, ideographLanguage)
  const latin = fontFamily ?? DEFAULT_FONT
  const plain = latin.replace(WEIGHT_WORDS, '')
  // Where an unknown font is missing, the default one stands in before those for other scripts do.
  const standIn = findFontCatalogRow(latin) ? [] : [findFontCatalogRow(plain) ? plain : standInFor(latin)]
  const named = [latin, ...standIn, eastAsianFontFamily, complexFontFamily]
  return expandFontFamilyStack(
    [...new Set(named.filter((family) => family !== undefined))].map(quoted).join(', '),
    script === 'unknown' ? 'latin' : script,
  )
}

/** The symbol font of a run only draws characters that no other font has. */
export const symbolFamilyOf = ({ symbolFontFamily, fontFamily }: PptxRunStyle, text: string): string | undefined =>
  symbolFontFamily && /^[\s\uF020-\uF0FF]+$/.test(text) ? symbolFontFamily : fontFamily

/** A run for places without symbol fonts: its signs as characters that most fonts have. */
export function withWrittenSymbols<Run extends Partial<PptxRun>>(run: Run): Run {
  const family = symbolFamilyOf(run, run.text ?? '')
  const text = run.math ? undefined : writtenSymbols(family ?? '', run.text ?? '')
  if (text === undefined) return run
  const { symbolFontFamily: _, fontFamily, ...others } = run
  return { ...others, ...(fontFamily !== family && { fontFamily }), text } as Run
}

/** The font of the script in which a run is written. */
export function writtenFamily({ fontFamily, eastAsianFontFamily, text = '' }: Partial<PptxRun>): string | undefined {
  const letter = /\S/u.exec(text)?.[0]
  const isOther = letter && isEastAsianScript(classifyScript(letter)) && fontFamily && !isEastAsianFamily(fontFamily)
  return isOther ? (eastAsianFontFamily ?? fontFamily) : fontFamily
}

/** The height of a single-spaced line in font sizes: the same for all fonts, whatever their own measures. */
export const LINE_HEIGHT = 1.2

/** Japanese fonts whose kana take only the room that they need, as "ＭＳ Ｐゴシック" and "HGP創英角ｺﾞｼｯｸUB". */
const PROPORTIONAL_JAPANESE = /^(?:MS|ＭＳ) ?(?:[PＰ]|UI|ＵＩ)|^HGP|^(?:Meiryo|Yu Gothic) UI/i

/** Sets kana as closely as the font of the run does. Text in other scripts stays as it is. */
export function kanaSpacing(style: Families, text: string): string | undefined {
  const { fontFamily = '', eastAsianFontFamily = fontFamily } = style
  return PROPORTIONAL_JAPANESE.test(eastAsianFontFamily) && /[\u3000-\u9FFF\uFF00-\uFFEF]/.test(text)
    ? '"palt"'
    : undefined
}

const WEIGHTS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:thin|hairline)\b/, '100'],
  [/\b(?:extra|ultra) ?light\b/, '200'],
  [/\blight\b/, '300'],
  [/\bmedium\b/, '500'],
  [/\b(?:semi|demi) ?bold\b/, '600'],
  [/\b(?:(?:extra|ultra) ?bold|heavy|black)\b|^hg.*(?:ub|eb)$/, '800'],
]

/** The weight that a run asks for, if only by the name of the font that draws the text. */
export function cssFontWeightOf(style: Families & Pick<PptxRunStyle, 'bold'>, text: string) {
  const { bold, fontFamily = '', eastAsianFontFamily = fontFamily, language } = style
  if (bold) return '700'
  const family = (isEastAsianScript(scriptOf(text, language)) ? eastAsianFontFamily : fontFamily).toLowerCase()
  if (fittedFontFor(family)?.weight) return '400'
  return WEIGHTS.find(([pattern]) => pattern.test(family))?.[1] ?? (bold === false ? '400' : undefined)
}

/** The known family that an unknown font is a cut of, and whether its bold letters are wanted. */
export function wholeFamilyOf(fontFamily: string): { readonly family: string; readonly bold: boolean } | undefined {
  const family = fontFamily.replace(WEIGHT_WORDS, '')
  if (family === fontFamily || findFontCatalogRow(fontFamily) || !findFontCatalogRow(family)) return undefined
  return { family, bold: Number(cssFontWeightOf({ fontFamily }, '')) >= 600 }
}

/** Pages and other documents would draw a bold cut that the device lacks in thin letters: they get its family in bold. */
export function withSharedCut<Style extends Pick<PptxRunStyle, 'fontFamily' | 'bold'>>(style: Style): Style {
  const { fontFamily = '' } = style
  const family = fontFamily.replace(WEIGHT_WORDS, '')
  const isKnown = family === fontFamily || findFontCatalogRow(fontFamily) !== undefined
  return isKnown || Number(cssFontWeightOf({ fontFamily }, '')) < 600
    ? style
    : { ...style, fontFamily: family, bold: true }
}

export interface SymbolText {
  readonly text: string
  readonly family?: string
}

/** Text of symbol fonts in characters that every device can show. */
export function resolveSymbolFontText(text: string, family: string | undefined): SymbolText | undefined {
  if (!family) return undefined
  if (!isSymbolFontFamily(family) && !isWingdingsFamily(family)) return undefined
  let mapped = ''
  let drawnBy: string | undefined
  for (const character of text) {
    const symbol = /\s/.test(character) ? undefined : readableSymbol(family, character)
    // Ordinary characters may stand in a run of the Symbol font, too.
    if (!symbol && /[^\s]/.test(character) && !isSymbolFontFamily(family)) return undefined
    mapped += symbol?.text ?? character
    drawnBy ??= symbol?.family
  }
  return drawnBy ? { text: mapped, family: drawnBy } : undefined
}
