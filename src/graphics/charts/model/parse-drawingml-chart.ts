import { EMU_PER_POINT } from '@/ooxml'
import type { ChartTextRun } from '../canvas'
import { cachedNumbers, cachedPoints, cachedTexts, chartText, chartTitle, present } from './cached-values'
import {
  attributeOf,
  chartAxes,
  chartParts,
  childOf,
  childrenOf,
  descendantsOf,
  DRAWINGML_CHART_REL_NS,
  drawingmlChartLegendPositionFromOoxml,
  findIn,
  numberIn,
  plotsOf,
  toFlag,
  toNumber,
  valueIn,
} from './chart-xml'
import { drawingColor, type SchemeColors } from './drawing-colors'
import { readChartDrawing } from './read-chart-drawing'
import type {
  DrawingmlChartAxis,
  DrawingmlChartDataLabels,
  DrawingmlChartModel,
  DrawingmlChartPointCache,
  DrawingmlChartSeries,
  DrawingmlChartTitleFormat,
} from './drawingml-chart'

const orNothing = <Record extends object>(record: Record): Record | undefined =>
  Object.keys(record).length > 0 ? record : undefined

/** Reads a chart part. What can't be read is absent. */
export function parseDrawingmlChart(root: Node, schemeColors: SchemeColors = () => undefined): DrawingmlChartModel {
  const { space, chart, plotArea } = chartParts(root)
  const plot = plotsOf(plotArea).find(({ localName }) => localName !== 'surfaceChart')
  const kind = kindOf(plot)
  const isScatter = kind === 'scatter'
  const axes = chartAxes(plotArea, plot)
  const title = childOf(chart, 'title')
  const legend = findIn(chart, 'legend')
  const blanks = valueIn(chart, 'dispBlanksAs')
  const workbook = findIn(space, 'externalData')
  const relationshipId =
    workbook?.getAttributeNS(DRAWINGML_CHART_REL_NS, 'id') || (attributeOf(workbook, 'r:id') ?? undefined)
  const series = childrenOf(plot, 'ser').map((node, index) => readSeries(node, index, isScatter, schemeColors))
  return present({
    kind,
    rawType: plot?.localName,
    scatterStyle: isScatter ? valueIn(plot, 'scatterStyle') : undefined,
    displayBlanksAs: isScatter && (blanks === 'gap' || blanks === 'span' || blanks === 'zero') ? blanks : undefined,
    title: chartTitle(title, series),
    titleFormat: titleFormat(title),
    innerPlot: isScatter ? innerPlot(plotArea) : undefined,
    ...fontOf(childOf(space, 'txPr')),
    style: toNumber(attributeOf(childOf(space, 'style'), 'val')),
    series,
    gapWidth: numberIn(plot, 'gapWidth'),
    stacked: { stacked: true as const, percentStacked: 'percent' as const }[valueIn(plot, 'grouping') ?? ''],
    legend: {
      visible: legend !== undefined && toFlag(childOf(legend, 'delete')) !== true,
      ...(legend &&
        present({
          position: drawingmlChartLegendPositionFromOoxml(valueIn(legend, 'legendPos')),
          overlay: toFlag(childOf(legend, 'overlay')),
          ...fontOf(childOf(legend, 'txPr')),
        })),
    },
    categoryAxis: axes.category && readAxis(axes.category),
    valueAxis: axes.value && readAxis(axes.value),
    dataLabels: readDataLabels(childOf(plot, 'dLbls')),
    embeddedWorkbookRelationshipId: relationshipId || undefined,
    editable: kind !== 'unsupported',
    drawing: readChartDrawing(root, schemeColors),
  })
}

function kindOf(plot: Element | undefined): DrawingmlChartModel['kind'] {
  const name = plot?.localName ?? ''
  if (name === 'barChart' || name === 'bar3DChart') return valueIn(plot, 'barDir') === 'bar' ? 'bar' : 'column'
  if (name === 'lineChart' || name === 'line3DChart') return 'line'
  if (name === 'scatterChart') return 'scatter'
  return ['pieChart', 'pie3DChart', 'doughnutChart', 'ofPieChart'].includes(name) ? 'pie' : 'unsupported'
}

/** Colours have no "#" here. */
const fillColor = (owner: Element | undefined, schemeColors: SchemeColors): string | undefined =>
  drawingColor(owner, schemeColors)?.slice(1)

function fontOf(text: Element | undefined): { fontFamily?: string; fontSizePt?: number } {
  const properties = findIn(text, 'a:defRPr')
  const size = toNumber(attributeOf(properties, 'sz'))
  return present({
    fontFamily: attributeOf(childOf(properties, 'a:latin'), 'typeface') || undefined,
    fontSizePt: size && size > 0 ? size / 100 : undefined,
  })
}

function titleFormat(title: Element | undefined): DrawingmlChartTitleFormat | undefined {
  if (!title) return undefined
  const rich = findIn(childOf(title, 'tx'), 'rich')
  const defaults = findIn(rich, 'a:defRPr') ?? findIn(childOf(title, 'txPr'), 'a:defRPr')
  const formatOf = (properties: Element | undefined) => {
    const attribute = (name: string) => attributeOf(properties, name) ?? attributeOf(defaults, name)
    const flag = (name: string) => {
      const text = attribute(name)
      return text === undefined ? undefined : !/^(?:0|false)$/i.test(text)
    }
    const size = toNumber(attribute('sz'))
    const family =
      attributeOf(childOf(properties, 'a:latin'), 'typeface') ?? attributeOf(childOf(defaults, 'a:latin'), 'typeface')
    return present({
      fontFamily: family || undefined,
      fontSizePt: size && size > 0 ? size / 100 : undefined,
      bold: flag('b'),
      italic: flag('i'),
    })
  }
  return orNothing(
    present({
      ...formatOf(findIn(rich, 'a:rPr')),
      edgePosition: edgePosition(title, rich),
      runs: raisedRuns(rich, chartText(title), formatOf),
    }),
  )
}

function edgePosition(title: Element, rich: Element | undefined): DrawingmlChartTitleFormat['edgePosition'] {
  const layout = findIn(findIn(title, 'layout'), 'manualLayout')
  const x = numberIn(layout, 'x')
  const y = numberIn(layout, 'y')
  const isEdge = valueIn(layout, 'xMode') === 'edge' && valueIn(layout, 'yMode') === 'edge'
  if (!isEdge || x === undefined || y === undefined) return undefined
  const rotation = toNumber(attributeOf(findIn(rich, 'a:bodyPr'), 'rot'))
  return { x, y, ...(rotation !== undefined && { rotation: rotation / 60_000 }) }
}

/** The runs of a title like "H₂O"; other titles are written as a whole. */
function raisedRuns(
  rich: Element | undefined,
  text: string | undefined,
  formatOf: (properties: Element | undefined) => Omit<ChartTextRun, 'text'>,
): ChartTextRun[] | undefined {
  const paragraphs = descendantsOf(rich, 'a:p')
  if (paragraphs.length !== 1) return undefined
  const runs = descendantsOf(paragraphs[0], 'a:r').flatMap((run): ChartTextRun[] => {
    const content = findIn(run, 'a:t')?.textContent
    if (!content) return []
    const properties = childOf(run, 'a:rPr')
    const baseline = toNumber(attributeOf(properties, 'baseline'))
    return [{ text: content, ...formatOf(properties), ...(baseline && { baselinePercent: baseline / 1000 }) }]
  })
  const isWhole =
    runs
      .map((run) => run.text)
      .join('')
      .trim() === text
  return isWhole && runs.some(({ baselinePercent }) => baselinePercent) ? runs : undefined
}

function innerPlot(plotArea: Element | undefined): DrawingmlChartModel['innerPlot'] {
  const layout = findIn(childOf(plotArea, 'layout'), 'manualLayout')
  const mode = (name: string) => valueIn(layout, name)
  const isInner =
    mode('layoutTarget') === 'inner' &&
    mode('xMode') === 'edge' &&
    mode('yMode') === 'edge' &&
    (mode('wMode') ?? 'factor') === 'factor' &&
    (mode('hMode') ?? 'factor') === 'factor'
  const [x, y, width, height] = ['x', 'y', 'w', 'h'].map((name) => numberIn(layout, name) ?? NaN)
  const fits = x! >= 0 && y! >= 0 && width! > 0 && height! > 0 && x! + width! <= 1 && y! + height! <= 1
  return isInner && fits ? { x: x!, y: y!, width: width!, height: height! } : undefined
}

function readAxis(axis: Element): DrawingmlChartAxis {
  const isDeleted = toFlag(childOf(axis, 'delete'))
  const scaling = childOf(axis, 'scaling')
  return present({
    id: valueIn(axis, 'axId'),
    title: chartText(childOf(axis, 'title')),
    titleFormat: titleFormat(childOf(axis, 'title')),
    ...fontOf(childOf(axis, 'txPr')),
    showTickLabels: isDeleted === false && valueIn(axis, 'tickLblPos') !== 'none',
    showMajorGridlines: childOf(axis, 'majorGridlines') !== undefined,
    min: numberIn(scaling, 'min'),
    max: numberIn(scaling, 'max'),
    majorUnit: numberIn(axis, 'majorUnit'),
    numberFormat: attributeOf(childOf(axis, 'numFmt'), 'formatCode'),
  })
}

function readDataLabels(labels: Element | undefined): DrawingmlChartDataLabels | undefined {
  if (!labels) return undefined
  const flag = (name: string) => toFlag(childOf(labels, name))
  return present({
    visible: flag('delete') !== true,
    showValue: flag('showVal'),
    showCategoryName: flag('showCatName'),
    showSeriesName: flag('showSerName'),
    showPercent: flag('showPercent'),
    position: attributeOf(childOf(labels, 'dLblPos'), 'val'),
  })
}

function readSeries(
  node: Element,
  position: number,
  isScatter: boolean,
  schemeColors: SchemeColors,
): DrawingmlChartSeries {
  const numbers = (name: string) => cachedNumbers(childOf(node, name))
  const index = toNumber(attributeOf(childOf(node, 'idx'), 'val'))
  const order = toNumber(attributeOf(childOf(node, 'order'), 'val'))
  const xValues = isScatter ? numbers('xVal') : undefined
  const categories = cachedTexts(childOf(node, 'cat'))
  const shape = childOf(node, 'spPr')
  const pointColors = childrenOf(node, 'dPt').flatMap((point) => {
    const place = toNumber(attributeOf(childOf(point, 'idx'), 'val')) ?? -1
    const color = fillColor(childOf(point, 'spPr'), schemeColors)
    return color && Number.isInteger(place) && place >= 0 ? [[place, color] as const] : []
  })
  return present({
    id: `series-${index ?? order ?? position + 1}`,
    index,
    order,
    name: chartText(childOf(node, 'tx')),
    categories: categories.length > 0 ? categories : (xValues ?? []).map((x) => (x === null ? '' : String(x))),
    values: numbers(isScatter ? 'yVal' : 'val'),
    xValues,
    scatter: isScatter ? scatterLook(node, schemeColors) : undefined,
    // Lines have no other colour than that of their stroke.
    color: fillColor(shape, schemeColors) ?? fillColor(childOf(shape, 'a:ln'), schemeColors),
    pointColors: pointColors.length > 0 ? Object.fromEntries(pointColors) : undefined,
  })
}

function scatterLook(node: Element, schemeColors: SchemeColors): DrawingmlChartSeries['scatter'] {
  const line = childOf(childOf(node, 'spPr'), 'a:ln')
  const width = toNumber(attributeOf(line, 'w'))
  const marker = childOf(node, 'marker')
  return present({
    smooth: toFlag(childOf(node, 'smooth')),
    lineColor: childOf(line, 'a:noFill') ? 'none' : fillColor(line, schemeColors),
    lineWidthPt: width !== undefined && width >= 0 ? width / EMU_PER_POINT : undefined,
    marker:
      marker &&
      present({
        symbol: valueIn(marker, 'symbol'),
        sizePt: numberIn(marker, 'size'),
        color: fillColor(childOf(marker, 'spPr'), schemeColors),
      }),
    pointCache: pointCache(node),
  })
}

/** Kept only when the lists of values can't say the same. */
function pointCache(node: Element): DrawingmlChartPointCache | undefined {
  const x = cachedPoints(childOf(node, 'xVal'))
  const y = cachedPoints(childOf(node, 'yVal'))
  const hasX = x.points.size > 0 || x.count > 0
  const indexes = [...new Set([...x.points.keys(), ...y.points.keys()])].toSorted((a, b) => a - b)
  const points = indexes.map((index) =>
    present({ index, x: hasX ? toNumber(x.points.get(index)) : index + 1, y: toNumber(y.points.get(index)) }),
  )
  const trailingBlank = Math.max(x.count, y.count) > (indexes.at(-1) ?? -1) + 1
  const isPlain = points.every(
    (point, place) => point.index === place && point.x !== undefined && point.y !== undefined,
  )
  if (isPlain && !trailingBlank) return undefined
  return { points, ...(trailingBlank && { trailingBlank }) }
}
