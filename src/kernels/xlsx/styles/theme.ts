/*
 * Reads a theme part into the workbook's colors and fonts, filling each gap so that the result is
 * complete. Colors that are missing or malformed come from `OFFICE_THEME`, while missing Latin
 * fonts come from `CLASSIC_THEME`. The font slots are also returned whole, with their typefaces by
 * script.
 */
import {
  OFFICE_THEME,
  THEME_COLOR_NAMES,
  type ThemeColorName,
  type ThemeFontSlot,
  type WorkbookTheme,
} from '@/spreadsheet/session/model'
import { childOf, childrenOf, parseXmlTree, type XmlNode } from '../package/xml-tree'

/** The theme's elements in the order of `THEME_COLOR_NAMES`. */
export const THEME_COLOR_ELEMENTS = [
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
] as const

/** Files without a theme part look like this. */
export const CLASSIC_THEME: WorkbookTheme = {
  name: 'Office',
  majorFont: 'Cambria',
  minorFont: 'Calibri',
  colors: {
    dark1: '#000000',
    light1: '#FFFFFF',
    dark2: '#1F497D',
    light2: '#EEECE1',
    accent1: '#4F81BD',
    accent2: '#C0504D',
    accent3: '#9BBB59',
    accent4: '#8064A2',
    accent5: '#4BACC6',
    accent6: '#F79646',
    hyperlink: '#0000FF',
    followedHyperlink: '#800080',
  },
}

export function readTheme(source: string | Uint8Array): WorkbookTheme {
  const root = parseXmlTree(source)
  const elements = childOf(root, 'a:themeElements')
  const colorScheme = childOf(elements, 'a:clrScheme')
  const fontScheme = childOf(elements, 'a:fontScheme')
  const major = readFontSlot(childOf(fontScheme, 'a:majorFont'))
  const minor = readFontSlot(childOf(fontScheme, 'a:minorFont'))
  const colors = Object.fromEntries(
    THEME_COLOR_NAMES.map((name, index) => {
      // Names and elements are paired by index, so both lists must keep the same order.
      const node = childOf(colorScheme, `a:${THEME_COLOR_ELEMENTS[index]}`)
      // A system color has no fixed value; `lastClr` holds what it was when the file was written.
      const rgb = childOf(node, 'a:srgbClr')?.attributes.val ?? childOf(node, 'a:sysClr')?.attributes.lastClr
      // Exactly six hex digits pass: `4f81bd` becomes `#4F81BD`, while a value of eight digits
      // falls back.
      return [name, rgb && /^[0-9A-Fa-f]{6}$/.test(rgb) ? `#${rgb.toUpperCase()}` : OFFICE_THEME.colors[name]]
    }),
  ) as Record<ThemeColorName, string>
  return {
    name: root.attributes.name || colorScheme?.attributes.name || 'Office',
    majorFont: major.latin || CLASSIC_THEME.majorFont,
    minorFont: minor.latin || CLASSIC_THEME.minorFont,
    colors,
    fontScheme: { major, minor },
  }
}

function readFontSlot(node: XmlNode | undefined): ThemeFontSlot {
  const face = (name: string) => childOf(node, `a:${name}`)?.attributes.typeface
  // A script listed twice keeps its last typeface, and the `latin`, `ea` and `cs` faces are laid
  // over these entries.
  const scripts = childrenOf(node, 'a:font').map(({ attributes }) => [attributes.script ?? '', attributes.typeface])
  return {
    ...Object.fromEntries(scripts),
    ...(face('latin') ? { latin: face('latin') } : {}),
    ...(face('ea') ? { ea: face('ea') } : {}),
    ...(face('cs') ? { cs: face('cs') } : {}),
  }
}
