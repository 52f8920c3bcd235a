import { attributeText } from './xml/characters'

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
