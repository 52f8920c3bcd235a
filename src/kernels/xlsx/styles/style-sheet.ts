/*
 * Turns the XML of a workbook's styles part into resolved cell styles. The palette and the number
 * codes come first because the other pieces are read with them, and named formats come before cell
 * formats because these look up their style's name. Each cell format goes to the style table as a
 * resolved style, while its raw indices are returned at the same position in `formats`, so that
 * saving can point back to the file's own elements. Rule formats take their own path, since a
 * `dxf` holds its pieces inside instead of indices.
 */
import type {
  CellFont,
  CellStyle,
  HorizontalAlignment,
  NamedCellStyle,
  VerticalAlignment,
} from '@/spreadsheet/session/model'
import type { StyleTable } from '../store'
import { childOf, childrenOf, isOn, numberOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { readBorders } from './border'
import { DEFAULT_INDEXED_COLORS, type Palette } from './color'
import { readFill } from './fill'
import { readFont } from './font'
import { builtInFormat } from './number-format-codes'

/** Which parts of the file a format is made of. */
export interface FormatParts {
  /**
   * This one is a format's number, looked up as a key; the others are zero-based positions in
   * their lists. A missing attribute counts as 0.
   */
  readonly numberFormat: number
  readonly font: number
  readonly fill: number
  readonly border: number
  /**
   * Position in `cellStyleXfs`, not in the list of names.
   */
  readonly named: number
}

/** What was read from the styles part beside the cell formats. */
export interface StyleSheet {
  readonly source: string
  readonly palette: Palette
  /**
   * Runs parallel to the formats appended to the table: the writer takes a table index below this
   * length as one of the file's own.
   */
  readonly formats: readonly FormatParts[]
  readonly namedStyles: readonly NamedCellStyle[]
  /** Index of each named style's format in its own list, by name. */
  readonly namedFormats: ReadonlyMap<string, number>
  /** Formats that rules lay over cells. */
  readonly patches: readonly CellStyle[]
  /** The file's own number formats by their numbers. */
  readonly numberFormats: ReadonlyMap<number, string>
}

const HORIZONTAL: Readonly<Record<string, HorizontalAlignment>> = {
  left: 'left',
  center: 'center',
  right: 'right',
  fill: 'fill',
  justify: 'justify',
  centerContinuous: 'centerContinuous',
  distributed: 'distributed',
}
const VERTICAL: Readonly<Record<string, VerticalAlignment>> = {
  top: 'top',
  center: 'center',
  bottom: 'bottom',
  justify: 'justify',
  distributed: 'distributed',
}

/** Reads the styles part and fills the table with its cell formats. */
export function readStyleSheet(source: string, theme: Palette['theme'], table: StyleTable): StyleSheet {
  const root = parseXmlTree(source)
  const colors = childrenOf(childOf(childOf(root, 'colors'), 'indexedColors'), 'rgbColor')
  // The file's colors replace the defaults by position, and a shorter list leaves the rest as they
  // are. The last six digits count, so `FF1f497d` becomes `#1F497D` without its alpha.
  const indexed = colors.length
    ? DEFAULT_INDEXED_COLORS.map((color, index) =>
        colors[index] ? `#${(colors[index].attributes.rgb ?? '').slice(-6).toUpperCase()}` : color,
      )
    : DEFAULT_INDEXED_COLORS
  const palette: Palette = { theme, indexed }
  const codes = new Map<number, string>()
  for (const { attributes } of childrenOf(childOf(root, 'numFmts'), 'numFmt')) {
    if (attributes.formatCode !== undefined) codes.set(Number(attributes.numFmtId), attributes.formatCode)
  }
  const fonts = childrenOf(childOf(root, 'fonts'), 'font').map((node) => readFont(node, palette))
  const fills = childrenOf(childOf(root, 'fills'), 'fill').map((node) => readFill(node, palette))
  const borders = childrenOf(childOf(root, 'borders'), 'border').map((node) => readBorders(node, palette))

  const readFormat = (node: XmlNode) => {
    const { attributes } = node
    const parts: FormatParts = {
      numberFormat: numberOf(attributes.numFmtId) ?? 0,
      font: numberOf(attributes.fontId) ?? 0,
      fill: numberOf(attributes.fillId) ?? 0,
      border: numberOf(attributes.borderId) ?? 0,
      named: numberOf(attributes.xfId) ?? 0,
    }
    // The file's own code wins over a built-in one of the same number. `General` is left out, so a
    // plain format has no `numberFormat` at all.
    const code = codes.get(parts.numberFormat) ?? builtInFormat(parts.numberFormat)
    const font = fonts[parts.font]
    const border = borders[parts.border]
    const style: CellStyle = {
      ...(code && code !== 'General' ? { numberFormat: code } : {}),
      ...readAlignment(childOf(node, 'alignment')),
      ...(isOn(attributes.quotePrefix) ? { quotePrefix: true } : {}),
      ...(font ? { font } : {}),
      ...fills[parts.fill],
      ...(border ? { borders: border } : {}),
      ...readProtection(childOf(node, 'protection')),
    }
    return { parts, style }
  }

  const namedFormatList = childrenOf(childOf(root, 'cellStyleXfs'), 'xf').map((node) => readFormat(node).style)
  const namedNodes = childrenOf(childOf(root, 'cellStyles'), 'cellStyle')
  const namedFormats = new Map<string, number>()
  const namesByFormat = new Map<number, string>()
  const namedStyles: NamedCellStyle[] = namedNodes.map(({ attributes }) => {
    const name = attributes.name ?? ''
    const format = Number(attributes.xfId)
    namedFormats.set(name, format)
    // Several names can share one format, and then the first stands for it: with A and B both at
    // 3, cells whose `xfId` is 3 are named A, though `namedFormats` lists both.
    if (!namesByFormat.has(format)) namesByFormat.set(format, name)
    return {
      name,
      ...(attributes.builtinId === undefined ? {} : { builtinId: Number(attributes.builtinId) }),
      ...(isOn(attributes.hidden) ? { hidden: true } : {}),
      style: namedFormatList[format] ?? {},
    }
  })

  const formats = childrenOf(childOf(root, 'cellXfs'), 'xf').map((node) => {
    const { parts, style } = readFormat(node)
    // Format 0 is the default, so cells on it carry no name; the writer puts 0 where a style has
    // none.
    const name = parts.named ? namesByFormat.get(parts.named) : undefined
    table.append(name ? { ...style, namedStyle: name } : style)
    return parts
  })
  const patches = childrenOf(childOf(root, 'dxfs'), 'dxf').map((node) => readStylePatch(node, palette, codes))
  return { source, palette, formats, namedStyles, namedFormats, patches, numberFormats: codes }
}

/** Reads a `dxf` element: a format that is laid over others. */
export function readStylePatch(
  node: XmlNode,
  palette: Palette,
  codes: ReadonlyMap<number, string> = new Map(),
): CellStyle {
  const fontNode = childOf(node, 'font')
  const font: CellFont = fontNode ? readPatchFont(fontNode, palette) : {}
  const format = childOf(node, 'numFmt')?.attributes
  // A `dxf` may spell out its code or give just a number, which is sought in the file's list and
  // then among the built-in ones. `General` is kept here, unlike in `readFormat`, so that a patch
  // can undo another number format.
  const code =
    format && (format.formatCode ?? codes.get(Number(format.numFmtId)) ?? builtInFormat(Number(format.numFmtId)))
  const borders = readBorders(childOf(node, 'border'), palette)
  return {
    ...(code ? { numberFormat: code } : {}),
    ...readAlignment(childOf(node, 'alignment')),
    ...(Object.keys(font).length ? { font } : {}),
    ...readFill(childOf(node, 'fill'), palette, true),
    ...(borders ? { borders } : {}),
    ...readProtection(childOf(node, 'protection')),
  }
}

/** A font that is laid over another can switch things off. */
function readPatchFont(node: XmlNode, palette: Palette): CellFont {
  // Presence alone sets the switch to false, and what `readFont` gives is spread over that. A `b`
  // element with `val` 0 thus stays `bold: false` when `readFont` reports nothing for it, instead
  // of being lost.
  const off = (name: string) => childOf(node, name) !== undefined
  return {
    ...(off('b') ? { bold: false } : {}),
    ...(off('i') ? { italic: false } : {}),
    ...(off('strike') ? { strike: false } : {}),
    ...readFont(node, palette),
  }
}

function readAlignment(node: XmlNode | undefined): CellStyle {
  if (!node) return {}
  const { horizontal = '', vertical = '', indent, textRotation, readingOrder } = node.attributes
  // Unknown words, a zero or unreadable indent or angle, and other reading orders leave no key
  // behind.
  return {
    ...(HORIZONTAL[horizontal] ? { horizontalAlignment: HORIZONTAL[horizontal] } : {}),
    ...(VERTICAL[vertical] ? { verticalAlignment: VERTICAL[vertical] } : {}),
    ...(Number(indent) ? { indent: Number(indent) } : {}),
    ...(Number(textRotation) ? { textRotation: Number(textRotation) } : {}),
    ...(isOn(node.attributes.wrapText) ? { wrapText: true } : {}),
    ...(isOn(node.attributes.shrinkToFit) ? { shrinkToFit: true } : {}),
    ...(readingOrder === '1'
      ? { readingOrder: 'leftToRight' }
      : readingOrder === '2'
        ? { readingOrder: 'rightToLeft' }
        : {}),
  }
}

function readProtection(node: XmlNode | undefined): CellStyle {
  if (!node) return {}
  const { locked, hidden } = node.attributes
  // Cells are locked unless told otherwise, so just an explicit off is kept: `locked` 1 alone
  // gives an empty object and no `protection` key.
  const protection = {
    ...(locked === undefined || isOn(locked) ? {} : { locked: false }),
    ...(isOn(hidden) ? { hidden: true } : {}),
  }
  return Object.keys(protection).length ? { protection } : {}
}
