/*
 * Turns a colour definition into the appearance fields that drawing needs. Colour elements are
 * collected from the lists of its style labels, resolved against the theme in the options, and
 * gathered both as one main palette and as maps by label. Attributes that the root carries itself
 * win over what the lists say.
 */
import { xmlChildren, type XmlElement } from '@/ooxml'
import { attributeOf, findAll, ownAttributeOf, present } from '../model/diagram-xml'
import type { DrawingmlSmartArtAppearance, StyleColors } from './appearance'
import {
  type DrawingmlColorOptions,
  normalizeDiagramColor,
  resolveDrawingmlColorElement,
  transparencyOf,
} from './color-element'

/** The id at the end of a built-in definition's name. */
export const definitionIdOf = (root: XmlElement) => attributeOf(root, 'uniqueId')?.split('/').at(-1) || undefined

/** Those that name their digits stand before those of the theme. */
const colorElements = (lists: readonly XmlElement[]) =>
  lists.flatMap((list) => [...findAll(list, 'a:srgbClr'), ...findAll(list, 'a:schemeClr')])

/** Reads the colours of a `colorsDef`. */
export function parseDrawingmlDiagramColors(
  root: XmlElement,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArtAppearance {
  // Elements that don't resolve to a colour drop out, so results may be shorter than the input.
  const resolve = (elements: readonly XmlElement[]) =>
    elements.flatMap((element) => resolveDrawingmlColorElement(element, options) ?? [])
  const labels = findAll(root, 'dgm:styleLbl')
  const main = labels.find((label) => attributeOf(label, 'name') === 'node1') ?? labels[0]
  const fills = findAll(main ?? root, 'dgm:fillClrLst')
  // A label without fills gives an empty palette. The whole root is searched just when there are
  // no labels and no fill lists.
  const palette = colorElements(fills.length > 0 || main ? fills : [root])
  // Compares resolved digits, so a theme colour and a literal one that look alike count once. The
  // maps by label keep such repeats.
  const colors = [...new Set(resolve(palette))]
  const own = (ownAttributeOf(root, 'colors') ?? '').split(',').flatMap((color) => normalizeDiagramColor(color) ?? [])

  const byLabel = (list: string): StyleColors | undefined => {
    const entries = labels.flatMap((label): [string, string[]][] => {
      const name = attributeOf(label, 'name')
      const found = resolve(colorElements(xmlChildren(label, list)))
      return name && found.length > 0 ? [[name, found]] : []
    })
    return entries.length > 0 ? Object.fromEntries(entries) : undefined
  }
  // Empty text counts as unset, since Number('') would be 0.
  const ownNumber = (name: string) => {
    const text = ownAttributeOf(root, name)
    return text && Number.isFinite(Number(text)) ? Number(text) : undefined
  }
  // Absent stays undefined, apart from an explicit false.
  const ownFlag = (name: string) => {
    const text = ownAttributeOf(root, name)
    return text === undefined ? undefined : /^(?:1|true)$/.test(text)
  }
  // A range is what the standard takes for granted where nothing is said.
  const ranges = labels.flatMap((one) => {
    const list = xmlChildren(one, 'dgm:fillClrLst')[0]
    const name = attributeOf(one, 'name')
    // One colour makes no range, and a method such as "repeat" rules it out.
    return list && name && list.children.length > 1 && (attributeOf(list, 'meth') ?? 'span') === 'span' ? [name] : []
  })
  // The root's own colours replace the palette as a whole; the two are not merged.
  const chosen = own.length > 0 ? own : colors
  // An own transparency of 0 still wins over the palette's, as ?? passes over undefined but not 0.
  // The palette's counts even where own colours replaced it.
  return present({
    colorDefinitionId: definitionIdOf(root),
    colors: chosen.length > 0 ? chosen : undefined,
    styleFills: byLabel('dgm:fillClrLst'),
    styleLines: byLabel('dgm:linClrLst'),
    styleTextFills: byLabel('dgm:txFillClrLst'),
    rangeLabels: ranges.length > 0 ? ranges : undefined,
    textColor:
      normalizeDiagramColor(ownAttributeOf(root, 'textColor')) ??
      resolve(colorElements(xmlChildren(main, 'dgm:txFillClrLst').slice(0, 1)))[0],
    connectionColor:
      normalizeDiagramColor(ownAttributeOf(root, 'connectionColor')) ??
      resolve(colorElements(findAll(root, 'dgm:linClrLst').slice(0, 1)))[0],
    fontFamily: ownAttributeOf(root, 'fontFamily'),
    fontSize: ownNumber('fontSize'),
    minimumFontSize: ownNumber('minimumFontSize'),
    textAutoFit: ownFlag('textAutoFit'),
    lineWidth: ownNumber('lineWidth'),
    shadow: ownFlag('shadow'),
    transparency: ownNumber('transparency') ?? transparencyOf(palette),
  })
}
