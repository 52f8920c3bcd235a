import { EMU_PER_PIXEL } from '@/ooxml'
import { drawingColorOf, hexOfChannels, isDrawingColor } from '@/graphics/colour'
import type { WordDocument } from '@/word/model'
import { childOf, childrenNamed, findIn, numberOf, type XmlElement } from '../xml/element'

/** The fonts and colours of the document's theme, as runs and drawings refer to them. */
export interface WordTheme {
  /** Slots such as "accent1" and "dk1" to six hexadecimal digits. */
  readonly colors: Readonly<Record<string, string>>
  readonly major: ThemeFont
  readonly minor: ThemeFont
  /** Scripts whose fonts stand for the East Asian and complex slots that the theme leaves empty. */
  readonly eastAsianScript?: string
  readonly complexScript?: string
  /** Of the lines that shapes refer to by number, in English metric units. */
  readonly lineWidths?: readonly number[]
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
  const lines = childrenNamed(findIn(elements, 'a:fmtScheme', 'a:lnStyleLst'), 'a:ln')
  return {
    colors,
    lineWidths: lines.map(({ attributes }) => numberOf(attributes.w) ?? EMU_PER_PIXEL),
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

/** The same of a document that is open. */
export const documentColor = ({ themeColors = {} }: Pick<WordDocument, 'themeColors'>, slot: string) =>
  themeColors[COLOR_SLOTS[slot] ?? slot]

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
  const element = holder?.children.find(isDrawingColor)
  const color = element && drawingColorOf(element, (name) => (name === 'phClr' ? placeholder : themeColor(theme, name)))
  if (!color) return undefined
  return { hex: hexOfChannels(color), ...(color.alpha < 1 && { opacity: Math.max(0, color.alpha) }) }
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
