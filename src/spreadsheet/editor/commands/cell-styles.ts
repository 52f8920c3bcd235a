/*
 * Builds the catalogue of cell styles that come with the editor and turns a chosen style name into
 * the actions that apply it. The catalogue is worked out once on load, and both the list that is
 * offered and the apply step read it. Names are compared without regard to case, and a style of
 * the workbook wins over a built-in one of the same name. The yuan sign in built-in currency
 * formats is swapped only in copies on the way out, so the shared catalogue keeps it. A separate
 * function turns a style into CSS values for a list entry.
 */
import type { PreviewStyle } from '@/ui/menu'
import {
  type CellBorder,
  type CellStyle,
  type NamedCellStyle,
  type SpreadsheetAction,
  type WorkbookState,
} from '../../session'
import { accountingCode } from './format-commands'

const line = (style: string, color: string): CellBorder => ({ style, color }) as CellBorder
/**
 * The four sides share one edge object, so changing one side in place would change the others,
 * too.
 */
const box = (style: string, color: string) => {
  const edge = line(style, color)
  return { top: edge, right: edge, bottom: edge, left: edge }
}
/**
 * Without an edge, as for Heading 4, `borders` is left out altogether and not set to undefined.
 */
const heading = (size: number, edge?: CellBorder): CellStyle => ({
  font: { size, bold: true, color: '#0E2841' },
  ...(edge ? { borders: { bottom: edge } } : {}),
})

/** Styles that every workbook offers. They take the font of the workbook's normal cells where they name none. */
const STYLES: readonly (readonly [name: string, builtinId: number, style: CellStyle])[] = [
  ['Normal', 0, {}],
  ['Title', 15, { font: { family: 'Aptos Display', size: 18, color: '#0E2841' } }],
  ['Heading 1', 16, heading(15, line('thick', '#156082'))],
  ['Heading 2', 17, heading(13, line('thick', '#8AAFC0'))],
  ['Heading 3', 18, heading(11, line('medium', '#73A0B4'))],
  ['Heading 4', 19, heading(11)],
  ['Good', 26, { font: { color: '#006100' }, fill: '#C6EFCE' }],
  ['Bad', 27, { font: { color: '#9C0006' }, fill: '#FFC7CE' }],
  ['Neutral', 28, { font: { color: '#9C5700' }, fill: '#FFEB9C' }],
  ['Input', 20, { font: { color: '#3F3F76' }, fill: '#FFCC99', borders: box('thin', '#7F7F7F') }],
  ['Output', 21, { font: { color: '#3F3F3F', bold: true }, fill: '#F2F2F2', borders: box('thin', '#3F3F3F') }],
  ['Calculation', 22, { font: { color: '#FA7D00', bold: true }, fill: '#F2F2F2', borders: box('thin', '#7F7F7F') }],
  ['Check Cell', 23, { font: { color: '#FFFFFF', bold: true }, fill: '#A5A5A5', borders: box('double', '#3F3F3F') }],
  ['Linked Cell', 24, { font: { color: '#FA7D00' }, borders: { bottom: line('double', '#FF8001') } }],
  ['Total', 25, { font: { bold: true }, borders: { top: line('thin', '#156082'), bottom: line('double', '#156082') } }],
  ['Note', 10, { fill: '#FFFFCC', borders: box('thin', '#B2B2B2') }],
  ['Warning Text', 11, { font: { color: '#FF0000' } }],
  ['Explanatory Text', 53, { font: { color: '#7F7F7F', italic: true } }],
  ['Percent', 5, { numberFormat: '0%' }],
  ['Comma', 3, { numberFormat: accountingCode('') }],
  ['Comma [0]', 6, { numberFormat: accountingCode('', 0) }],
  ['Currency', 4, { numberFormat: accountingCode('¥') }],
  ['Currency [0]', 7, { numberFormat: accountingCode('¥', 0) }],
]

/** The colour of each accent, and its tints of 20, 40 and 60 percent. */
const ACCENTS = [
  ['#156082', '#D0DFE6', '#A1BFCD', '#73A0B4'],
  ['#E97132', '#FBE3D6', '#F6C6AD', '#F2AA84'],
  ['#196B24', '#D1E1D3', '#A3C4A7', '#75A67C'],
  ['#0F9ED5', '#CFECF7', '#9FD8EE', '#6FC5E6'],
  ['#A02B93', '#ECD5E9', '#D9AAD4', '#C680BE'],
  ['#4EA72E', '#DCEDD5', '#B8DCAB', '#95CA82'],
] as const

/**
 * Every accent takes four ids in a row: Accent1 has 29 and its tints 30 to 32, Accent2 begins at
 * 33, and the last tint of Accent6 has 30 + 4 * 5 + 2 = 52. With 23 plain styles and 6 * 4
 * accents, the list holds 47.
 */
export const BUILTIN_CELL_STYLES: readonly NamedCellStyle[] = [
  ...STYLES.map(([name, builtinId, style]) => ({ name, builtinId, style })),
  ...ACCENTS.flatMap(([color, ...tints], index) => [
    { name: `Accent${index + 1}`, builtinId: 29 + 4 * index, style: { font: { color: '#FFFFFF' }, fill: color } },
    ...tints.map((fill, step) => ({
      name: `${20 * (step + 1)}% - Accent${index + 1}`,
      builtinId: 30 + 4 * index + step,
      style: { fill },
    })),
  ]),
]

const keyOf = ({ name }: { readonly name: string }) => name.toLowerCase()

/** The built-in styles and the workbook's own, which take the place of those that they are named like. */
export function offeredCellStyles(own: readonly NamedCellStyle[], locale = 'zh'): readonly NamedCellStyle[] {
  const builtIn = BUILTIN_CELL_STYLES.map((style) => localized(style, locale))
  // A Map keeps the place of a key's first entry and the value of its last. An own `heading 1`
  // therefore stands where the built-in one stood, and new names follow at the end. This needs the
  // own styles to come second.
  const merged = new Map([...builtIn, ...own].map((style) => [keyOf(style), style]))
  // Hidden styles go only after the merge, so that a hidden `Good` of the workbook takes the
  // built-in one out of the list as well.
  return [...merged.values()].filter(({ hidden }) => !hidden)
}

/** The built-in currency styles with the sign that goes with a language. */
function localized({ style, ...named }: NamedCellStyle, locale: string): NamedCellStyle {
  const { numberFormat } = style
  // Both callers pass built-in styles only, so a `¥` in a style of the workbook's own is never
  // replaced.
  if (!numberFormat?.includes('¥') || locale.startsWith('zh')) return { ...named, style }
  return { ...named, style: { ...style, numberFormat: numberFormat.replaceAll('¥', '$') } }
}

/** Formats the ranges with a style. A built-in one joins the workbook when it is first used. */
export function applyCellStyleActions(
  { cellStyles }: Pick<WorkbookState, 'cellStyles'>,
  sheet: string,
  ranges: readonly string[],
  name: string,
  locale = 'zh',
): SpreadsheetAction[] {
  const matches = (style: NamedCellStyle) => keyOf(style) === name.toLowerCase()
  // Hidden styles of the workbook are found here, too, and keep the built-in one from being added
  // over them.
  const own = cellStyles.find(matches)
  const style = own ?? BUILTIN_CELL_STYLES.find(matches)
  if (!style) return []
  // The upsert comes first, so that the style exists by the time a range refers to it. Ranges get
  // the name as the style spells it: `title` is applied as `Title`.
  return [
    ...(own ? [] : [{ type: 'cellStyle.upsert', style: localized(style, locale) } as const]),
    ...ranges.map(
      (range) => ({ type: 'range.cellStyle.apply', sheet, range, name: style.name, onlyShown: true }) as const,
    ),
  ]
}

/** How a style looks in a list. */
export function cellStylePreview({ font = {}, fill }: CellStyle): PreviewStyle {
  const { family, bold, italic, underline, strike, color } = font
  // Quotation marks and backslashes are cut from the family, because they would end or escape the
  // quoted CSS name. A fill that is no plain colour text is shown as white.
  return {
    fontFamily: `${family ? `"${family.replaceAll(/["\\]/g, '')}", ` : ''}Aptos, "Segoe UI", sans-serif`,
    fontWeight: bold ? 700 : 400,
    fontStyle: italic ? 'italic' : 'normal',
    textDecoration: [underline && 'underline', strike && 'line-through'].filter(Boolean).join(' ') || 'none',
    color: color ?? '#242424',
    backgroundColor: typeof fill === 'string' ? fill : '#FFFFFF',
  }
}
