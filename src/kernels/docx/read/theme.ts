import { childOf, childrenNamed, findIn, shareOf, type XmlElement } from '../xml/element'

/** The fonts and colours of the document's theme, as runs and drawings refer to them. */
export interface WordTheme {
  /** Slots such as "accent1" and "dk1" to six hexadecimal digits. */
  readonly colors: Readonly<Record<string, string>>
  readonly major: ThemeFont
  readonly minor: ThemeFont
  /** Scripts whose fonts stand for the East Asian and complex slots that the theme leaves empty. */
  readonly eastAsianScript?: string
  readonly complexScript?: string
}

interface ThemeFont {
  readonly latin?: string
  readonly eastAsia?: string
  readonly complex?: string
  readonly byScript: Readonly<Record<string, string>>
}

const NO_FONT: ThemeFont = { byScript: {} }
export const NO_THEME: WordTheme = { colors: {}, major: NO_FONT, minor: NO_FONT }

/** `languages` is the settings' `w:themeFontLang`. */
export function readTheme(root: XmlElement | undefined, languages: XmlElement | undefined): WordTheme {
  if (!root) return NO_THEME
  const elements = childOf(root, 'a:themeElements')
  const colors: Record<string, string> = {}
  for (const slot of childOf(elements, 'a:clrScheme')?.children ?? []) {
    const color = childOf(slot, 'a:srgbClr')?.attributes.val ?? childOf(slot, 'a:sysClr')?.attributes.lastClr
    if (color) colors[slot.name.slice(2)] = color.toUpperCase()
  }
  const fonts = childOf(elements, 'a:fontScheme')
  return {
    colors,
    major: readFont(childOf(fonts, 'a:majorFont')),
    minor: readFont(childOf(fonts, 'a:minorFont')),
    eastAsianScript: scriptOf(languages?.attributes['w:eastAsia']),
    complexScript: scriptOf(languages?.attributes['w:bidi']),
  }
}

function readFont(element: XmlElement | undefined): ThemeFont {
  const typeface = (name: string) => childOf(element, name)?.attributes.typeface || undefined
  const byScript: Record<string, string> = {}
  for (const { attributes } of childrenNamed(element, 'a:font')) {
    if (attributes.script && attributes.typeface) byScript[attributes.script] = attributes.typeface
  }
  return { latin: typeface('a:latin'), eastAsia: typeface('a:ea'), complex: typeface('a:cs'), byScript }
}

const SCRIPTS: Readonly<Record<string, string>> = {
  ja: 'Jpan',
  ko: 'Hang',
  ar: 'Arab',
  fa: 'Arab',
  ur: 'Arab',
  he: 'Hebr',
  th: 'Thai',
  hi: 'Deva',
}

function scriptOf(language: string | undefined): string | undefined {
  if (!language) return undefined
  if (/^zh/i.test(language)) return /tw|hk|mo|hant/i.test(language) ? 'Hant' : 'Hans'
  return SCRIPTS[language.slice(0, 2).toLowerCase()]
}

/** The typeface that a reference such as "minorHAnsi" or "majorBidi" means. */
export function themeFont(theme: WordTheme, reference: string | undefined): string | undefined {
  if (!reference) return undefined
  const font = reference.startsWith('major') ? theme.major : theme.minor
  const slot = reference.slice(5)
  if (slot === 'EastAsia') return font.eastAsia ?? font.byScript[theme.eastAsianScript ?? ''] ?? font.latin
  if (slot === 'Bidi') return font.complex ?? font.byScript[theme.complexScript ?? ''] ?? font.latin
  return font.latin
}

const COLOR_SLOTS: Readonly<Record<string, string>> = {
  text1: 'dk1',
  dark1: 'dk1',
  tx1: 'dk1',
  background1: 'lt1',
  light1: 'lt1',
  bg1: 'lt1',
  text2: 'dk2',
  dark2: 'dk2',
  tx2: 'dk2',
  background2: 'lt2',
  light2: 'lt2',
  bg2: 'lt2',
  hyperlink: 'hlink',
  followedHyperlink: 'folHlink',
}

export function themeColor(theme: WordTheme, slot: string): string | undefined {
  return theme.colors[COLOR_SLOTS[slot] ?? slot]
}

const PRESETS: Readonly<Record<string, string>> = {
  black: '000000',
  white: 'FFFFFF',
  red: 'FF0000',
  green: '008000',
  blue: '0000FF',
  yellow: 'FFFF00',
  cyan: '00FFFF',
  magenta: 'FF00FF',
  gray: '808080',
  grey: '808080',
  silver: 'C0C0C0',
  orange: 'FFA500',
  navy: '000080',
  maroon: '800000',
}

export interface DrawingColor {
  readonly hex: string
  /** 0 to 1. */
  readonly opacity?: number
}

/** The colour that an element such as `a:solidFill` holds. `placeholder` is what `phClr` stands for. */
export function readDrawingColor(
  theme: WordTheme,
  holder: XmlElement | undefined,
  placeholder?: string,
): DrawingColor | undefined {
  const color = holder?.children.find((child) => /^a:(srgb|scheme|sys|prst|scrgb|hsl)Clr$/.test(child.name))
  if (!color) return undefined
  const base = baseColor(theme, color, placeholder)
  if (!base) return undefined
  let rgb = [0, 2, 4].map((at) => parseInt(base.slice(at, at + 2), 16) / 255)
  let opacity: number | undefined
  for (const { name, attributes } of color.children) {
    const amount = shareOf(attributes.val) ?? 1
    if (name === 'a:alpha') opacity = amount
    else if (name === 'a:shade') rgb = rgb.map((one) => toGamma(toLinear(one) * amount))
    else if (name === 'a:tint') rgb = rgb.map((one) => toGamma(toLinear(one) * amount + (1 - amount)))
    else if (name === 'a:lumMod') rgb = changeLightness(rgb, (light) => light * amount)
    else if (name === 'a:lumOff') rgb = changeLightness(rgb, (light) => light + amount)
  }
  const hex = rgb.map((one) => byteOf(one * 255)).join('')
  return { hex, ...(opacity !== undefined && opacity < 1 && { opacity }) }
}

function baseColor(theme: WordTheme, { name, attributes }: XmlElement, placeholder?: string): string | undefined {
  if (name === 'a:scrgbClr') {
    return ['r', 'g', 'b'].map((key) => byteOf(toGamma(shareOf(attributes[key]) ?? 0) * 255)).join('')
  }
  if (name === 'a:schemeClr') {
    return attributes.val === 'phClr' ? placeholder : themeColor(theme, attributes.val ?? '')
  }
  if (name === 'a:sysClr') return attributes.lastClr ?? (attributes.val === 'window' ? 'FFFFFF' : '000000')
  if (name === 'a:prstClr') return PRESETS[attributes.val ?? ''] ?? '000000'
  return /^[0-9a-f]{6}$/i.test(attributes.val ?? '') ? attributes.val : undefined
}

const toLinear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
const toGamma = (value: number) => (value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055)
const byteOf = (value: number) =>
  Math.round(Math.max(0, Math.min(255, value)))
    .toString(16)
    .toUpperCase()
    .padStart(2, '0')

function changeLightness(rgb: readonly number[], change: (lightness: number) => number): number[] {
  const [r, g, b] = rgb as [number, number, number]
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const range = max - min
  const light = (max + min) / 2
  const next = Math.max(0, Math.min(1, change(light)))
  if (range === 0) return [next, next, next]
  const saturation = range / (1 - Math.abs(2 * light - 1))
  const hue = max === r ? ((g - b) / range + 6) % 6 : max === g ? (b - r) / range + 2 : (r - g) / range + 4
  const chroma = (1 - Math.abs(2 * next - 1)) * saturation
  return [0, 8, 4].map((shift) => {
    const at = (shift + hue * 2) % 12
    return next - (chroma / 2) * Math.max(-1, Math.min(at - 3, 9 - at, 1))
  })
}

/** The colours and fonts that the document record carries. */
export function themeRecord(theme: WordTheme) {
  const hasColors = Object.keys(theme.colors).length > 0
  const fonts = { major: theme.major.latin, minor: theme.minor.latin }
  return {
    ...(hasColors && { themeColors: theme.colors }),
    ...((fonts.major || fonts.minor) && {
      themeFonts: { ...(fonts.major && { major: fonts.major }), ...(fonts.minor && { minor: fonts.minor }) },
    }),
  }
}

export const themeElement = (root: XmlElement | undefined, ...path: string[]) =>
  findIn(root, 'a:themeElements', ...path)
