/*
 * Builds the package in which a new workbook is saved: a workbook part with one empty sheet, a
 * theme, styles and an empty list of shared texts. The theme given by the caller supplies the
 * colours and, unless the normal style brings a font, the default font too. The parts are plain
 * markup, which `createOfficePackage` joins into the bytes of the file.
 */
import { createOfficePackage, officeNamespace, type ThemeFontInfo, writeTheme } from '@/ooxml'
import {
  type CellFont,
  type NamedCellStyle,
  OFFICE_THEME,
  THEME_COLOR_NAMES,
  type WorkbookTheme,
} from '@/spreadsheet/session/model'
import { writeFontContent } from '../../styles/font'
import { THEME_COLOR_ELEMENTS } from '../../styles/theme'
import { MAIN_NAMESPACE } from '../xml-tree'

const RELATIONSHIPS = officeNamespace('r')
/**
 * Common stem of the content types, to which the parts add endings such as `.styles+xml`.
 */
const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

export const STYLES_TYPE = `${TYPES}.styles+xml`

/** The styles part of a workbook without any but the usual look. */
export const plainStyles = (font: CellFont): string =>
  `<styleSheet xmlns="${MAIN_NAMESPACE}"><fonts count="1"><font>${writeFontContent(font)}</font></fonts>` +
  '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>' +
  '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>' +
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>' +
  '<cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs>' +
  '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>'

/** The package of a workbook with one empty sheet, in which new workbooks are saved. */
export function createPackage(theme: WorkbookTheme = OFFICE_THEME, normal?: NamedCellStyle): Uint8Array {
  // A normal style without a font falls back as well. The fallback is tied to the theme by its
  // colour and its `minor` scheme, not just by the family name.
  const font = normal?.style.font ?? {
    family: theme.minorFont,
    size: 11,
    colorSource: { theme: 1 },
    scheme: 'minor' as const,
  }
  // The sheet is found through `rId1`, so that relationship must lead to the worksheet part, which
  // comes first in the list below.
  const workbook = {
    path: 'xl/workbook.xml',
    type: `${TYPES}.sheet.main+xml`,
    text:
      `<workbook xmlns="${MAIN_NAMESPACE}" xmlns:r="${RELATIONSHIPS}"><workbookPr/>` +
      '<bookViews><workbookView/></bookViews><sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>',
  }
  return createOfficePackage(workbook, [
    {
      path: 'xl/worksheets/sheet1.xml',
      kind: 'worksheet',
      type: `${TYPES}.worksheet+xml`,
      text:
        `<worksheet xmlns="${MAIN_NAMESPACE}" xmlns:r="${RELATIONSHIPS}"><dimension ref="A1"/>` +
        '<sheetViews><sheetView workbookViewId="0"/></sheetViews>' +
        '<sheetFormatPr defaultColWidth="16" defaultRowHeight="21" customHeight="1"/><sheetData/></worksheet>',
    },
    {
      path: 'xl/theme/theme1.xml',
      kind: 'theme',
      type: 'application/vnd.openxmlformats-officedocument.theme+xml',
      text: themeOf(theme),
    },
    {
      path: 'xl/styles.xml',
      kind: 'styles',
      type: STYLES_TYPE,
      text: plainStyles(font),
    },
    {
      path: 'xl/sharedStrings.xml',
      kind: 'sharedStrings',
      type: `${TYPES}.sharedStrings+xml`,
      text: `<sst xmlns="${MAIN_NAMESPACE}"></sst>`,
    },
  ])
}

/** A workbook's theme as a whole part. */
export function themeOf({ name, colors, fontScheme, majorFont, minorFont }: WorkbookTheme): string {
  // Names and elements are paired by position, so both lists must keep the same order. Cutting the
  // first character turns "#4472C4" into "4472C4".
  const slots = THEME_COLOR_NAMES.map((slot, index) => [THEME_COLOR_ELEMENTS[index]!, colors[slot].slice(1)])
  const fontOf = (slot: 'major' | 'minor', latinTypeface: string): ThemeFontInfo => {
    // What is left after `ea`, `cs` and `latin` are taken out are fonts by script. The `latin`
    // entry is dropped because the typeface passed in takes its place.
    const { ea, cs, latin: _, ...scripts } = fontScheme?.[slot] ?? {}
    // Scripts with an empty typeface are left out. A theme without a font scheme ends up with its
    // Latin typeface alone.
    const named = Object.entries(scripts).filter((entry): entry is [string, string] => !!entry[1])
    return { latinTypeface, eaTypeface: ea, csTypeface: cs, supplementalFonts: Object.fromEntries(named) }
  }
  return writeTheme(
    { name, colors: Object.fromEntries(slots) as Record<string, string> },
    { majorFont: fontOf('major', majorFont), minorFont: fontOf('minor', minorFont) },
  )
}
