/*
 * Turns the look of letters into WordprocessingML elements by name and works out which of them
 * must be written over a style. textElements makes a map in which a missing name means the
 * default, and differenceOf compares two such maps, its own and the style's. Paragraph layout goes
 * through differenceOf too, with defaults and an order of its own. Elements are compared as
 * finished text, so equal looks must produce the same strings.
 */
import type { Colors, Fonts } from './look'

/** How letters look. Sizes are in half points, distances in twentieths. */
export interface TextFormat {
  style?: number
  font?: number
  /** Of East Asian letters. */
  eastFont?: number
  size: number
  bold?: boolean
  italic?: boolean
  underline?: string
  underlineColor?: number
  strike?: boolean
  doubleStrike?: boolean
  caps?: boolean
  smallCaps?: boolean
  hidden?: boolean
  outline?: boolean
  shadow?: boolean
  emboss?: boolean
  imprint?: boolean
  vertical?: 'superscript' | 'subscript'
  color?: number
  highlight?: number
  background?: number
  spacing?: number
  position?: number
  kerning?: number
  scale?: number
  rightToLeft?: boolean
  language?: number
  /** Arabic, Hebrew and other letters of that kind have looks of their own. */
  complexFont?: number
  complexSize?: number
  complexBold?: boolean
  complexItalic?: boolean
}

/**
 * The size is 12 points. The font key is left out altogether when none is given.
 */
export const plainText = (font?: number): TextFormat => ({ size: 24, ...(font === undefined ? {} : { font }) })

/** Names of the colours that text can be marked with. */
const HIGHLIGHTS: Readonly<Record<string, string>> = {
  '000000': 'black',
  '0000FF': 'blue',
  '00FFFF': 'cyan',
  '00FF00': 'green',
  FF00FF: 'magenta',
  FF0000: 'red',
  FFFF00: 'yellow',
  FFFFFF: 'white',
  '000080': 'darkBlue',
  '008080': 'darkCyan',
  '008000': 'darkGreen',
  '800080': 'darkMagenta',
  '800000': 'darkRed',
  '808000': 'darkYellow',
  '808080': 'darkGray',
  C0C0C0: 'lightGray',
}

/** Elements by name, in the order that the format wants. */
export type Elements = ReadonlyMap<string, string>

/**
 * Numbers that aren't listed give no language element.
 */
const LANGUAGES: Readonly<Record<number, string>> = {
  1028: 'zh-TW',
  1029: 'cs-CZ',
  1031: 'de-DE',
  1033: 'en-US',
  1034: 'es-ES',
  1036: 'fr-FR',
  1040: 'it-IT',
  1041: 'ja-JP',
  1042: 'ko-KR',
  1043: 'nl-NL',
  1045: 'pl-PL',
  1046: 'pt-BR',
  1049: 'ru-RU',
  2052: 'zh-CN',
  2057: 'en-GB',
  3082: 'es-ES',
}

export function textElements(format: TextFormat, fonts: Fonts, colors: Colors): Elements {
  const elements = new Map<string, string>()
  const put = (name: string, value: string | number | undefined, attribute = 'val') => {
    // Zero counts as a value and would be written, which is why spacing, kerning and position turn
    // 0 into undefined before they come here.
    if (value !== undefined) elements.set(name, `<w:${name} w:${attribute}="${value}"/>`)
  }
  const turn = (name: string, isOn: boolean | undefined) => {
    if (isOn) elements.set(name, `<w:${name}/>`)
  }
  const font = fonts.nameOf(format.font)
  const east = fonts.nameOf(format.eastFont)
  // Complex letters fall back to the ordinary font, but East Asian ones don't.
  const complex = fonts.nameOf(format.complexFont) ?? font
  if (font || east || complex) {
    const names = { ascii: font, hAnsi: font, cs: complex, eastAsia: east }
    const used = Object.entries(names).filter(([, name]) => name)
    // Names go in unescaped, since Fonts promises them ready for an attribute.
    elements.set('rFonts', `<w:rFonts${used.map(([name, value]) => ` w:${name}="${value}"`).join('')}/>`)
  }
  turn('b', format.bold)
  turn('bCs', format.complexBold)
  turn('i', format.italic)
  turn('iCs', format.complexItalic)
  turn('caps', format.caps)
  turn('smallCaps', format.smallCaps)
  turn('strike', format.strike)
  turn('dstrike', format.doubleStrike)
  turn('outline', format.outline)
  turn('shadow', format.shadow)
  turn('emboss', format.emboss)
  turn('imprint', format.imprint)
  turn('vanish', format.hidden)
  // The automatic colour has no digits and so writes nothing; if the style has a colour, the entry
  // in TEXT_DEFAULTS sets it back to "auto".
  put('color', colors.hex(format.color))
  put('spacing', format.spacing || undefined)
  // Both 0 and 100 count as unscaled.
  put('w', format.scale && format.scale !== 100 ? format.scale : undefined)
  put('kern', format.kerning || undefined)
  put('position', format.position || undefined)
  // Written for every format, since size is required; TEXT_DEFAULTS therefore has no entry for it.
  put('sz', format.size)
  put('szCs', format.complexSize)
  const highlight = colors.hex(format.highlight)
  const background = colors.hex(format.background)
  // The format marks text only in named colours, so a colour outside the table becomes yellow.
  // Without a highlight the value stays undefined and nothing is written.
  put('highlight', highlight && (HIGHLIGHTS[highlight] ?? 'yellow'))
  if (format.underline) {
    const color = colors.hex(format.underlineColor)
    elements.set('u', `<w:u w:val="${format.underline}"${color ? ` w:color="${color}"` : ''}/>`)
  }
  if (background) elements.set('shd', `<w:shd w:val="clear" w:color="auto" w:fill="${background}"/>`)
  put('vertAlign', format.vertical)
  turn('rtl', format.rightToLeft)
  put('lang', LANGUAGES[format.language ?? 0])
  return elements
}

/** What takes back a look that a style gives. */
export const TEXT_DEFAULTS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    [
      'b',
      'bCs',
      'i',
      'iCs',
      'caps',
      'smallCaps',
      'strike',
      'dstrike',
      'outline',
      'shadow',
      'emboss',
      'imprint',
      'vanish',
    ].map((name) => [name, `<w:${name} w:val="0"/>`]),
  ),
  color: '<w:color w:val="auto"/>',
  spacing: '<w:spacing w:val="0"/>',
  w: '<w:w w:val="100"/>',
  kern: '<w:kern w:val="0"/>',
  position: '<w:position w:val="0"/>',
  highlight: '<w:highlight w:val="none"/>',
  u: '<w:u w:val="none"/>',
  shd: '<w:shd w:val="clear" w:color="auto" w:fill="auto"/>',
  vertAlign: '<w:vertAlign w:val="baseline"/>',
}
/**
 * The schema's sequence within text properties. It also acts as a filter: an element whose name
 * isn't listed is dropped by differenceOf.
 */
const TEXT_ORDER = [
  'rFonts',
  'b',
  'bCs',
  'i',
  'iCs',
  'caps',
  'smallCaps',
  'strike',
  'dstrike',
  'outline',
  'shadow',
  'emboss',
  'imprint',
  'vanish',
  'color',
  'spacing',
  'w',
  'kern',
  'position',
  'sz',
  'szCs',
  'highlight',
  'u',
  'shd',
  'vertAlign',
  'rtl',
  'lang',
]

/** What has to be written beside a style that gives the `base` already. */
export function differenceOf(
  own: Elements,
  base: Elements,
  defaults: Readonly<Record<string, string>> = TEXT_DEFAULTS,
  order: readonly string[] = TEXT_ORDER,
): string {
  // Walks the given order instead of the maps, so the order in which elements were put in doesn't
  // matter.
  return order
    .map((name) => {
      const [here, there] = [own.get(name), base.get(name)]
      // Equal elements, or two missing ones, need nothing. Otherwise the own element wins; if only
      // the base has one, the default takes it back: a bold base under plain text gives b with the
      // value 0. Where no default exists, as with the empty table that lists pass, nothing is
      // written and the base shows through.
      return here === there ? '' : (here ?? defaults[name] ?? '')
    })
    .join('')
}
