import { attributeText } from './xml/characters'
import type { XmlParser } from './xml/dom'

/** The fonts of a theme for headings or for body text. */
export interface ThemeFontInfo {
  readonly latinTypeface?: string
  readonly eaTypeface?: string
  readonly csTypeface?: string
  /** Script, such as "Jpan" or "Arab", to typeface; absent when the theme names none. */
  readonly supplementalFonts?: Readonly<Record<string, string>>
}

export interface ThemeFontScheme {
  readonly name?: string
  readonly majorFont?: ThemeFontInfo
  readonly minorFont?: ThemeFontInfo
}

export interface ThemeColorScheme {
  readonly name?: string
  /** Slot, such as "dk1" or "accent3", to six hexadecimal digits; for a system colour, the one last seen. */
  readonly colors: Readonly<Record<string, string>>
}

/** Styles by their position, as shapes refer to them. */
export interface ThemeFormatScheme {
  readonly name?: string
  readonly fillStyles: readonly Element[]
  readonly lineStyles: readonly Element[]
  readonly effectStyles: readonly Element[]
  readonly backgroundFillStyles: readonly Element[]
}

/** The properties that new objects begin with. */
export interface ThemeObjectDefaults {
  readonly shape?: Element
  readonly line?: Element
  readonly text?: Element
}

export interface ThemeFamily {
  readonly name?: string
  readonly id?: string
  readonly vid?: string
}

/** A DrawingML theme; a scheme that it lacks is absent. */
export interface DmlTheme {
  colorScheme?: ThemeColorScheme
  fontScheme?: ThemeFontScheme
  formatScheme?: ThemeFormatScheme
  objectDefaults?: ThemeObjectDefaults
  themeFamily?: ThemeFamily
}

export function parseTheme(element: Element, xml: XmlParser): DmlTheme {
  const theme: DmlTheme = {}
  for (const scheme of xml.elements(xml.element(element, 'themeElements'))) {
    if (scheme.localName === 'clrScheme') theme.colorScheme = parseColorScheme(scheme, xml)
    else if (scheme.localName === 'fontScheme') theme.fontScheme = parseFontScheme(scheme, xml)
    else if (scheme.localName === 'fmtScheme') theme.formatScheme = parseFormatScheme(scheme, xml)
  }
  const defaults = xml.element(element, 'objectDefaults')
  theme.objectDefaults = {
    shape: xml.element(defaults, 'spDef'),
    line: xml.element(defaults, 'lnDef'),
    text: xml.element(defaults, 'txDef'),
  }
  const family = xml
    .elements(xml.element(element, 'extLst'))
    .map((extension) => xml.element(extension, 'themeFamily'))
    .find((candidate) => candidate !== undefined)
  if (family) {
    theme.themeFamily = { name: xml.attr(family, 'name'), id: xml.attr(family, 'id'), vid: xml.attr(family, 'vid') }
  }
  return theme
}

export function parseColorScheme(element: Element, xml: XmlParser): ThemeColorScheme {
  const colors: Record<string, string> = {}
  for (const slot of xml.elements(element)) {
    const color = xml.elementAttr(slot, 'srgbClr', 'val') ?? xml.elementAttr(slot, 'sysClr', 'lastClr')
    if (color) colors[slot.localName] = color
  }
  return { name: xml.attr(element, 'name'), colors }
}

export function parseFontScheme(element: Element, xml: XmlParser): ThemeFontScheme {
  const fonts = (localName: string) => {
    const found = xml.element(element, localName)
    return found && parseFontInfo(found, xml)
  }
  return { name: xml.attr(element, 'name'), majorFont: fonts('majorFont'), minorFont: fonts('minorFont') }
}

/** Reads a `majorFont` or `minorFont` element. */
export function parseFontInfo(element: Element, xml: XmlParser): ThemeFontInfo {
  const supplementalFonts: Record<string, string> = {}
  for (const font of xml.elements(element)) {
    const script = xml.attr(font, 'script')
    const typeface = xml.attr(font, 'typeface')
    if (font.localName === 'font' && script && typeface) supplementalFonts[script] = typeface
  }
  return {
    latinTypeface: xml.elementAttr(element, 'latin', 'typeface'),
    eaTypeface: xml.elementAttr(element, 'ea', 'typeface'),
    csTypeface: xml.elementAttr(element, 'cs', 'typeface'),
    ...(Object.keys(supplementalFonts).length > 0 && { supplementalFonts }),
  }
}

/** The typeface for the first of the scripts that the theme has one for. */
export function firstSupplementalTypeface(font: ThemeFontInfo, scripts: readonly string[]): string | undefined {
  return scripts.map((script) => font.supplementalFonts?.[script]).find((typeface) => typeface !== undefined)
}

export function parseFormatScheme(element: Element, xml: XmlParser): ThemeFormatScheme {
  const styles = (localName: string) => xml.elements(xml.element(element, localName))
  return {
    name: xml.attr(element, 'name'),
    fillStyles: styles('fillStyleLst'),
    lineStyles: styles('lnStyleLst'),
    effectStyles: styles('effectStyleLst'),
    backgroundFillStyles: styles('bgFillStyleLst'),
  }
}

/** A whole theme part: colours, fonts, and the plain styles of shapes that the format demands. */
export function writeTheme(colors: ThemeColorScheme, { majorFont, minorFont }: ThemeFontScheme): string {
  const name = attributeText(colors.name ?? 'Office')
  const slots = Object.entries(colors.colors).map(
    ([slot, color]) => `<a:${slot}><a:srgbClr val="${attributeText(color)}"/></a:${slot}>`,
  )
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
  const line = (width: number) => `<a:ln w="${width}">${fill}<a:prstDash val="solid"/></a:ln>`
  return (
    `<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="${name}"><a:themeElements>` +
    `<a:clrScheme name="${name}">${slots.join('')}</a:clrScheme>` +
    `<a:fontScheme name="${name}">${writeFontInfo('majorFont', majorFont)}${writeFontInfo('minorFont', minorFont)}</a:fontScheme>` +
    `<a:fmtScheme name="${name}"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst>` +
    `<a:lnStyleLst>${line(6350)}${line(12_700)}${line(19_050)}</a:lnStyleLst>` +
    `<a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>` +
    `<a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`
  )
}

function writeFontInfo(element: string, font: ThemeFontInfo = {}): string {
  const face = (name: string, typeface = '') => `<a:${name} typeface="${attributeText(typeface)}"/>`
  const others = Object.entries(font.supplementalFonts ?? {}).map(
    ([script, typeface]) => `<a:font script="${attributeText(script)}" typeface="${attributeText(typeface)}"/>`,
  )
  const faces = face('latin', font.latinTypeface) + face('ea', font.eaTypeface) + face('cs', font.csTypeface)
  return `<a:${element}>${faces}${others.join('')}</a:${element}>`
}
