/*
 * Draws a chart record into an SVG element by choosing the renderer that fits its kind. A missing
 * chart, a type without a family and a chart without values end early in a fallback box. Pies go
 * straight into the SVG, while the other families first get a plot area and share one paper of
 * context, svg, plot and prefix. Bars, lines and areas then run through common steps for scales,
 * gridlines, axes and titles. SVG paints later elements over earlier ones, so the order of the
 * append calls decides what covers what.
 */
import { chartFamily, chartKind, type OwnAxesElement } from '../kinds'
import {
  type ChartElementRecord,
  isCombinationChart,
  isHorizontalBarChart,
  type RenderChart,
  type RenderSeries,
} from '../model/render-chart'
import {
  appendChartAxis,
  appendChartAxisTitles,
  appendScatterValueAxes,
  appendScatterValueAxisTitles,
  appendSecondaryValueAxis,
} from './axes'
import { appendChartRoom } from './depth'
import { appendBarChart, appendHorizontalBarChart, type ChartKindRenderer } from './bars'
import { appendChartDataTable, appendChartFallback, appendChartPlotArea } from './frame'
import { chartSeriesWithGradientPaint } from './gradient-paint'
import { appendChartCategoryGridlines, appendHorizontalValueGridlines, appendValueGridlines } from './gridlines'
import { chartPlotAreaBox } from './legend'
import { appendAreaChart, appendComboChart, appendLineChart } from './lines'
import {
  appendBoxWhiskerChart,
  appendFunnelChart,
  appendHistogramChart,
  appendSunburstChart,
  appendTreemapChart,
  appendWaterfallChart,
} from './newer-kinds'
import { appendPieChart } from './pie'
import { appendRadarChart, appendSurfaceChart } from './radar-and-surface'
import { appendBubbleChart, appendScatterChart } from './scatter'
import type { ChartContext, ChartPaper } from './svg'
import { chartSeriesScales, normalizePercentStackedAxis } from './value-scale'

/**
 * Wraps a renderer so that the value axes are painted before its points and the axis titles after
 * them. With the first two calls swapped, axis lines would run across the points.
 */
const onValueAxes =
  (append: ChartKindRenderer): ChartKindRenderer =>
  (paper, series, chart) => {
    appendScatterValueAxes(paper, series, chart)
    append(paper, series, chart)
    appendScatterValueAxisTitles(paper, chart)
  }

const OWN_AXES: Readonly<Record<OwnAxesElement, ChartKindRenderer>> = {
  scatterChart: onValueAxes(appendScatterChart),
  bubbleChart: onValueAxes(appendBubbleChart),
  radarChart: appendRadarChart,
  treemapChart: appendTreemapChart,
  sunburstChart: appendSunburstChart,
  funnelChart: appendFunnelChart,
  waterfallChart: appendWaterfallChart,
  histogramChart: appendHistogramChart,
  boxWhiskerChart: appendBoxWhiskerChart,
}

/** The last part of a path or an address. */
function fileNameFromUrl(path: string): string {
  // Query and fragment are cut first, as a slash inside them would count as a separator:
  // `/ppt/charts/chart7.xml?x#y` gives `chart7.xml`.
  const name = path
    .replace(/[?#].*$/s, '')
    .replace(/\/+$/, '')
    .split('/')
    .at(-1)
  // A path of nothing but slashes leaves an empty name, so the path itself is returned.
  return name || path
}

/** Draws a chart into an empty SVG element. What can't be drawn becomes a box that says why. */
export function renderDrawingmlChartSvg(
  context: ChartContext,
  svg: Element,
  element: ChartElementRecord,
  { className: prefix }: { readonly className: string },
): void {
  const { chart } = element
  if (!chart) {
    // With `||` an empty string also falls through to the next source, from load error to file
    // name to element name.
    const detail = element.chartLoadError || (element.chartPath && fileNameFromUrl(element.chartPath)) || element.name
    return appendChartFallback(context, svg, prefix, 'Chart unavailable', detail, 'missing')
  }
  const { type, dataLabels } = chart
  const family = chartFamily(type)
  if (!family)
    return appendChartFallback(context, svg, prefix, 'Unsupported chart', type ?? 'chart', 'unsupported', type)
  // Dropping empty series moves later ones up, so renderers count a series by its place among the
  // filled ones. A series of nulls has a length and stays.
  const filled = chart.series.filter(({ values }) => values.length > 0)
  const series = chartSeriesWithGradientPaint(context, svg, filled)
  if (series.length === 0) return appendChartFallback(context, svg, prefix, 'No chart data', type, 'empty', type)

  if (family === 'pie') {
    // A doughnut without a hole size gets 50, while a given 0 is kept.
    const holeSize = type === 'doughnutChart' ? (chart.holeSize ?? 50) : undefined
    appendPieChart(context, svg, series, holeSize, dataLabels, prefix, chart.firstSliceAngle, chart)
  } else {
    const plot = chartPlotAreaBox(svg)
    appendChartPlotArea(context, svg, plot, chart.plotFill, chart.plotLine, undefined, prefix)
    const paper = { context, svg, plot, prefix }
    appendChartRoom(paper, chart)
    if (family === 'surface') appendSurfaceChart(paper, series, chart)
    else if (family === 'ownAxes') OWN_AXES[chartKind(type)!.element as OwnAxesElement](paper, series, chart)
    else appendCategoryChart(paper, series, normalizePercentStackedAxis(chart))
  }
  appendChartDataTable(context, svg, series, chart.dataTable, prefix)
}

/** Bars, lines and areas: what stands in front is drawn last. */
function appendCategoryChart(paper: ChartPaper, series: readonly RenderSeries[], chart: RenderChart): void {
  const { value, secondaryValue } = chart.axes ?? {}
  const { primaryScale, secondaryScale } = chartSeriesScales(series, chart)
  const isHorizontal = isHorizontalBarChart(chart)
  const appendLines = isHorizontal ? appendHorizontalValueGridlines : appendValueGridlines
  appendLines(paper, value, primaryScale)
  appendChartCategoryGridlines(paper, series, chart, isHorizontal)
  if (!isHorizontal) {
    appendChartAxis(paper, series, chart, primaryScale)
    if (secondaryValue) appendSecondaryValueAxis(paper, secondaryScale, secondaryValue)
  }
  kindOf(chart, isHorizontal)(paper, series, chart)
  appendChartAxisTitles(paper, chart, isHorizontal)
}

function kindOf(chart: RenderChart, isHorizontal: boolean): ChartKindRenderer {
  // This test comes first because the type of a combined chart names just one of its kinds: a
  // `barChart` that also holds line and area series would otherwise be drawn as bars alone.
  if (isCombinationChart(chart)) return appendComboChart
  const family = chartFamily(chart.type)
  if (family === 'line') return appendLineChart
  if (family === 'area') return appendAreaChart
  return isHorizontal ? appendHorizontalBarChart : appendBarChart
}
