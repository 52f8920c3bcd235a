import { changeColor, cssOfChannels, opaque } from '@/graphics/colour'
import type { PptxTheme } from './theme'

/** The slots of a theme and the names by which colour maps lead to them. */
export const THEME_COLOR_NAMES = [
  'dk1',
  'lt1',
  'dk2',
  'lt2',
  'accent1',
  'accent2',
  'accent3',
  'accent4',
  'accent5',
  'accent6',
  'hlink',
  'folHlink',
  'tx1',
  'bg1',
  'tx2',
  'bg2',
  'text1',
  'background1',
  'text2',
  'background2',
] as const

const ALIASES: Readonly<Record<string, string>> = {
  tx1: 'dk1',
  bg1: 'lt1',
  tx2: 'dk2',
  bg2: 'lt2',
  text1: 'dk1',
  background1: 'lt1',
  text2: 'dk2',
  background2: 'lt2',
}

/** What a deck without a theme is drawn with. */
export const DEFAULT_THEME_COLORS: Readonly<Record<string, string>> = {
  dk1: '000000',
  lt1: 'FFFFFF',
  dk2: '2B3A4A',
  lt2: 'EEF1F4',
  accent1: '2F6DB5',
  accent2: 'E0782F',
  accent3: '7F8C96',
  accent4: 'E8B021',
  accent5: '3FA0B8',
  accent6: '5C9E4A',
  hlink: '1A5FB4',
  folHlink: '7A4B94',
}

export const THEME_COLOR_TRANSFORMS = [
  'tint',
  'shade',
  'satMod',
  'lumMod',
  'lumOff',
  'alpha',
  'hueOff',
  'satOff',
  'alphaOff',
] as const
export type ThemeColorTransform = (typeof THEME_COLOR_TRANSFORMS)[number]

/** A theme colour with its changes in percent, turns of the hue in hundredths of a degree, in the order in which they apply. */
export type ThemeColorReference = { readonly scheme: string } & { readonly [Name in ThemeColorTransform]?: number }

/** Reads "theme:accent1+lumMod75"; nothing for a colour of another kind. */
export function parseThemeColorReference(text: string): ThemeColorReference | undefined {
  const trimmed = text.trim()
  if (!trimmed.startsWith('theme:')) return undefined
  const [first = '', ...changes] = trimmed.slice('theme:'.length).split('+')
  const scheme = first.trim()
  if (!(THEME_COLOR_NAMES as readonly string[]).includes(scheme)) {
    throw new Error(
      `Unknown theme color scheme name: ${scheme || '(empty)'}. Expected one of ${THEME_COLOR_NAMES.join(', ')}`,
    )
  }
  const transforms: Record<string, number> = {}
  for (const change of changes) {
    const piece = change.trim()
    const match = /^([a-zA-Z]+)(.+)$/.exec(piece)
    if (!match || !(THEME_COLOR_TRANSFORMS as readonly string[]).includes(match[1]!)) {
      throw new Error(
        `Unknown theme color transform: ${piece}. Expected <name><percent> with name one of ${THEME_COLOR_TRANSFORMS.join(', ')}`,
      )
    }
    const value = Number(match[2])
    if (!Number.isFinite(value)) throw new Error(`Theme color transform value must be numeric: ${piece}`)
    transforms[match[1]!] = value
  }
  return { scheme, ...transforms }
}

/** Six digits of a theme colour; the default theme's where the theme has none. */
export function themeColorDigits(theme: Pick<PptxTheme, 'colors'> | undefined, scheme: string): string {
  const slot = ALIASES[scheme] ?? scheme
  const found = theme?.colors[scheme] ?? theme?.colors[slot] ?? DEFAULT_THEME_COLORS[slot] ?? '000000'
  return found.replace(/^#/, '').toUpperCase()
}

/** The CSS colour that a reference means in a theme. */
export function resolveThemeColorReference(
  { scheme, ...transforms }: ThemeColorReference,
  theme: Pick<PptxTheme, 'colors'> | undefined,
): string {
  let color = opaque(themeColorDigits(theme, scheme))
  for (const [name, percent] of Object.entries(transforms)) color = changeColor(color, name, percent / 100)
  return cssOfChannels({ ...color, alpha: Math.min(1, Math.max(0, color.alpha)) })
}
