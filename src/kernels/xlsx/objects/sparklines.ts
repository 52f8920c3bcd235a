import type { SparklineGroup } from '@/spreadsheet/session/model'
import { type Palette, readColor } from '../styles/color'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, type XmlNode } from '../package/xml-tree'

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

const FLAGS = ['high', 'low', 'first', 'last', 'negative', 'markers'] as const

/** Small charts within cells, which stand in the sheet's extensions. */
export function readSparklines(root: XmlNode, palette: Palette): SparklineGroup[] {
  return [...descendantsOf(childOf(root, 'extLst'), 'x14:sparklineGroup')].map((group, index): SparklineGroup => {
    const { type, displayXAxis, displayEmptyCellsAs, manualMin, manualMax, lineWeight } = group.attributes
    const colors = Object.entries(COLORS).flatMap(([name, element]) => {
      const color = readColor(childOf(group, `x14:${element}`), palette)
      return color ? [[name, color.color]] : []
    })
    const flags = FLAGS.flatMap((name) => (isOn(group.attributes[name]) ? [[name, true]] : []))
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
