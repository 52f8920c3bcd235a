import { fontLineHeightRatios, normalizeFontFamilyKey } from '@/text/fonts'
import { splitGraphemes } from '@/text/scripts'
import type { TextFormat } from '@/word/model'
import type { FontLineMetrics } from '../font-line-metrics'

/** What a font file says about a face. Lengths are ems. */
export interface FaceMetrics {
  readonly compatibleScriptFallback?: boolean
  readonly syntheticBoldHanAdvanceEm?: number
  readonly syntheticBoldVerifiedHan?: ReadonlySet<string>
  readonly descentEm?: number
  readonly subscriptOffsetEm?: number
  readonly subscriptSizeEm?: number
  readonly superscriptSizeEm?: number
}

export type FaceMetricsLookup = (family: string, weight: 400 | 700, italic: boolean) => FaceMetrics | undefined
export type AverageWidths = (family: string, weight: 400 | 700, italic: boolean) => number | undefined
/** A face's key to the families that draw single ideographs in its place. */
export type GlyphFallbackMaps = ReadonlyMap<string, ReadonlyMap<number, string>>

interface ProviderFacts {
  readonly faces?: FaceMetricsLookup
  readonly averageWidths?: AverageWidths
  readonly glyphFallbacks?: GlyphFallbackMaps
}

const facts = new WeakMap<FontLineMetrics, ProviderFacts>()
/** Whoever builds a provider says here what else is known of its fonts. */
export const registerFontFacts = (provider: FontLineMetrics, known: ProviderFacts): void =>
  void facts.set(provider, known)
const factsOf = (provider: FontLineMetrics | undefined): ProviderFacts => (provider && facts.get(provider)) ?? {}

let currentProvider: FontLineMetrics | undefined
let showsHiddenText = false

export const currentFontLineMetrics = (): FontLineMetrics | undefined => currentProvider
export const isHiddenTextShown = (): boolean => showsHiddenText
export const faceMetricsLookup = (provider = currentProvider): FaceMetricsLookup | undefined => factsOf(provider).faces
export const averageWidths = (provider = currentProvider): AverageWidths | undefined => factsOf(provider).averageWidths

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
  const known = fontLineHeightRatios.primary.get(key)
  if (known !== undefined && key !== 'helvetica') return known
  const loaded = provider?.(key, bold ? 700 : 400, italic)
  if (loaded !== undefined && loaded > 0 && loaded <= 8) return loaded
  return known ?? fontLineHeightRatios.secondary.get(key) ?? relativeFactor(key) ?? DEFAULT_FACTOR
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

export function glyphFallbackFamilies(
  provider: FontLineMetrics | undefined,
  family: string,
  language: string | undefined,
  weight: 400 | 700 = 400,
  italic = false,
): ReadonlyMap<number, string> | undefined {
  const key = JSON.stringify([normalizeFontFamilyKey(family), (language ?? '').trim().toLowerCase(), weight, italic])
  return factsOf(provider).glyphFallbacks?.get(key)
}

export interface GlyphFallbackSegment {
  readonly start: number
  readonly end: number
  /** The family that draws it in place of the run's own. */
  readonly metricFamily?: string
}

/** A text by the families that draw it; nothing when its own font draws all of it. */
export function glyphFallbackSegments(text: string, families: ReadonlyMap<number, string>): GlyphFallbackSegment[] {
  if (families.size === 0 || !/\p{Unified_Ideograph}/u.test(text)) return []
  const segments: { start: number; end: number; metricFamily?: string }[] = []
  let end = 0
  for (const cluster of splitGraphemes(text)) {
    const family = /^[\u4e00-\u9fff]$/.test(cluster) ? families.get(cluster.charCodeAt(0)) : undefined
    const last = segments.at(-1)
    const start = end
    end += cluster.length
    if (last && last.metricFamily === family) last.end = end
    else segments.push({ start, end, ...(family && { metricFamily: family }) })
  }
  return segments.some(({ metricFamily }) => metricFamily) ? segments : []
}

/** In parts of the em, where the face doesn't say it itself. */
const SCRIPT_SIZES: Readonly<Record<string, number>> = {
  'times new roman': 1331 / 2048,
  times: 1331 / 2048,
  aptos: 1229 / 2048,
}

/** How large raised and lowered text is drawn. */
export function scriptScaleFactor(format: TextFormat, face?: FaceMetrics): number {
  if (!format.superscript && !format.subscript) return 1
  const own = format.superscript ? face?.superscriptSizeEm : face?.subscriptSizeEm
  const family = format.fontSlots?.ascii ?? format.fontSlots?.hAnsi ?? format.fontFamily
  return own ?? SCRIPT_SIZES[keyOf(family) ?? ''] ?? 0.65
}
