import { classifyScript, isEastAsianScript } from '@/text/scripts'
import {
  expandFontFamilyStack,
  findFontCatalogRow,
  isSymbolFontFamily,
  isWingdingsFamily,
  readableSymbol,
} from '@/text/fonts'
import type { PptxRunStyle } from '../model'

export const DEFAULT_FONT = 'Calibri'
/** Points. */
export const DEFAULT_SIZE = 18

type Families = Pick<PptxRunStyle, 'fontFamily' | 'eastAsianFontFamily' | 'complexFontFamily' | 'language'>

/** "Segoe UI Semibold" is a cut of "Segoe UI". */
const WEIGHT_WORDS = / (?:(?:extra|ultra|semi|demi)? ?(?:light|bold)|thin|medium|black|heavy|regular)$/i

const quoted = (family: string) => `"${family.replaceAll(/["\\]/g, '\\$&')}"`

const scriptOf = (text: string, language?: string) => {
  // Most text is Latin and needs no look at its characters.
  const other = /[\u0590-\u07FF\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF]/.exec(text)
  return other ? classifyScript(other[0], language) : 'latin'
}

/** The CSS families of a run: the font for Latin text first, for other scripts the ones that the run names for them. */
export function fontStack({ fontFamily, eastAsianFontFamily, complexFontFamily, language }: Families, text: string) {
  const script = scriptOf(text, language)
  const latin = fontFamily ?? DEFAULT_FONT
  const plain = latin.replace(WEIGHT_WORDS, '')
  // Where an unknown font is missing, the default one stands in before those for other scripts do.
  const standIn = findFontCatalogRow(latin) ? [] : [findFontCatalogRow(plain) ? plain : DEFAULT_FONT]
  const named = [latin, ...standIn, eastAsianFontFamily, complexFontFamily]
  return expandFontFamilyStack(
    [...new Set(named.filter((family) => family !== undefined))].map(quoted).join(', '),
    script === 'unknown' ? 'latin' : script,
  )
}

/** East Asian fonts whose lines are higher than the common 1.2 font sizes. */
const TALL_FONTS: readonly (readonly [RegExp, number])[] = [
  [/yahei|雅黑|jhenghei|正黑/i, 1.32],
  [/meiryo|メイリオ/i, 1.5],
  [/yu ?gothic|yu ?mincho|游/i, 1.29],
  [/malgun|맑은/i, 1.33],
]

/** The height of a single-spaced line in font sizes: the same for all Latin fonts. */
export function lineHeightRatio(style: Families, text = ''): number {
  const { fontFamily = DEFAULT_FONT, eastAsianFontFamily = fontFamily, language } = style
  if (!isEastAsianScript(scriptOf(text, language))) return 1.2
  return TALL_FONTS.find(([name]) => name.test(eastAsianFontFamily))?.[1] ?? 1.2
}

const WEIGHTS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:thin|hairline)\b/, '100'],
  [/\b(?:extra|ultra) ?light\b/, '200'],
  [/\blight\b/, '300'],
  [/\bmedium\b/, '500'],
  [/\b(?:semi|demi) ?bold\b/, '600'],
  [/\b(?:(?:extra|ultra) ?bold|heavy|black)\b/, '800'],
]

/** The weight that a run asks for, if only by the name of its font. */
export function cssFontWeightOf({ bold, fontFamily = '' }: Pick<PptxRunStyle, 'bold' | 'fontFamily'>) {
  if (bold) return '700'
  const family = fontFamily.toLowerCase()
  return WEIGHTS.find(([pattern]) => pattern.test(family))?.[1] ?? (bold === false ? '400' : undefined)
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
