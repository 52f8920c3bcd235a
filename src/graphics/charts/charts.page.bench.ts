/*
 * Measures drawing a large line chart and laying it out in a page. The series and the chart are
 * built beforehand, so the repeated function holds only rendering and layout.
 */
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { renderChartNode } from './slides'

const series = Array.from({ length: 5 }, (_, line) => ({
  name: `Line ${line}`,
  values: Array.from({ length: 2000 }, (__, point) => Math.sin(point / 90 + line) * 100 + line * 30),
}))

/** The time until the page has laid it out. */
function shown(element: Element): number {
  document.body.append(element)
  // Reading the box forces layout at once; without it, removal could come before any layout.
  const { width } = element.getBoundingClientRect()
  element.remove()
  return width
}

export const benchmarks: Benchmarks = {
  'draw five lines of 2,000 points'() {
    const chart = { type: 'lineChart', series: series.map((one) => ({ ...one, marker: { symbol: 'none' } })) }
    return () => shown(renderChartNode({ document }, { chart, width: 640, height: 400 }))
  },
}
