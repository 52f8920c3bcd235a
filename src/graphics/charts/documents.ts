/*
 * Checks charts inside office files in two ways. The first draws each chart and compares the
 * shapes with the values, using the data attributes that the shapes carry. The second edits the
 * markup and compares what should have stayed the same. Both go through eachChart, and a failed
 * check throws an error that begins with the part's name.
 */
import {
  type EditableElement,
  EditablePart,
  OpenXmlPackage,
  parseXmlElement,
  parseXmlString,
  type XmlElement,
} from '@/ooxml'
import type { DocumentKind } from '../../../tools/documents/kind'
import { childrenOf, descendantsOf, plotsOf, chartParts } from './model/chart-xml'
import { isStackedChart, parseDrawingmlChart, readRenderChart, type RenderChart } from './model'
import { chartFamily, is3DChart } from './kinds'
import { renderChartNode } from './slides'
import { changeDescribed } from './write'

/**
 * Matches chart1.xml and chartEx1.xml, but not the style and colour parts beside them.
 */
const CHART = /charts\/chart(?:Ex)?\d*\.xml$/

function eachChart(file: OpenXmlPackage, work: (markup: string, name: string) => void): void {
  for (const name of file.entries.keys()) {
    if (CHART.test(name)) work(file.load(name)!, name)
  }
}

/**
 * A missing attribute reads as 0, not NaN, so presence must be tested with hasAttribute where it
 * matters.
 */
const number = (element: Element, name: string): number => Number(element.getAttribute(name))

type Pair = readonly [value: number, place: number]

/** Equal steps in value are equal steps on the drawing. Places are rounded to a hundredth. */
function checkSteps(name: string, pairs: readonly Pair[]): void {
  const sorted = pairs.toSorted(([a], [b]) => a - b)
  const [first, last] = [sorted[0], sorted.at(-1)]
  // Without two different values there is no line to compare with.
  if (!first || !last || first[0] === last[0]) return
  for (const [value, place] of pairs) {
    // The lowest and highest values fix a straight line, and the others must lie on it. With 0 at
    // 200 and 100 at 0, a value of 25 belongs at 150.
    const expected = first[1] + ((value - first[0]) / (last[0] - first[0])) * (last[1] - first[1])
    if (Math.abs(place - expected) > 0.05) throw new Error(`${name}: ${value} stands at ${place}, not at ${expected}`)
  }
}

/** Bars are as long as their values, and begin where the axis or the stack says. */
function checkBars(name: string, chart: RenderChart, shapes: readonly Element[]): void {
  const [size, side] = chart.barDirection === 'bar' ? (['width', 'x'] as const) : (['height', 'y'] as const)
  // The pair of zeros makes lengths proportional to values, not merely evenly spaced.
  const lengths: Pair[] = [[0, 0]]
  for (const bar of shapes) {
    if (bar.localName !== 'rect' || !bar.hasAttribute('data-chart-value-min')) continue
    const [min, max] = [number(bar, 'data-chart-value-min'), number(bar, 'data-chart-value-max')]
    const value = chart.series[number(bar, 'data-chart-series-index')]?.values[number(bar, 'data-chart-category-index')]
    const isStacked = bar.hasAttribute('data-chart-stacked')
    const [start, end] = isStacked
      ? [number(bar, 'data-chart-stack-start'), number(bar, 'data-chart-stack-end')]
      : [0, value ?? NaN]
    // Only the part of a bar within the axis is drawn: on an axis from 10 to 50, a bar from 0 to
    // 30 covers 20 of 40, half the length.
    const within = (one: number) => Math.min(max, Math.max(min, one))
    // The shortest bars are drawn a unit long, so that they can be seen.
    if (number(bar, size) > 1) lengths.push([Math.abs(within(end) - within(start)) / (max - min), number(bar, size)])
    // Written as a negation so that NaN fails too.
    if (!(number(bar, side) >= 0)) throw new Error(`${name}: a bar of ${value} lies outside`)
  }
  checkSteps(name, lengths)
}

/** Markers of lines and points of scatter charts, each against its own axis. */
function checkPoints(name: string, chart: RenderChart, shapes: readonly Element[]): void {
  // Equal steps in value are not equal steps on a logarithmic axis, so such charts are skipped, as
  // are those with a given min or max.
  const { value, secondaryValue, category } = chart.axes ?? {}
  if (
    [value, secondaryValue, category].some(
      (axis) => axis?.logBase || axis?.min !== undefined || axis?.max !== undefined,
    )
  )
    return
  const points = shapes.filter((shape) => shape.localName === 'circle' && shape.hasAttribute('data-chart-series-index'))
  const isByValue = chart.type === 'scatterChart' || chart.type === 'bubbleChart'
  for (const [index, series] of chart.series.entries()) {
    // Each series is compared with itself alone, as series on different axes follow different
    // lines.
    const own = points.filter((point) => number(point, 'data-chart-series-index') === index)
    // Scatter and bubble points carry their value themselves. For lines it is looked up by index,
    // and a gap counts as 0.
    const valueOf = (point: Element) =>
      isByValue ? number(point, 'data-chart-value') : (series.values[number(point, 'data-chart-point-index')] ?? 0)
    checkSteps(
      name,
      own.map((point) => [valueOf(point), number(point, 'cy')]),
    )
    if (isByValue)
      checkSteps(
        name,
        own.map((point) => [number(point, 'data-chart-x-value'), number(point, 'cx')]),
      )
  }
}

/** The angle of a slice is its share of the whole. */
function checkSlices(name: string, { series }: RenderChart, shapes: readonly Element[]): void {
  for (const slice of shapes) {
    // Matches a plain wedge: the centre, a line to the start of the arc, the arc clockwise to its
    // end. Other outlines, such as rings, are skipped.
    const path = /^M (\S+) (\S+) L (\S+) (\S+) A \S+ \S+ 0 [01] 1 (\S+) (\S+) Z$/.exec(slice.getAttribute('d') ?? '')
    if (!path) continue
    const [x, y, fromX, fromY, toX, toY] = path.slice(1).map(Number) as [number, number, number, number, number, number]
    const turn = Math.atan2(toY - y, toX - x) - Math.atan2(fromY - y, fromX - x)
    // The difference of two angles can be negative. Adding a whole turn and taking the remainder
    // brings it into 0 to 1: a quarter turn back becomes 0.75.
    const drawn = (turn / (2 * Math.PI) + 1) % 1
    const { values } = series[number(slice, 'data-chart-series-index')]!
    // Negative values add nothing to the whole.
    const total = values.reduce<number>((sum, value) => sum + Math.max(0, value ?? 0), 0)
    const share = values[number(slice, 'data-chart-point-index')]! / total
    if (Math.abs(drawn - share) > 0.001) throw new Error(`${name}: a slice of ${share} takes ${drawn} of the pie`)
  }
}

export const documents: readonly DocumentKind[] = [
  {
    extensions: ['docx', 'docm', 'pptx', 'pptm', 'xlsx', 'xlsm'],
    open: (bytes) => new OpenXmlPackage(bytes),
    checks: {
      'charts are drawn in proportion'(file: OpenXmlPackage) {
        const context = { document: parseXmlString('<page/>') }
        eachChart(file, (markup, name) => {
          const chart = readRenderChart(parseXmlElement(markup))
          const node = renderChartNode(context, { chart, width: 400, height: 240 })
          // getElementsByTagName finds descendants only, so the root is added by hand.
          const all = [node, ...Array.from(node.getElementsByTagName('*'))]
          const shapes = all.filter((one) => (one.getAttribute('class') ?? '').includes('-chart-series'))
          // A chart of nothing but gaps and zeros may draw no shapes.
          const hasValues = chart.series.some(({ values }) => values.some((value) => value !== null && value !== 0))
          if (hasValues && shapes.length === 0) throw new Error(`${name} (${chart.type}) draws nothing`)
          const isStacked = isStackedChart(chart)
          // Charts that mix plot types are left out, and so are logarithmic value axes, where
          // length is not proportional to value.
          if (chart.type?.startsWith('bar') && !chart.chartTypes && !chart.axes?.value?.logBase)
            checkBars(name, chart, shapes)
          if (/^(?:line|scatter|bubble)/.test(chart.type ?? '') && !chart.chartTypes && !isStacked)
            checkPoints(name, chart, shapes)
          if (chartFamily(chart.type) === 'pie' && !is3DChart(chart.type) && hasValues) checkSlices(name, chart, shapes)
          // A failed calculation shows up as the words NaN or undefined in attributes or text,
          // wherever it happened.
          const facts = all.flatMap((one) => Array.from(one.attributes, ({ value }) => value))
          if (/NaN|undefined/.test([node.textContent, ...facts].join('\n')))
            throw new Error(`${name} has places that are no numbers`)
        })
      },
      'an edit of a chart changes its own elements only'(file: OpenXmlPackage) {
        eachChart(file, (markup, name) => {
          const root = parseXmlElement(markup)
          const before = parseDrawingmlChart(root)
          // Only editable charts with a value axis, at least one series and a single plot are
          // tried.
          if (
            !before.editable ||
            !before.valueAxis ||
            before.series.length === 0 ||
            plotsOf(chartParts(root).plotArea)[1]
          )
            return
          const rest = restOf(markup)
          // Gaps and zeros stay as they are, since `value && value + 1` returns them unchanged.
          const patch = {
            title: 'Changed',
            valueAxis: { max: 12_345 },
            series: before.series.map(({ values }) => ({ values: values.map((value) => value && value + 1) })),
          }
          const changed = changeDescribed(markup, before, patch)
          // Both sides have lost the elements the edit may touch, so any difference left lies
          // elsewhere.
          if (restOf(changed) !== rest) throw new Error(`${name}: other elements changed too`)
          const after = parseDrawingmlChart(parseXmlElement(changed))
          if (after.title !== 'Changed' || after.valueAxis?.max !== 12_345) throw new Error(`${name}: the edit is lost`)
        })
      },
    },
  },
]

/** The part without what the edit is about. */
function restOf(markup: string): string {
  const part = new EditablePart(markup)
  const { chart, plotArea } = chartParts(part.root)
  // Collected before anything is removed: title, its deletion mark, axis scaling and the points of
  // the values. Categories and formatting stay in the comparison.
  const touched = new Set<XmlElement>([
    ...childrenOf(chart, 'title'),
    ...childrenOf(chart, 'autoTitleDeleted'),
    ...descendantsOf(plotArea, 'scaling'),
    ...plotsOf(plotArea).flatMap((plot) =>
      [...descendantsOf(plot, 'val'), ...descendantsOf(plot, 'yVal')].flatMap((values) => descendantsOf(values, 'pt')),
    ),
  ])
  // Children are filtered first and then visited, so removed branches are not walked. Elements are
  // matched by identity, so the set must come from this same parsed part.
  const drop = (element: EditableElement) => {
    element.setChildren(element.children.filter((child) => !touched.has(child)))
    element.children.forEach(drop)
  }
  drop(part.root)
  return part.write()
}
