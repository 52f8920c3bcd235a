/*
 * Turns the sparkline groups in a worksheet's extension list into records and back into markup.
 * Reading numbers the groups by their position in the file, and writing uses that number to find
 * the group's own element again, so both must search the same tree in the same way. Groups without
 * such an element are built from their record alone.
 */
import type { SparklineGroup } from '@/spreadsheet/session/model'
import { type EditableElement, escapeXml10Text, officeNamespace } from '@/ooxml'
import { type Palette, readColor, writeColor } from '../styles/color'
import { sourceElement } from '../package/write/source-element'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, type XmlNode } from '../package/xml-tree'

/**
 * Keys are the record's colour names, values the element names without prefix; reading and writing
 * share the table.
 */
const COLORS = {
  series: 'colorSeries',
  negative: 'colorNegative',
  axis: 'colorAxis',
  markers: 'colorMarkers',
  first: 'colorFirst',
  last: 'colorLast',
  high: 'colorHigh',
  low: 'colorLow',
} as const

/**
 * Each name is both an attribute of the group and a field of the record.
 */
const FLAGS = ['high', 'low', 'first', 'last', 'negative', 'markers'] as const

/** Small charts within cells, which stand in the sheet's extensions. */
export function readSparklines(root: XmlNode, palette: Palette): SparklineGroup[] {
  return [...descendantsOf(childOf(root, 'extLst'), 'x14:sparklineGroup')].map((group, index): SparklineGroup => {
    const { type, displayXAxis, displayEmptyCellsAs, manualMin, manualMax, lineWeight } = group.attributes
    // A colour with a source gives two entries, such as `series` and `seriesSource`; one that
    // can't be read gives none.
    const colors = Object.entries(COLORS).flatMap(([name, element]) => {
      const color = readColor(childOf(group, `x14:${element}`), palette)
      if (!color) return []
      return [[name, color.color], ...(color.source ? [[`${name}Source`, color.source]] : [])]
    })
    const flags = FLAGS.flatMap((name) => (isOn(group.attributes[name]) ? [[name, true]] : []))
    // A missing formula or place becomes an empty text, so the sparkline still counts.
    const sparklines = childrenOf(childOf(group, 'x14:sparklines'), 'x14:sparkline').map((line) => ({
      source: childOf(line, 'xm:f')?.text ?? '',
      location: childOf(line, 'xm:sqref')?.text ?? '',
    }))
    return {
      id: `sparklines-${index + 1}`,
      type: type === 'column' || type === 'stacked' ? type : 'line',
      sparklines,
      colors: Object.fromEntries(colors),
      ...Object.fromEntries(flags),
      ...(isOn(displayXAxis) ? { displayAxis: true } : {}),
      displayEmptyCellsAs:
        displayEmptyCellsAs === 'gap' || displayEmptyCellsAs === 'span' ? displayEmptyCellsAs : 'zero',
      ...(numberOf(manualMin) === undefined ? {} : { manualMin: Number(manualMin) }),
      ...(numberOf(manualMax) === undefined ? {} : { manualMax: Number(manualMax) }),
      ...(numberOf(lineWeight) === undefined ? {} : { lineWeight: Number(lineWeight) }),
    }
  })
}

const X14 = officeNamespace('x14')
const XM = officeNamespace('xm')

export const SPARKLINES_EXTENSION = '{05C60535-1F16-4fd2-B633-F4F36F0B64E0}'

/** The element of all groups. What the file says of a group stays, but for its cells. */
export function writeSparklines(text: string, root: XmlNode, groups: readonly SparklineGroup[]): string {
  const nodes = [...descendantsOf(childOf(root, 'extLst'), 'x14:sparklineGroup')]
  const written = groups.map((group) => {
    // `sparklines-3` takes the third node. An id of another form gives NaN, which finds no node,
    // and the group is written as a new one.
    const node = nodes[Number(/^sparklines-(\d+)$/.exec(group.id)?.[1]) - 1]
    const lines = group.sparklines.map(
      ({ source, location }) =>
        `<x14:sparkline><xm:f>${escapeXml10Text(source)}</xm:f><xm:sqref>${location}</xm:sqref></x14:sparkline>`,
    )
    const element = node ? sourceElement(text, node, 'x14:sparklineGroup') : newGroup(group)
    return String(element.setMarkup('x14:sparklines', `<x14:sparklines>${lines.join('')}</x14:sparklines>`))
  })
  // Without groups there is no wrapper element either.
  if (!written.length) return ''
  // Both prefixes are declared here because the groups inside use them.
  return `<x14:sparklineGroups xmlns:x14="${X14}" xmlns:xm="${XM}">${written.join('')}</x14:sparklineGroups>`
}

/**
 * Leaves out the type `line`, which reading assumes when there is none. The cells are added by the
 * caller.
 */
function newGroup(group: SparklineGroup): EditableElement {
  const element = sourceElement('', undefined, 'x14:sparklineGroup')
    .set('manualMax', group.manualMax)
    .set('manualMin', group.manualMin)
    .set('lineWeight', group.lineWeight)
    .set('type', group.type === 'line' ? undefined : group.type)
    .set('displayEmptyCellsAs', group.displayEmptyCellsAs)
  for (const name of FLAGS) if (group[name]) element.set(name, true)
  if (group.displayAxis) element.set('displayXAxis', true)
  // A manual bound counts only with the axis type `custom`. Comparing with undefined lets a bound
  // of 0 through.
  if (group.manualMin !== undefined) element.set('minAxisType', 'custom')
  if (group.manualMax !== undefined) element.set('maxAxisType', 'custom')
  for (const name of Object.keys(COLORS) as (keyof typeof COLORS)[]) {
    const tag = `x14:${COLORS[name]}`
    const color = group.colors[name]
    if (color) element.setMarkup(tag, writeColor(tag, color, group.colors[`${name}Source`]))
  }
  return element
}
