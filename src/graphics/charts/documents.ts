import { OpenXmlPackage, parseXmlString, serializeXmlString } from '@/ooxml'
import type { DocumentKind } from '../../../tools/documents/kind'
import { childrenOf, descendantsOf, plotsOf, chartParts } from './model/chart-xml'
import { parseDrawingmlChart, readRenderChart, type RenderChart, synchronizeDrawingmlChart } from './model'
import { renderChartNode } from './slides'

const CHART = /charts\/chart(?:Ex)?\d*\.xml$/

function eachChart(file: OpenXmlPackage, work: (chart: Document, name: string) => void): void {
  for (const name of file.entries.keys()) {
    if (CHART.test(name)) work(parseXmlString(file.load(name)!), name)
  }
}

const number = (element: Element, name: string): number => Number(element.getAttribute(name))

/** The length of a bar on the drawing is its share of the axis. */
function checkBars(name: string, chart: RenderChart, shapes: readonly Element[]): void {
  const isAcross = chart.barDirection === 'bar'
  const bars = shapes.filter((shape) => shape.localName === 'rect' && shape.hasAttribute('data-chart-series-index'))
  let unit: number | undefined
  for (const bar of bars) {
    const value = chart.series[number(bar, 'data-chart-series-index')]?.values[number(bar, 'data-chart-category-index')]
    const [min, max] = [number(bar, 'data-chart-value-min'), number(bar, 'data-chart-value-max')]
    const length = number(bar, isAcross ? 'width' : 'height')
    if (typeof value !== 'number' || bar.hasAttribute('data-chart-stacked') || min > 0 || length <= 1) continue
    const share = Math.abs(Math.min(max, Math.max(min, value))) / (max - min)
    unit ??= length / share
    if (Math.abs(length - share * unit) > 0.1) throw new Error(`${name}: a bar of ${value} is ${length} long`)
  }
}

export const documents: readonly DocumentKind[] = [
  {
    extensions: ['docx', 'docm', 'pptx', 'pptm', 'xlsx', 'xlsm'],
    open: (bytes) => new OpenXmlPackage(bytes),
    checks: {
      'charts are drawn in proportion'(file: OpenXmlPackage) {
        const context = { document: parseXmlString('<page/>') }
        eachChart(file, (xml, name) => {
          const chart = readRenderChart(xml)
          const node = renderChartNode(context, { chart, width: 400, height: 240 })
          const shapes = Array.from(node.getElementsByTagName('*')).filter((one) =>
            (one.getAttribute('class') ?? '').includes('-chart-series'),
          )
          const hasValues = chart.series.some(({ values }) => values.some((value) => value !== null && value !== 0))
          if (hasValues && shapes.length === 0) throw new Error(`${name} (${chart.type}) draws nothing`)
          if (chart.type?.startsWith('bar') && !chart.chartTypes && !chart.axes?.value?.logBase)
            checkBars(name, chart, shapes)
          if (/NaN|undefined/.test(serializeXmlString(node))) throw new Error(`${name} has places that are no numbers`)
        })
      },
      'an edit of a chart changes its own elements only'(file: OpenXmlPackage) {
        eachChart(file, (xml, name) => {
          const before = parseDrawingmlChart(xml)
          if (!before.editable || !before.valueAxis || before.series.length === 0) return
          const rest = restOf(xml)
          const patch = {
            title: 'Changed',
            valueAxis: { max: 12_345 },
            series: before.series.map(({ values }) => ({ values: values.map((value) => value && value + 1) })),
          }
          const { unsupported } = synchronizeDrawingmlChart(xml, patch)
          if (unsupported) throw new Error(`${name}: ${unsupported}`)
          if (restOf(xml) !== rest) throw new Error(`${name}: other elements changed too`)
          const after = parseDrawingmlChart(parseXmlString(serializeXmlString(xml)))
          if (after.title !== 'Changed' || after.valueAxis?.max !== 12_345) throw new Error(`${name}: the edit is lost`)
        })
      },
    },
  },
]

/** The part without what the edit is about. */
function restOf(xml: Document): string {
  const copy = parseXmlString(serializeXmlString(xml))
  const { chart, plotArea } = chartParts(copy)
  const touched = [
    ...childrenOf(chart, 'title'),
    ...childrenOf(chart, 'autoTitleDeleted'),
    ...descendantsOf(plotArea, 'scaling'),
    ...plotsOf(plotArea).flatMap((plot) =>
      [...descendantsOf(plot, 'val'), ...descendantsOf(plot, 'yVal')].flatMap((values) => descendantsOf(values, 'pt')),
    ),
  ]
  for (const element of touched) element.parentNode?.removeChild(element)
  return serializeXmlString(copy)
}
