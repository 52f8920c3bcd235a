import { createApp, h } from 'vue'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { renderChartNode } from './slides'
import { UiChartCanvas } from './view'

const series = Array.from({ length: 5 }, (_, line) => ({
  id: `${line}`,
  name: `Line ${line}`,
  values: Array.from({ length: 2000 }, (__, point) => Math.sin(point / 90 + line) * 100 + line * 30),
}))

/** The time until the page has laid it out. */
function shown(element: Element): number {
  document.body.append(element)
  const { width } = element.getBoundingClientRect()
  element.remove()
  return width
}

export const benchmarks: Benchmarks = {
  'draw five lines of 2,000 points in a document'() {
    return () => {
      const box = document.createElement('div')
      const app = createApp({
        render: () => h(UiChartCanvas, { width: 640, height: 400, data: { kind: 'line', series } }),
      })
      app.mount(box)
      const width = shown(box)
      app.unmount()
      return width
    }
  },
  'draw five lines of 2,000 points on a slide'() {
    const chart = { type: 'lineChart', series: series.map((one) => ({ ...one, marker: { symbol: 'none' } })) }
    return () => shown(renderChartNode({ document }, { chart, width: 640, height: 400 }))
  },
}
