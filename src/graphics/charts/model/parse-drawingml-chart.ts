import { EMU_PER_POINT } from '@/ooxml'
import type { ChartTextRun } from '../canvas'
import { chartFamily, chartKind } from '../kinds'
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
import { accentsOf, drawingColor, type SchemeColors } from './drawing-colors'
import { canvasSaysAll } from './canvas-says-all'
import { readRenderChart } from './read-render-chart'
import type { RenderChart, RenderSeries } from './render-chart'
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
  const look = readRenderChart(root, schemeColors)
  // Combined charts are edited by their first plot.
  const looks = look.series.filter(({ chartType = plot?.localName }) => chartType === plot?.localName)
  const axes = chartAxes(plotArea, plot)
  const title = childOf(chart, 'title')
  const legend = findIn(chart, 'legend')
  const blanks = valueIn(chart, 'dispBlanksAs')
  const workbook = findIn(space, 'externalData')
  const relationshipId =
    workbook?.getAttributeNS(DRAWINGML_CHART_REL_NS, 'id') || (attributeOf(workbook, 'r:id') ?? undefined)
  const series = childrenOf(plot, 'ser').map((node, index) => ({
    ...readSeries(node, index, plot!, schemeColors),
    ...seriesLook(node, index, looks[index]),
  }))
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
    appearance: appearanceOf(look, schemeColors),
    drawing: look.type === undefined || canvasSaysAll(look) ? undefined : look,
  })
}

function kindOf(plot: Element | undefined): DrawingmlChartModel['kind'] {
  const family = chartFamily(plot?.localName)
  if (family === 'bar') return valueIn(plot, 'barDir') === 'bar' ? 'bar' : 'column'
  if (plot?.localName === 'scatterChart') return 'scatter'
  return family === 'pie' || (family === 'line' && plot?.localName !== 'stockChart') ? family : 'unsupported'
}

/** What a series shows beyond its values, in the words of the chart canvas. */
function seriesLook(node: Element, position: number, look: RenderSeries | undefined): Partial<DrawingmlChartSeries> {
  const index = toNumber(attributeOf(childOf(node, 'idx'), 'val')) ?? position
  const symbol = look?.marker?.symbol
  // Series take the theme's colours by their number, which needn't be their place.
  const color = index === position ? undefined : look?.color?.replace('#', '')
  return present({
    ...(color && !childOf(node, 'spPr') && { color }),
    marker: symbol === undefined ? undefined : { symbol },
    ...(look && seriesAnalysis(look)),
  })
}

/** The first trend line and the first error bars of a series, in the words of the chart canvas. */
export function seriesAnalysis({
  trendlines = [],
  errorBars = [],
}: RenderSeries): Pick<DrawingmlChartSeries, 'trendline' | 'errorBars'> {
  const [line] = trendlines
  const [bars] = errorBars
  return present({
    trendline:
      line &&
      present({
        type: line.type ?? 'linear',
        order: line.order,
        period: line.period,
        displayEquation: line.displayEquation,
        displayRSquared: line.displayRSquared,
      }),
    errorBars:
      bars &&
      present({
        type: ERROR_BARS[bars.valueType ?? ''] ?? 'fixedValue',
        value: bars.value,
        direction: bars.type === 'plus' || bars.type === 'minus' ? bars.type : ('both' as const),
      }),
  })
}

const ERROR_BARS: Readonly<Record<string, string>> = {
  fixedVal: 'fixedValue',
  percentage: 'percentage',
  stdDev: 'standardDeviation',
  stdErr: 'standardError',
}

function appearanceOf(look: RenderChart, schemeColors: SchemeColors): DrawingmlChartModel['appearance'] {
  const accentOf = accentsOf(schemeColors)
  const palette = [0, 1, 2, 3, 4, 5].flatMap((place) => accentOf(place) ?? [])
  const line = look.chartLine
  return orNothing(
    present({
      palette: palette.length > 0 ? palette : undefined,
      background: look.chartFill,
      plotBackground: look.plotFill,
      border: line?.color === 'none' ? undefined : line?.color,
    }),
  )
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
  const isDeleted = toFlag(childOf(axis, 'delete')) === true
  const scaling = childOf(axis, 'scaling')
  return present({
    id: valueIn(axis, 'axId'),
    title: chartText(childOf(axis, 'title')),
    titleFormat: titleFormat(childOf(axis, 'title')),
    ...fontOf(childOf(axis, 'txPr')),
    showTickLabels: !isDeleted && valueIn(axis, 'tickLblPos') !== 'none',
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

function readSeries(node: Element, position: number, plot: Element, schemeColors: SchemeColors): DrawingmlChartSeries {
  const isScatter = plot.localName === 'scatterChart'
  const isPoints = chartKind(plot.localName)?.axes === 'values'
  const numbers = (name: string) => cachedNumbers(childOf(node, name))
  const index = toNumber(attributeOf(childOf(node, 'idx'), 'val'))
  const order = toNumber(attributeOf(childOf(node, 'order'), 'val'))
  const xValues = isPoints ? numbers('xVal') : undefined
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
    values: numbers(isPoints ? 'yVal' : 'val'),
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
