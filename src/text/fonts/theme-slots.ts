import type { ScriptTag } from '@/text/scripts'

export interface ThemeFontScheme {
  readonly latin?: string
  readonly eastAsia?: string
  readonly complexScript?: string
  /** Four-letter script tag → family. */
  readonly supplemental?: Readonly<Record<string, string>>
}

export interface ThemeFonts {
  readonly major?: ThemeFontScheme
  readonly minor?: ThemeFontScheme
}

/** Scripts that themes call otherwise. */
const OTHER_TAGS: Readonly<Partial<Record<ScriptTag, string>>> = {
  latin: 'Latn',
  kore: 'Hang',
  math: 'Zmth',
  symbol: 'Zsym',
}

const supplementalTag = (script: ScriptTag): string =>
  OTHER_TAGS[script] ?? script.charAt(0).toUpperCase() + script.slice(1)

/**
 * The family that a theme reference names, in the form of drawings ("+mn-lt") or of Word ("minorHAnsi"); nothing when
 * the theme has none. Any other value comes back unchanged.
 */
export function resolveThemeFontSlot(
  value: string,
  theme: ThemeFonts | undefined,
  script: ScriptTag = 'latin',
): string | undefined {
  const reference = /^(?:\+(mj|mn)-(lt|ea|cs)|(major|minor)(ascii|hansi|eastasia|bidi))$/i.exec(value)
  if (!reference) return value
  const isMajor = /^(?:mj|major)$/i.test(reference[1] ?? reference[3]!)
  const scheme = isMajor ? theme?.major : theme?.minor
  const slot = (reference[2] ?? reference[4]!).toLowerCase()
  if (slot === 'lt' || slot === 'ascii' || slot === 'hansi') return scheme?.latin || undefined
  const own = slot === 'ea' || slot === 'eastasia' ? scheme?.eastAsia : scheme?.complexScript
  return own || scheme?.supplemental?.[supplementalTag(script)] || scheme?.latin || undefined
}
