import { entryOfFont, fontLineHeightRatios, normalizeFontFamilyKey } from '@/text/fonts'
import type { TextFormat } from '@/word/model'
import type { FontLineMetrics } from '../font-line-metrics'

let currentProvider: FontLineMetrics | undefined
let showsHiddenText = false

export const currentFontLineMetrics = (): FontLineMetrics | undefined => currentProvider
export const isHiddenTextShown = (): boolean => showsHiddenText

export function withFontLineMetrics<Result>(provider: FontLineMetrics | undefined, step: () => Result): Result {
  const previous = currentProvider
  currentProvider = provider
  try {
    return step()
  } finally {
    currentProvider = previous
  }
}

export function withHiddenText<Result>(isShown: boolean, step: () => Result): Result {
  const previous = showsHiddenText
  showsHiddenText = isShown
  try {
    return step()
  } finally {
    showsHiddenText = previous
  }
}

/** The first family of a list as it stands there. */
export const firstFontFamily = (families: string | undefined): string | undefined =>
  /"[^"]*"|'[^']*'|[^,]+/.exec(families ?? '')?.[0]

const keyOf = (families: string | undefined): string | undefined => {
  const first = firstFontFamily(families)
  return first === undefined ? undefined : normalizeFontFamilyKey(first)
}

const DEFAULT_FACTOR = 1.15

/** The height of a line set solid, as a multiple of the font size. */
export function lineHeightFactor(
  families: string | undefined,
  bold = false,
  italic = false,
  provider = currentProvider,
): number {
  const key = keyOf(families)
  if (!key) return DEFAULT_FACTOR
  const known = entryOfFont(fontLineHeightRatios.primary, key)
  if (known !== undefined && key !== 'helvetica') return known
  const loaded = provider?.(key, bold ? 700 : 400, italic)
  if (loaded !== undefined && loaded > 0 && loaded <= 8) return loaded
  return known ?? entryOfFont(fontLineHeightRatios.secondary, key) ?? relativeFactor(key) ?? DEFAULT_FACTOR
}

const WEIGHT =
  /(?: (?:thin|light|semilight|demilight|regular|medium|semibold|demi|demibold|bold|extrabold|heavy|black))+$/

/** Faces of another weight that count as a family of their own have the heights of the whole family. */
function relativeFactor(key: string): number | undefined {
  const family = key.replace(WEIGHT, '')
  return family === key
    ? undefined
    : (fontLineHeightRatios.primary.get(family) ?? fontLineHeightRatios.secondary.get(family))
}

export const isTimesFamily = (families: string | undefined): boolean =>
  ['times new roman', 'times', 'timesnewromanpsmt'].includes(keyOf(families) ?? '')

export function kerningMode(run: TextFormat, paragraph: TextFormat): 'normal' | 'none' {
  const minimum = run.kerningMinPt ?? paragraph.kerningMinPt ?? 0
  const size = run.fontSizePt ?? paragraph.fontSizePt ?? 10
  return minimum > 0 && size >= minimum ? 'normal' : 'none'
}

/** In parts of the em. */
const SCRIPT_SIZES: Readonly<Record<string, number>> = {
  'times new roman': 1331 / 2048,
  times: 1331 / 2048,
  aptos: 1229 / 2048,
}

/** The mark of a note to the size of its run, as in the style sheet for those that take their paragraph's. */
export const NOTE_MARK_SCALE = 0.65

/** How large raised and lowered text is drawn. */
export function scriptScaleFactor(format: TextFormat): number {
  if (!format.superscript && !format.subscript) return 1
  const family = format.fontSlots?.ascii ?? format.fontSlots?.hAnsi ?? format.fontFamily
  return SCRIPT_SIZES[keyOf(family) ?? ''] ?? 0.65
}
