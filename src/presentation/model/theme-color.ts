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

export const THEME_COLOR_TRANSFORMS = ['tint', 'shade', 'satMod', 'lumMod', 'lumOff', 'alpha'] as const
export type ThemeColorTransform = (typeof THEME_COLOR_TRANSFORMS)[number]

/** A theme colour with its changes in percent, in the order in which they apply. */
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

/** Red, green and blue from 0 to 255, and the opacity. */
export interface Channels {
  readonly rgb: readonly [number, number, number]
  readonly alpha: number
}

const hexChannels = (hex: string): [number, number, number] | undefined => {
  const digits = hex.replace(/^#/, '')
  if (!/^[\da-f]{6}$/i.test(digits)) return undefined
  const value = parseInt(digits, 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** Opaque colours are "#RRGGBB", others "rgba(r, g, b, a)". */
export function cssOfChannels({ rgb, alpha }: Channels): string {
  const [red, green, blue] = rgb.map((channel) => Math.round(Math.min(255, Math.max(0, channel)))) as [
    number,
    number,
    number,
  ]
  if (alpha < 1) return `rgba(${red}, ${green}, ${blue}, ${Math.round(Math.max(0, alpha) * 1000) / 1000})`
  return `#${((red << 16) | (green << 8) | blue).toString(16).padStart(6, '0').toUpperCase()}`
}

type Hsl = readonly [hue: number, saturation: number, lightness: number]

/** Hue in degrees, the others 0 to 1. */
function hslOf([red, green, blue]: Channels['rgb']): Hsl {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const [high, low] = [Math.max(r, g, b), Math.min(r, g, b)]
  const lightness = (high + low) / 2
  const reach = high - low
  if (reach === 0) return [0, 0, lightness]
  const saturation = reach / (1 - Math.abs(2 * lightness - 1))
  const hue = high === r ? (g - b) / reach : high === g ? (b - r) / reach + 2 : (r - g) / reach + 4
  return [(hue * 60 + 360) % 360, saturation, lightness]
}

function rgbOf([hue, saturation, lightness]: Hsl): Channels['rgb'] {
  const [s, l] = [Math.min(1, Math.max(0, saturation)), Math.min(1, Math.max(0, lightness))]
  const turned = ((hue % 360) + 360) % 360
  const channel = (offset: number) => {
    const k = (offset + turned / 30) % 12
    return (l - s * Math.min(l, 1 - l) * Math.max(-1, Math.min(k - 3, 9 - k, 1))) * 255
  }
  return [channel(0), channel(8), channel(4)]
}

const linear = (channel: number): number => {
  const share = Math.min(1, Math.max(0, channel / 255))
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
}
const gamma = (light: number): number => 255 * (light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055)

/** Applies one change of a DrawingML colour; the amount is a share (degrees for hues). Unknown ones change nothing. */
export function changeColor(color: Channels, transform: string, amount: number): Channels {
  const { rgb, alpha } = color
  // Tints and shades mix light, not numbers: black with 75 % tint is #898989.
  const mixed = (light: number): Channels => ({
    rgb: rgb.map((channel) => gamma(linear(channel) * amount + light * (1 - amount))) as [number, number, number],
    alpha,
  })
  const inHsl = (change: (hsl: Hsl) => Hsl): Channels => ({ rgb: rgbOf(change(hslOf(rgb))), alpha })
  switch (transform) {
    case 'tint':
      return mixed(1)
    case 'shade':
      return mixed(0)
    case 'satMod':
      return inHsl(([h, s, l]) => [h, s * amount, l])
    case 'satOff':
      return inHsl(([h, s, l]) => [h, s + amount, l])
    case 'sat':
      return inHsl(([h, , l]) => [h, amount, l])
    case 'lumMod':
      return inHsl(([h, s, l]) => [h, s, l * amount])
    case 'lumOff':
      return inHsl(([h, s, l]) => [h, s, l + amount])
    case 'lum':
      return inHsl(([h, s]) => [h, s, amount])
    case 'hueMod':
      return inHsl(([h, s, l]) => [h * amount, s, l])
    case 'hueOff':
      return inHsl(([h, s, l]) => [h + amount, s, l])
    case 'comp':
      return inHsl(([h, s, l]) => [h + 180, s, l])
    case 'inv':
      return { rgb: rgb.map((channel) => 255 - channel) as [number, number, number], alpha }
    case 'gray': {
      const grey = 0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2]
      return { rgb: [grey, grey, grey], alpha }
    }
    case 'alpha':
      return { rgb, alpha: amount }
    case 'alphaMod':
      return { rgb, alpha: alpha * amount }
    case 'alphaOff':
      return { rgb, alpha: alpha + amount }
    default:
      return color
  }
}

export const opaque = (hex: string): Channels => ({ rgb: hexChannels(hex) ?? [0, 0, 0], alpha: 1 })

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
