/*
 * Translates fonts between the file's XML and `CellFont`, for the cell formats and for the runs of
 * a text, which differ in the element that names the font. Reading leaves out what the file
 * doesn't state, so a missing field means "not said" rather than "off". Writing keeps that
 * difference for patches, where false is written out and undefined is not.
 */
import type { CellFont } from '@/spreadsheet/session/model'
import { attributeText } from '@/ooxml'
import { childOf, hasSwitch, numberOf, valueOf, type XmlNode } from '../package/xml-tree'
import { type Palette, readColor, writeColor } from './color'

/**
 * `none` maps to false and not to undefined, so the `??` in `readFont` keeps it; a missing or
 * unlisted value falls through to true, a plain single underline.
 */
const UNDERLINES: Readonly<Record<string, CellFont['underline']>> = {
  double: 'double',
  singleAccounting: 'singleAccounting',
  doubleAccounting: 'doubleAccounting',
  none: false,
}

/** Reads a `font` element, or the `rPr` of a text run. */
export function readFont(node: XmlNode, palette: Palette): CellFont {
  const color = readColor(childOf(node, 'color'), palette)
  const underline = childOf(node, 'u')
  const position = valueOf(node, 'vertAlign')
  const scheme = valueOf(node, 'scheme')
  const family = valueOf(node, 'name') ?? valueOf(node, 'rFont')
  const size = numberOf(valueOf(node, 'sz'))
  return {
    ...(family ? { family } : {}),
    ...(size === undefined ? {} : { size }),
    ...(color ? { color: color.color } : {}),
    ...(color?.source ? { colorSource: color.source } : {}),
    ...(hasSwitch(node, 'b') ? { bold: true } : {}),
    ...(hasSwitch(node, 'i') ? { italic: true } : {}),
    ...(hasSwitch(node, 'strike') ? { strike: true } : {}),
    ...(underline ? { underline: UNDERLINES[underline.attributes.val ?? ''] ?? true } : {}),
    ...(position === 'superscript' || position === 'subscript' ? { verticalAlign: position } : {}),
    ...(hasSwitch(node, 'outline') ? { outline: true } : {}),
    ...(hasSwitch(node, 'shadow') ? { shadow: true } : {}),
    ...(scheme === 'major' || scheme === 'minor' ? { scheme } : {}),
  }
}

/**
 * The children of a `font` element, or with `rFont` of a text run's `rPr`. `isPatch` writes what is switched off too,
 * for formats that are laid over others.
 */
export function writeFontContent(font: CellFont, nameElement: 'name' | 'rFont' = 'name', isPatch = false): string {
  // Three cases: true writes the bare element, false in a patch writes it with value 0 to override
  // the format below, and undefined writes nothing, so that the format below shows through.
  const onOff = (name: string, value: boolean | undefined) =>
    value ? `<${name}/>` : isPatch && value === false ? `<${name} val="0"/>` : ''
  const name = font.family ? `<${nameElement} val="${attributeText(font.family)}"/>` : ''
  const { underline } = font
  // The order of the children is fixed; only the font's name moves, first as `rFont` and after the
  // colour as `name`. Bold Calibri of size 11 without a colour gives `b`, `sz`, `name`.
  return (
    (nameElement === 'rFont' ? name : '') +
    onOff('b', font.bold) +
    onOff('i', font.italic) +
    onOff('strike', font.strike) +
    onOff('outline', font.outline) +
    onOff('shadow', font.shadow) +
    (underline
      ? underline === true
        ? '<u/>'
        : `<u val="${underline}"/>`
      : isPatch && underline === false
        ? '<u val="none"/>'
        : '') +
    (font.verticalAlign ? `<vertAlign val="${font.verticalAlign}"/>` : '') +
    (font.size === undefined ? '' : `<sz val="${font.size}"/>`) +
    writeColor('color', font.color, font.colorSource) +
    (nameElement === 'name' ? name : '') +
    (font.scheme ? `<scheme val="${font.scheme}"/>` : '')
  )
}
