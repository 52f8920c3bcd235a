import { chartParts, childrenOf, numberIn, plotsOf } from './chart-xml'
import type { SchemeColors } from './drawing-colors'
import { readRenderChart } from './read-render-chart'
import type { RenderChart } from './render-chart'

const PLAIN = /^(?:bar|bar3D|line|line3D|pie|pie3D|doughnut|ofPie|scatter)Chart$/

/** The chart as slides draw it, where the chart canvas can't: other kinds, combined ones and logarithmic axes. */
export function readChartDrawing(root: Node, schemeColors?: SchemeColors): RenderChart | undefined {
  const { plotArea } = chartParts(root)
  const plots = plotsOf(plotArea)
  const isLogarithmic = childrenOf(plotArea, 'valAx').some((axis) => (numberIn(axis, 'logBase') ?? 0) > 1)
  if (plots.length === 1 && PLAIN.test(plots[0]!.localName) && !isLogarithmic) return undefined
  const chart = readRenderChart(root, schemeColors)
  return chart.type === undefined ? undefined : chart
}
