import { readChartDrawing } from '@/graphics/charts'
import { parseXmlString } from '@/ooxml'
import type {
  ChartData,
  ChartErrorBars,
  ChartRecord,
  ChartSeries,
  ChartTrendline,
  WorkbookTheme,
} from '@/spreadsheet/session/model'
import {
  childOf,
  childrenOf,
  descendantsOf,
  hasSwitch,
  isOn,
  numberOf,
  parseXmlTree,
  valueOf,
  type XmlNode,
} from '../package/xml-tree'
import { readDrawingColor, schemeColorOf } from './drawing-color'

type ChartFrame = Pick<ChartRecord, 'id' | 'name' | 'anchor'>

const KINDS: Readonly<Record<string, string>> = {
  'c:lineChart': 'line',
  'c:pieChart': 'pie',
  'c:doughnutChart': 'doughnut',
  'c:scatterChart': 'scatter',
}

const TRENDLINES: Readonly<Record<string, ChartTrendline['type']>> = {
  linear: 'linear',
  exp: 'exponential',
  log: 'logarithmic',
  poly: 'polynomial',
  power: 'power',
  movingAvg: 'movingAverage',
}

const ERROR_BARS: Readonly<Record<string, ChartErrorBars['type']>> = {
  fixedVal: 'fixedValue',
  percentage: 'percentage',
  stdDev: 'standardDeviation',
  stdErr: 'standardError',
}

const LEGEND_POSITIONS = { l: 'left', r: 'right', tr: 'topRight', t: 'top', b: 'bottom' } as const

const PLAIN = new Set(['column', 'bar', 'line', 'pie', 'doughnut', 'scatter'])

/** Reads a chart part. Other kinds keep their own name, are drawn as they stand and stay in the file as they are. */
export function readChart(source: string, frame: ChartFrame, theme: WorkbookTheme): ChartRecord {
  const chart = readRecord(parseXmlTree(source), frame, theme)
  if (PLAIN.has(chart.type) && !source.includes('logBase')) return chart
  const drawing = readChartDrawing(parseXmlString(source), (name) => schemeColorOf(theme, name))
  return drawing ? { ...chart, drawing } : chart
}

function readRecord(root: XmlNode, frame: ChartFrame, theme: WorkbookTheme): ChartRecord {
  const chart = childOf(root, 'c:chart')
  const area = childOf(chart, 'c:plotArea')
  const plots = (area?.children ?? []).filter(({ name }) => /^c:\w+Chart$/.test(name))
  const [first] = plots
  if (!first) return { ...frame, type: extendedKind(root), series: extendedSeries(root) }
  const kind = kindOf(first)
  const type = plots.every((plot) => kindOf(plot) === kind) ? kind : 'combo'
  const title = readTitle(childOf(chart, 'c:title'))
  const axes = (area?.children ?? []).filter(({ name }) => /^c:(cat|val|date|ser)Ax$/.test(name))
  const [categoryAxis, valueAxis] = [
    axes.find(({ name }) => name !== 'c:valAx') ?? axes[0],
    axes.findLast(({ name }) => name === 'c:valAx'),
  ]
  const legend = childOf(chart, 'c:legend')
  const grouping = valueOf(first, 'c:grouping')
  const background = readDrawingColor(childOf(childOf(root, 'c:spPr'), 'a:solidFill'), theme)?.color
  const plotBackground = readDrawingColor(childOf(childOf(area, 'c:spPr'), 'a:solidFill'), theme)?.color
  const primaryAxis = valueOf(first, 'c:axId')
  const series = plots.flatMap((plot) => {
    const isSecondary = valueOf(plot, 'c:axId') !== primaryAxis
    return childrenOf(plot, 'c:ser').map((node, index) => readSeries(node, index, isSecondary, theme))
  })
  const isSmooth = plots.some((plot) => childrenOf(plot, 'c:ser').some((node) => hasSwitch(node, 'c:smooth')))
  const labels = plots.some((plot) =>
    [...descendantsOf(plot, 'c:showVal')].some(({ attributes }) => isOn(attributes.val, true)),
  )
  return {
    ...frame,
    type,
    series,
    ...(title ? { title } : {}),
    ...(type === 'pie' || type === 'doughnut' ? {} : axisTitle('categoryAxisTitle', categoryAxis)),
    ...(type === 'pie' || type === 'doughnut' ? {} : axisTitle('valueAxisTitle', valueAxis)),
    legend: legend
      ? { visible: true, position: LEGEND_POSITIONS[(valueOf(legend, 'c:legendPos') ?? 'r') as 'r'] ?? 'right' }
      : { visible: false },
    showDataLabels: labels,
    stacked: grouping === 'stacked' || grouping === 'percentStacked',
    smooth: isSmooth,
    ...(background || plotBackground
      ? { style: { ...(background ? { background } : {}), ...(plotBackground ? { plotBackground } : {}) } }
      : {}),
  }
}

function axisTitle(name: 'categoryAxisTitle' | 'valueAxisTitle', axis: XmlNode | undefined): Partial<ChartRecord> {
  const title = readTitle(childOf(axis, 'c:title'))
  return title ? { [name]: title } : {}
}

function kindOf(plot: XmlNode): string {
  if (plot.name === 'c:barChart') return valueOf(plot, 'c:barDir') === 'bar' ? 'bar' : 'column'
  return KINDS[plot.name] ?? plot.name.slice(2).replace(/Chart$/, '')
}

/** Newer kinds stand in a part of another shape. */
function extendedKind(root: XmlNode): string {
  const series = [...descendantsOf(root, 'cx:series')][0]
  return series?.attributes.layoutId ?? 'unknown'
}

/** Where a newer chart takes its values, if its part doesn't hold them: the drawing then has none of its own. */
function extendedSeries(root: XmlNode): readonly ChartSeries[] {
  if ([...descendantsOf(root, 'cx:lvl')].length) return []
  const data = [...descendantsOf(root, 'cx:data')]
  const isShown = ({ attributes }: XmlNode) => attributes.layoutId !== 'paretoLine' && attributes.hidden !== '1'
  return [...descendantsOf(root, 'cx:series')].filter(isShown).map((node, index) => {
    const own = data.find(({ attributes }) => attributes.id === valueOf(node, 'cx:dataId')) ?? data[0]
    const formula = (parent: XmlNode | undefined, name: string) =>
      [...descendantsOf(childOf(parent, name), 'cx:f')][0]?.text
    const [categoriesSource, nameSource] = [formula(own, 'cx:strDim'), formula(node, 'cx:tx')]
    return {
      id: `series-${index}`,
      valuesSource: formula(own, 'cx:numDim') ?? '',
      ...(categoriesSource ? { categoriesSource } : {}),
      ...(nameSource ? { nameSource } : {}),
    }
  })
}

function readTitle(node: XmlNode | undefined): string {
  if (!node) return ''
  const paragraphs = [...descendantsOf(childOf(node, 'c:tx'), 'a:p')]
  if (paragraphs.length)
    return paragraphs.map((one) => [...descendantsOf(one, 'a:t')].map(({ text }) => text).join('')).join('\n')
  return [...descendantsOf(childOf(node, 'c:tx'), 'c:v')].map(({ text }) => text).join('')
}

function readSeries(node: XmlNode, position: number, isSecondary: boolean, theme: WorkbookTheme): ChartSeries {
  const reference = (name: string) => [...descendantsOf(childOf(node, name), 'c:f')][0]?.text
  const nameSource = reference('c:tx')
  const name = [...descendantsOf(childOf(node, 'c:tx'), 'c:v')][0]?.text
  const isScatter = childOf(node, 'c:yVal') !== undefined
  const categories = reference(isScatter ? 'c:xVal' : 'c:cat')
  const shape = childOf(node, 'c:spPr')
  const color =
    readDrawingColor(childOf(shape, 'a:solidFill'), theme)?.color ??
    readDrawingColor(childOf(childOf(shape, 'a:ln'), 'a:solidFill'), theme)?.color
  const points = childrenOf(node, 'c:dPt').flatMap((point) => {
    const pointColor = readDrawingColor(childOf(childOf(point, 'c:spPr'), 'a:solidFill'), theme)?.color
    return pointColor ? [[valueOf(point, 'c:idx') ?? '0', pointColor]] : []
  })
  const trendline = readTrendline(childOf(node, 'c:trendline'))
  const errorBars = readErrorBars(childOf(node, 'c:errBars'))
  return {
    id: `series-${valueOf(node, 'c:idx') ?? position}`,
    ...(name ? { name } : {}),
    ...(nameSource ? { nameSource } : {}),
    ...(categories ? { [isScatter ? 'xValuesSource' : 'categoriesSource']: categories } : {}),
    valuesSource: reference(isScatter ? 'c:yVal' : 'c:val') ?? '',
    ...(color ? { color } : {}),
    ...(points.length ? { pointColors: Object.fromEntries(points) } : {}),
    axis: isSecondary ? 'secondary' : 'primary',
    ...(trendline ? { trendline } : {}),
    ...(errorBars ? { errorBars } : {}),
  }
}

function readTrendline(node: XmlNode | undefined): ChartTrendline | undefined {
  const type = TRENDLINES[valueOf(node, 'c:trendlineType') ?? '']
  if (!node || !type) return undefined
  const order = numberOf(valueOf(node, 'c:order'))
  const period = numberOf(valueOf(node, 'c:period'))
  return {
    type,
    ...(order ? { order } : {}),
    ...(period ? { period } : {}),
    displayEquation: hasSwitch(node, 'c:dispEq'),
    displayRSquared: hasSwitch(node, 'c:dispRSqr'),
  }
}

function readErrorBars(node: XmlNode | undefined): ChartErrorBars | undefined {
  const type = ERROR_BARS[valueOf(node, 'c:errValType') ?? '']
  if (!node || !type) return undefined
  const value = numberOf(valueOf(node, 'c:val'))
  const direction = valueOf(node, 'c:errBarType')
  return {
    type,
    ...(value === undefined ? {} : { value }),
    direction: direction === 'plus' || direction === 'minus' ? direction : 'both',
  }
}

/** The values that a chart's part keeps of its sources, which may lie in another workbook. */
export function readCachedData(source: string, chart: ChartRecord): ChartData {
  const series = [...descendantsOf(childOf(parseXmlTree(source), 'c:chart'), 'c:ser')].map((node, index) => {
    const record = chart.series[index]
    const numbers = (name: string) =>
      cachedValues(childOf(node, name)).map((value) => numberOf(value ?? undefined) ?? null)
    const isScatter = childOf(node, 'c:yVal') !== undefined
    return {
      id: record?.id ?? `series-${index}`,
      name: cachedValues(childOf(node, 'c:tx'))[0] ?? record?.name ?? `Series ${index + 1}`,
      categories: cachedValues(childOf(node, 'c:cat')),
      values: numbers(isScatter ? 'c:yVal' : 'c:val'),
      ...(isScatter ? { xValues: numbers('c:xVal') } : {}),
      ...(record?.color ? { color: record.color } : {}),
    }
  })
  return { chart, series }
}

function cachedValues(node: XmlNode | undefined): (string | null)[] {
  const count = [...descendantsOf(node, 'c:ptCount')][0]?.attributes.val
  const values: (string | null)[] = Array(Math.min(numberOf(count) ?? 0, 100_000)).fill(null)
  for (const point of descendantsOf(node, 'c:pt')) {
    const index = numberOf(point.attributes.idx) ?? -1
    if (index >= 0 && index < values.length) values[index] = childOf(point, 'c:v')?.text ?? null
  }
  return values
}
