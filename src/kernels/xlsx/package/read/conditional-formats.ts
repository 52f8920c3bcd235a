/*
 * Builds one list of conditional formats from two places in a worksheet's XML: its
 * `conditionalFormatting` blocks and the `x14` rules under `extLst`. Extension rules play two
 * parts: some only add data bar details to a main rule that names their id, others are rules of
 * their own. Both kinds of rule go through `readRule`, whose prefix selects the element names for
 * colour scales, data bars and icon sets. The result is ordered by priority.
 */
import type { CellStyle, ConditionalFormat, ScalePoint } from '@/spreadsheet/session/model'
import { type Palette, readColor } from '../../styles/color'
import { readStylePatch } from '../../styles/style-sheet'
import { isOperator } from './data-validations'
import { areaName, parseAreas } from '../references'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, type XmlNode } from '../xml-tree'

/** Reads the rules of the sheet itself and those of its newer extension. Ids follow the file: its numbers and GUIDs. */
export function readConditionalFormats(
  root: XmlNode,
  patches: readonly CellStyle[],
  palette: Palette,
): ConditionalFormat[] {
  const rules: ConditionalFormat[] = []
  // Extension rules are indexed by id before the main rules are read, because `readCompletion`
  // looks them up while each main rule is built. If an id occurs twice, the later node wins.
  const completions = new Map(
    [...descendantsOf(childOf(root, 'extLst'), 'x14:cfRule')].map((node) => [node.attributes.id, node]),
  )
  childrenOf(root, 'conditionalFormatting').forEach((block, blockIndex) => {
    const ranges = parseAreas(block.attributes.sqref ?? '').map(areaName)
    childrenOf(block, 'cfRule').forEach((node, index) => {
      // A rule without `dxfId` looks up index -1, which finds nothing, so it gets no `style`.
      const patch = patches[numberOf(node.attributes.dxfId) ?? -1]
      const formulas = childrenOf(node, 'formula').map((formula) => formula.text)
      // The order of the spreads matters: the completion comes after `readRule`, so its `min` and
      // `max` replace those of the main rule. The second rule of the first block gets the id
      // `cf-1-2`.
      rules.push({
        id: `cf-${blockIndex + 1}-${index + 1}`,
        ranges,
        ...readRule(node, formulas, palette, ''),
        ...readCompletion(node, completions, palette),
        ...(patch ? { style: patch } : {}),
      })
    })
  })
  for (const block of descendantsOf(childOf(root, 'extLst'), 'x14:conditionalFormatting')) {
    // Here the ranges are the text of a child element, where the main rules have them in an
    // attribute.
    const ranges = parseAreas(childOf(block, 'xm:sqref')?.text ?? '').map(areaName)
    for (const node of childrenOf(block, 'x14:cfRule')) {
      // A rule without ranges or priority completes one of the sheet's own.
      if (!ranges.length || (node.attributes.priority === undefined && node.attributes.type === 'dataBar')) continue
      const formulas = childrenOf(node, 'xm:f').map((formula) => formula.text)
      // An extension rule carries its style inside itself instead of pointing into `patches`.
      const patch = childOf(node, 'x14:dxf')
      rules.push({
        id: node.attributes.id ?? `x14-${rules.length + 1}`,
        x14: true,
        ranges,
        ...readRule(node, formulas, palette, 'x14:'),
        ...(patch ? { style: readStylePatch(patch, palette) } : {}),
      })
    }
  }
  // Sorting is stable, so rules of equal priority keep their reading order, the sheet's own before
  // the extension's. A rule without a priority counts as 0.
  return rules.sort((one, other) => one.priority - other.priority)
}

function readRule(
  node: XmlNode,
  formulas: readonly string[],
  palette: Palette,
  prefix: string,
): Omit<ConditionalFormat, 'id' | 'ranges'> {
  const { attributes } = node
  const type = attributes.type ?? 'expression'
  const base = {
    type,
    priority: numberOf(attributes.priority) ?? 0,
    ...(isOn(attributes.stopIfTrue) ? { stopIfTrue: true } : {}),
  }
  switch (type) {
    // An unknown operator is left out rather than passed on. The second formula is there only if
    // the file has one, as for a range between two values.
    case 'cellIs':
      return {
        ...base,
        ...(isOperator(attributes.operator) ? { operator: attributes.operator } : {}),
        ...(formulas[0] === undefined ? {} : { formula1: formulas[0] }),
        ...(formulas[1] === undefined ? {} : { formula2: formulas[1] }),
      }
    case 'expression':
      return { ...base, formula: formulas[0] ?? '' }
    case 'top10':
      return {
        ...base,
        rank: numberOf(attributes.rank) ?? 10,
        percent: isOn(attributes.percent),
        bottom: isOn(attributes.bottom),
      }
    // `aboveAverage` counts as on when it is absent, so `below` is true only if the file turns it
    // off. A `stdDev` of 0 is left out just like a missing one.
    case 'aboveAverage':
      return {
        ...base,
        below: !isOn(attributes.aboveAverage, true),
        equalAverage: isOn(attributes.equalAverage),
        ...(numberOf(attributes.stdDev) ? { stdDev: Number(attributes.stdDev) } : {}),
      }
    case 'timePeriod':
      return { ...base, period: attributes.timePeriod ?? 'today', ...(formulas.length ? { formulas } : {}) }
    case 'colorScale':
      return { ...base, stops: readColorStops(childOf(node, `${prefix}colorScale`), prefix, palette) }
    case 'dataBar':
      return { ...base, ...readDataBar(childOf(node, `${prefix}dataBar`), prefix, palette) }
    case 'iconSet':
      return { ...base, ...readIconSet(childOf(node, `${prefix}iconSet`), prefix) }
    // Types without a case of their own keep their name, text and formulas, so that their content
    // isn't lost.
    default:
      return {
        ...base,
        ...(attributes.text === undefined ? {} : { text: attributes.text }),
        ...(formulas.length ? { formulas } : {}),
      }
  }
}

/**
 * A point's value is in `val` or in an `xm:f` child. "50" becomes the number 50, while a value
 * that is no number stays text. `gte` is set only if the file has it, which keeps "not given"
 * apart from "off".
 */
function readPoints(node: XmlNode | undefined, prefix: string): ScalePoint[] {
  return childrenOf(node, `${prefix}cfvo`).map((point) => {
    const value = point.attributes.val ?? childOf(point, 'xm:f')?.text
    return {
      type: point.attributes.type ?? 'num',
      ...(value === undefined ? {} : { value: numberOf(value) ?? value }),
      ...(point.attributes.gte === undefined ? {} : { gte: isOn(point.attributes.gte) }),
    }
  })
}

/**
 * The file lists points and colours separately, and they belong together by position: the third
 * point takes the third colour. A point without a readable colour becomes white.
 */
function readColorStops(node: XmlNode | undefined, prefix: string, palette: Palette): ScalePoint[] {
  const colors = childrenOf(node, `${prefix}color`)
  return readPoints(node, prefix).map((point, index) => ({
    ...point,
    color: readColor(colors[index], palette)?.color ?? '#FFFFFF',
  }))
}

/** What the extension says of a data bar's look, in the order that the format wants. */
export const BAR_ATTRIBUTES = [
  'minLength',
  'maxLength',
  'border',
  'gradient',
  'direction',
  'negativeBarColorSameAsPositive',
  'negativeBarBorderColorSameAsPositive',
  'axisPosition',
] as const
export const BAR_COLORS = ['borderColor', 'negativeFillColor', 'negativeBorderColor', 'axisColor'] as const

/**
 * Attributes stay the strings that the file has, and colours are resolved through the palette.
 * What is absent gets no entry, so no default is mistaken for a written value.
 */
function readBarLook(node: XmlNode, palette: Palette): Record<string, string> {
  const look = [
    ...BAR_ATTRIBUTES.map((name) => [name, node.attributes[name]] as const),
    ...BAR_COLORS.map((name) => [name, readColor(childOf(node, `x14:${name}`), palette)?.color] as const),
  ]
  // The colour for negative numbers is the rule's own.
  return Object.fromEntries(
    look.flatMap(([name, value]) => (value === undefined || name === 'negativeFillColor' ? [] : [[name, value]])),
  )
}

function readDataBar(node: XmlNode | undefined, prefix: string, palette: Palette): Partial<ConditionalFormat> {
  // The first point is where the bar begins and the second where it ends; further ones are
  // ignored.
  const [min, max] = readPoints(node, prefix)
  // The bar's colour has another element name in the extension, so the prefix alone wouldn't find
  // it.
  const color = readColor(childOf(node, prefix ? 'x14:fillColor' : 'color'), palette)
  const negative = readColor(childOf(node, 'x14:negativeFillColor'), palette)
  return {
    ...(min ? { min } : {}),
    ...(max ? { max } : {}),
    color: color?.color ?? '#638EC6',
    ...(negative ? { negativeColor: negative.color } : {}),
    ...(node && prefix ? { barLook: readBarLook(node, palette) } : {}),
    showValue: isOn(node?.attributes.showValue, true),
  }
}

/** Where the bars of a sheet's own rule begin and end, when only the extension can say it. */
function readCompletion(
  node: XmlNode,
  completions: ReadonlyMap<string | undefined, XmlNode>,
  palette: Palette,
): Partial<ConditionalFormat> {
  // The main rule names its completion in an `x14:id` somewhere below it. Other types than data
  // bars are not looked up at all.
  const [id] = node.attributes.type === 'dataBar' ? descendantsOf(node, 'x14:id') : []
  const completion = id && childOf(completions.get(id.text), 'x14:dataBar')
  if (!completion) return {}
  // `color` and `showValue` are left behind on purpose: `readDataBar` fills them with defaults, so
  // an extension bar without a fill colour would overwrite the main rule's colour with `#638EC6`.
  const { min, max, negativeColor, barLook } = readDataBar(completion, 'x14:', palette)
  return { ...(min && { min }), ...(max && { max }), ...(negativeColor && { negativeColor }), barLook }
}

function readIconSet(node: XmlNode | undefined, prefix: string): Partial<ConditionalFormat> {
  const { iconSet = '3TrafficLights1', reverse, showValue } = node?.attributes ?? {}
  // Each icon may come from another set than the rule's; without one of its own it takes the
  // rule's. `icons` is left out when no icon is listed singly.
  const icons = childrenOf(node, 'x14:cfIcon').map(({ attributes }) => ({
    set: attributes.iconSet ?? iconSet,
    icon: numberOf(attributes.iconId) ?? 0,
  }))
  return {
    ...(icons.length > 0 && { icons }),
    name: iconSet,
    thresholds: readPoints(node, prefix),
    reverse: isOn(reverse),
    showValue: isOn(showValue, true),
  }
}
