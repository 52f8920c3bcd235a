/*
 * Builds the bytes of a minimal spreadsheet package in memory: a set of XML parts keyed by their
 * path, each encoded and zipped in one go. The parts refer to each other by path, relationship id
 * and index, so a change to one often needs a matching change in another. The theme part comes
 * from a writer that is exported as well and takes nothing but a theme. It also supplies the
 * default font, unless the caller's normal style brings its own.
 */
import { createZipEntry, escapeXml10Attribute, writeZip } from '@/ooxml'
import { type NamedCellStyle, OFFICE_THEME, THEME_COLOR_NAMES, type WorkbookTheme } from '@/spreadsheet/session/model'
import { writeFontContent } from '../styles/font'
import { THEME_COLOR_ELEMENTS } from '../styles/theme'
import { MAIN_NAMESPACE } from './xml-tree'

/**
 * Base of both the "r" namespace and the relationship types, which append a kind such as
 * "/relationships/worksheet".
 */
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006'
const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** The package of a workbook with one empty sheet, in which new workbooks are saved. */
export function createPackage(theme: WorkbookTheme = OFFICE_THEME, normal?: NamedCellStyle): Uint8Array {
  // Without a font in the normal style, cells get the theme's minor font at 11 points. The scheme
  // "minor" ties it to the theme's font slot. It becomes font 0, which the only cell format uses.
  const font = normal?.style.font ?? {
    family: theme.minorFont,
    size: 11,
    colorSource: { theme: 1 },
    scheme: 'minor' as const,
  }
  // Keys are paths inside the zip, without the leading slash that PartName has in the content
  // types. A part without an Override there counts as plain application/xml, so a new part needs
  // an entry of its own. The sheet's customHeight="1" is what keepsUsualHeight looks for, so rows
  // of such sheets get explicit heights when their texts need more than 21 points. The two fills
  // stay in this order because the format reserves the first two indexes for them.
  const parts: Record<string, string> = {
    '[Content_Types].xml':
      `<Types xmlns="${PACKAGE}/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      '<Default Extension="xml" ContentType="application/xml"/>' +
      `<Override PartName="/xl/workbook.xml" ContentType="${TYPES}.sheet.main+xml"/>` +
      `<Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPES}.worksheet+xml"/>` +
      '<Override PartName="/xl/theme/theme1.xml" ContentType="application/vnd.openxmlformats-officedocument.theme+xml"/>' +
      `<Override PartName="/xl/styles.xml" ContentType="${TYPES}.styles+xml"/>` +
      `<Override PartName="/xl/sharedStrings.xml" ContentType="${TYPES}.sharedStrings+xml"/>` +
      '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>' +
      '</Types>',
    '_rels/.rels':
      `<Relationships xmlns="${PACKAGE}/relationships">` +
      `<Relationship Id="rId1" Type="${OFFICE}/relationships/officeDocument" Target="xl/workbook.xml"/>` +
      `<Relationship Id="rId2" Type="${PACKAGE}/relationships/metadata/core-properties" Target="docProps/core.xml"/>` +
      '</Relationships>',
    'docProps/core.xml':
      `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" ` +
      'xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"></cp:coreProperties>',
    'xl/workbook.xml':
      `<workbook xmlns="${MAIN_NAMESPACE}" xmlns:r="${OFFICE}/relationships"><workbookPr/>` +
      '<bookViews><workbookView/></bookViews><sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels':
      `<Relationships xmlns="${PACKAGE}/relationships">` +
      [
        'worksheet worksheets/sheet1.xml',
        'theme theme/theme1.xml',
        'styles styles.xml',
        'sharedStrings sharedStrings.xml',
      ]
        .map((line, index) => {
          // The id comes from the position: "theme theme/theme1.xml" at index 1 becomes rId2. The
          // worksheet has to stay first, since the workbook part names its sheet by rId1. Targets
          // are relative to the xl folder and must not contain spaces, at which the line is split.
          const [kind, target] = line.split(' ')
          return `<Relationship Id="rId${index + 1}" Type="${OFFICE}/relationships/${kind}" Target="${target}"/>`
        })
        .join('') +
      '</Relationships>',
    'xl/worksheets/sheet1.xml':
      `<worksheet xmlns="${MAIN_NAMESPACE}" xmlns:r="${OFFICE}/relationships"><dimension ref="A1"/>` +
      '<sheetViews><sheetView workbookViewId="0"/></sheetViews>' +
      '<sheetFormatPr defaultColWidth="16" defaultRowHeight="21" customHeight="1"/><sheetData/></worksheet>',
    'xl/styles.xml':
      `<styleSheet xmlns="${MAIN_NAMESPACE}"><fonts count="1"><font>${writeFontContent(font)}</font></fonts>` +
      '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>' +
      '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>' +
      '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>' +
      '<cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs>' +
      '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>',
    'xl/sharedStrings.xml': `<sst xmlns="${MAIN_NAMESPACE}"></sst>`,
    'xl/theme/theme1.xml': writeTheme(theme),
  }
  // The XML declaration is put before every part here, so the texts above start at their root
  // element. It promises UTF-8, which is the encoding that TextEncoder produces.
  const encoder = new TextEncoder()
  return writeZip(Object.entries(parts).map(([name, text]) => createZipEntry(name, encoder.encode(HEAD + text))))
}

/** A whole theme part: colours and fonts, and the plain shapes' styles that the format demands. */
export function writeTheme(theme: WorkbookTheme): string {
  // Names and elements are paired by index, so both lists must keep the same order. The slice
  // drops the leading "#", as srgbClr takes bare hex digits: "#4472C4" is written as 4472C4.
  const colors = THEME_COLOR_NAMES.map((name, index) => {
    const element = THEME_COLOR_ELEMENTS[index]
    return `<a:${element}><a:srgbClr val="${theme.colors[name].slice(1)}"/></a:${element}>`
  })
  const font = (slot: 'major' | 'minor', family: string) => {
    // The scheme's own latin entry is set aside, because the family passed in takes its place.
    // What remains after ea and cs are the fonts for single scripts.
    const { ea = '', cs = '', latin: _, ...scripts } = theme.fontScheme?.[slot] ?? {}
    const face = (element: string, typeface: string) => `<a:${element} typeface="${escapeXml10Attribute(typeface)}"/>`
    // Scripts without a typeface are left out, whereas ea and cs are written even when the theme
    // has none, as the format requires these elements.
    const others = Object.entries(scripts).map(([script, typeface]) =>
      typeface ? `<a:font script="${escapeXml10Attribute(script)}" typeface="${escapeXml10Attribute(typeface)}"/>` : '',
    )
    return `<a:${slot}Font>${face('latin', family)}${face('ea', ea)}${face('cs', cs)}${others.join('')}</a:${slot}Font>`
  }
  // phClr is a placeholder: a shape that refers to the style puts its own colour there.
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
  // Widths are in EMU, 12700 to a point, so the three lines below are 0.5, 1 and 1.5 points wide.
  const line = (width: number) => `<a:ln w="${width}">${fill}<a:prstDash val="solid"/></a:ln>`
  const name = escapeXml10Attribute(theme.name)
  // The format asks for at least three entries in each of the style lists, hence the repeats of
  // the same fill and the empty effect.
  return (
    `<a:theme xmlns:a="${DRAWING}" name="${name}"><a:themeElements><a:clrScheme name="${name}">${colors.join('')}</a:clrScheme>` +
    `<a:fontScheme name="${name}">${font('major', theme.majorFont)}${font('minor', theme.minorFont)}</a:fontScheme>` +
    `<a:fmtScheme name="${name}"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst>` +
    `<a:lnStyleLst>${line(6350)}${line(12700)}${line(19050)}</a:lnStyleLst>` +
    `<a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>` +
    `<a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`
  )
}
