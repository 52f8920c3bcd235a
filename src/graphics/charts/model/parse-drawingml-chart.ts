/*
 * Turns the XML of a chart part into the model that editing works on, with the fuller reading of
 * the same root by `readRenderChart` beside it as `drawing`. Kind, series, axes and labels come
 * from the first plot alone; the other plots of a combined chart are found just in `drawing`. The
 * small readers below each take one element and hand what they find to `present`, so that a
 * missing element ends as a missing value and not as an error. `seriesAnalysis` stands apart: it
 * takes no XML but a series that was already read for drawing, and puts its trend line and error
 * bars into other words.
 */
import type { XmlElement } from '@/ooxml'
import { chartFamily, chartKind } from '../kinds'
import { cachedNumbers, cachedTexts, chartText, present } from './cached-values'
import {
  attributeOf,
  chartAxes,
  chartParts,
  childOf,
  childrenOf,
  drawingmlChartLegendPositionFromOoxml,
  findIn,
  localName,
  numberIn,
  plotsOf,
  toFlag,
  toNumber,
  valueIn,
} from './chart-xml'
import { drawingColor, type SchemeColors } from './drawing-colors'
import { readRenderChart } from './read-render-chart'
import type { RenderSeries } from './render-chart'
import type {
  DrawingmlChartAxis,
  DrawingmlChartDataLabels,
  DrawingmlChartModel,
  DrawingmlChartSeries,
} from './drawingml-chart'

/** Reads a chart part. What can't be read is absent. */
export function parseDrawingmlChart(
  root: XmlElement,
  schemeColors: SchemeColors = () => undefined,
  namesThemeFonts = false,
): DrawingmlChartModel {
  // `plot` is undefined if the plot area holds none. The assertion `plot!` further down still
  // holds, because the callback runs only for children of that plot.
  const { space, chart, plotArea } = chartParts(root)
  // Combined charts are edited by their first plot.
  const [plot] = plotsOf(plotArea)
  const kind = kindOf(plot)
  // The title is taken from this reading too, so that the model and the drawing agree, also where
  // a lone series lends its name. `namesThemeFonts` matters to nothing else here.
  const drawing = readRenderChart(root, schemeColors, namesThemeFonts)
  const axes = chartAxes(plotArea, plot)
  // A chart without this element still gets a legend record, with `visible: false` and neither
  // position nor overlay.
  const legend = findIn(chart, 'legend')
  const workbook = findIn(space, 'externalData')
  // `grouping` is looked up in a small table: "stacked" gives true, "percentStacked" gives
  // "percent", and another word or none gives undefined. `drawing` has no type if there was no
  // plot, and is then left out.
  return present({
    kind,
    rawType: localName(plot),
    title: drawing.title,
    style: toNumber(attributeOf(findIn(space, 'style'), 'val')),
    series: childrenOf(plot, 'ser').map((node, index) => readSeries(node, index, plot!, schemeColors)),
    gapWidth: numberIn(plot, 'gapWidth'),
    stacked: { stacked: true as const, percentStacked: 'percent' as const }[valueIn(plot, 'grouping') ?? ''],
    legend: {
      visible: legend !== undefined && toFlag(childOf(legend, 'delete')) !== true,
      ...(legend &&
        present({
          position: drawingmlChartLegendPositionFromOoxml(valueIn(legend, 'legendPos')),
          overlay: toFlag(childOf(legend, 'overlay')),
        })),
    },
    categoryAxis: axes.category && readAxis(axes.category),
    valueAxis: axes.value && readAxis(axes.value),
    dataLabels: readDataLabels(childOf(plot, 'dLbls')),
    embeddedWorkbookRelationshipId: attributeOf(workbook, 'r:id') || undefined,
    editable: kind !== 'unsupported',
    drawing: drawing.type === undefined ? undefined : drawing,
  })
}

/**
 * Whatever ends as "unsupported" here also makes the model not editable.
 */
function kindOf(plot: XmlElement | undefined): DrawingmlChartModel['kind'] {
  const family = chartFamily(localName(plot))
  // Only the word "bar" means lying bars, so a plot without `barDir` counts as columns.
  if (family === 'bar') return valueIn(plot, 'barDir') === 'bar' ? 'bar' : 'column'
  if (localName(plot) === 'scatterChart') return 'scatter'
  // Stock charts are held back by name, since their family alone would let them pass as lines.
  return family === 'pie' || (family === 'line' && localName(plot) !== 'stockChart') ? family : 'unsupported'
}

interface ChartAnalysis {
  readonly trendline?: {
    readonly type: string
    readonly period?: number
    readonly order?: number
    readonly displayEquation?: boolean
    readonly displayRSquared?: boolean
  }
  readonly errorBars?: {
    /** "percentage", "fixedValue", "standardError" or "standardDeviation". */
    readonly type: string
    readonly value?: number
    readonly direction?: 'plus' | 'minus' | 'both'
  }
}

/** The first trend line and the first error bars of a series, in the words of sheets. */
export function seriesAnalysis({ trendlines = [], errorBars = [] }: RenderSeries): ChartAnalysis {
  // The defaults above make a missing list the same as an empty one; both leave the record
  // undefined.
  const [line] = trendlines
  const [bars] = errorBars
  // Each word has a fallback: a trend line without a type is "linear", a value type without an
  // entry in `ERROR_BARS` is "fixedValue", and a direction other than "plus" or "minus" is "both".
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

/**
 * From the words of the file to those of `ChartAnalysis`. A word that isn't listed, such as
 * "cust", falls back to "fixedValue" where this is read.
 */
const ERROR_BARS: Readonly<Record<string, string>> = {
  fixedVal: 'fixedValue',
  percentage: 'percentage',
  stdDev: 'standardDeviation',
  stdErr: 'standardError',
}

/** Colours have no "#" here. */
const fillColor = (owner: XmlElement | undefined, schemeColors: SchemeColors): string | undefined =>
  drawingColor(owner, schemeColors)?.slice(1)

function readAxis(axis: XmlElement): DrawingmlChartAxis {
  // A deleted axis shows no tick labels, whatever its `tickLblPos` says. Its limits and number
  // format are read all the same.
  const isDeleted = toFlag(childOf(axis, 'delete')) === true
  const scaling = childOf(axis, 'scaling')
  return present({
    id: valueIn(axis, 'axId'),
    title: chartText(childOf(axis, 'title')),
    showTickLabels: !isDeleted && valueIn(axis, 'tickLblPos') !== 'none',
    showMajorGridlines: childOf(axis, 'majorGridlines') !== undefined,
    min: numberIn(scaling, 'min'),
    max: numberIn(scaling, 'max'),
    majorUnit: numberIn(axis, 'majorUnit'),
    numberFormat: attributeOf(childOf(axis, 'numFmt'), 'formatCode'),
  })
}

function readDataLabels(labels: XmlElement | undefined): DrawingmlChartDataLabels | undefined {
  // Undefined means that the plot says nothing of labels, which differs from labels with `visible:
  // false`.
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
  node: XmlElement,
  position: number,
  plot: XmlElement,
  schemeColors: SchemeColors,
): DrawingmlChartSeries {
  // Decides where numbers are looked for: `xVal` and `yVal` if both axes carry values, otherwise
  // `cat` and `val`.
  const isPoints = chartKind(localName(plot))?.axes === 'values'
  const numbers = (name: string) => cachedNumbers(childOf(node, name))
  const index = toNumber(attributeOf(childOf(node, 'idx'), 'val'))
  const order = toNumber(attributeOf(childOf(node, 'order'), 'val'))
  const xValues = isPoints ? numbers('xVal') : undefined
  const categories = cachedTexts(childOf(node, 'cat'))
  const shape = childOf(node, 'spPr')
  // Points without a readable colour or with a place that is no whole number from 0 up are
  // dropped; a missing `idx` becomes -1 for that purpose. If two points name the same place, the
  // later one wins in `Object.fromEntries`.
  const pointColors = childrenOf(node, 'dPt').flatMap((point) => {
    const place = toNumber(attributeOf(childOf(point, 'idx'), 'val')) ?? -1
    const color = fillColor(childOf(point, 'spPr'), schemeColors)
    return color && Number.isInteger(place) && place >= 0 ? [[place, color] as const] : []
  })
  // The id takes `idx`, then `order`, then the position counted from 1: a third series with
  // neither is "series-3", while an `idx` of 0 is kept as "series-0". Without category texts the x
  // values stand in, so [1, null, 3] gives "1", "" and "3".
  return present({
    id: `series-${index ?? order ?? position + 1}`,
    index,
    order,
    name: chartText(childOf(node, 'tx')),
    categories: categories.length > 0 ? categories : (xValues ?? []).map((x) => (x === null ? '' : String(x))),
    values: numbers(isPoints ? 'yVal' : 'val'),
    xValues,
    bubbleSizes: childOf(node, 'bubbleSize') && numbers('bubbleSize'),
    // Lines have no other colour than that of their stroke, points that of their marks.
    color:
      fillColor(shape, schemeColors) ??
      fillColor(childOf(shape, 'a:ln'), schemeColors) ??
      fillColor(childOf(childOf(node, 'marker'), 'spPr'), schemeColors),
    pointColors: pointColors.length > 0 ? Object.fromEntries(pointColors) : undefined,
  })
}
