import {
  chartFamily,
  type ChartElementRecord,
  isCombinationChart,
  isHorizontalBarChart,
  type RenderChart,
  type RenderSeries,
} from '../model/render-chart'
import {
  appendChartAxis,
  appendChartAxisTitles,
  appendChartCategoryGridlines,
  appendChartMajorGridlines,
  appendChartMinorGridlines,
  appendHorizontalValueGridlines,
  appendScatterValueAxes,
  appendScatterValueAxisTitles,
  appendSecondaryValueAxis,
  appendValueAxisLabels,
  categoryAxisOf,
} from './axes'
import { appendBarChart, appendHorizontalBarChart, type ChartKindRenderer } from './bars'
import { appendChartDataTable, appendChartFallback, appendChartPlotArea } from './frame'
import { chartSeriesWithGradientPaint } from './gradient-paint'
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
import type { ChartBox, ChartContext } from './svg'
import { chartSeriesScales, normalizePercentStackedAxis } from './value-scale'

const NEWER_KINDS: Readonly<Record<string, ChartKindRenderer>> = {
  treemapChart: appendTreemapChart,
  sunburstChart: appendSunburstChart,
  funnelChart: appendFunnelChart,
  waterfallChart: appendWaterfallChart,
  histogramChart: appendHistogramChart,
  boxWhiskerChart: appendBoxWhiskerChart,
}

/** The last part of a path or an address. */
function fileNameFromUrl(path: string): string {
  const name = path
    .replace(/[?#].*$/s, '')
    .replace(/\/+$/, '')
    .split('/')
    .at(-1)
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
    const detail = element.chartLoadError || (element.chartPath && fileNameFromUrl(element.chartPath)) || element.name
    return appendChartFallback(context, svg, prefix, 'Chart unavailable', detail, 'missing')
  }
  const { type, dataLabels } = chart
  const family = chartFamily(type)
  if (!family)
    return appendChartFallback(context, svg, prefix, 'Unsupported chart', type ?? 'chart', 'unsupported', type)
  const filled = chart.series.filter(({ values }) => values.length > 0)
  const series = chartSeriesWithGradientPaint(context, svg, filled)
  if (series.length === 0) return appendChartFallback(context, svg, prefix, 'No chart data', type, 'empty', type)

  if (family === 'pie') {
    const holeSize = type === 'doughnutChart' ? (chart.holeSize ?? 50) : undefined
    appendPieChart(context, svg, series, holeSize, dataLabels, prefix, chart.firstSliceAngle, chart)
  } else {
    const plot = chartPlotAreaBox(svg)
    appendChartPlotArea(context, svg, plot, chart.plotFill, chart.plotLine, undefined, prefix)
    if (family === 'surface') appendSurfaceChart(context, svg, plot, series, prefix, chart)
    else if (family === 'ownAxes') appendOwnAxesChart(context, svg, plot, series, prefix, chart)
    else appendCategoryChart(context, svg, plot, series, prefix, normalizePercentStackedAxis(chart))
  }
  appendChartDataTable(context, svg, series, chart.dataTable, prefix)
}

function appendOwnAxesChart(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  prefix: string,
  chart: RenderChart,
): void {
  const { type = '', dataLabels } = chart
  if (type === 'radarChart') {
    return appendRadarChart(context, svg, plot, series, prefix, dataLabels, chart.radarStyle, chart)
  }
  const newer = NEWER_KINDS[type]
  if (newer) return newer(context, svg, plot, series, prefix, dataLabels, chart)
  appendScatterValueAxes(context, svg, plot, series, chart, prefix)
  const append = type === 'bubbleChart' ? appendBubbleChart : appendScatterChart
  append(context, svg, plot, series, dataLabels, prefix, chart)
  appendScatterValueAxisTitles(context, svg, plot, chart, prefix)
}

/** Bars, lines and areas: what stands in front is drawn last. */
function appendCategoryChart(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  prefix: string,
  chart: RenderChart,
): void {
  const { axes, dataLabels } = chart
  const value = axes?.value
  const category = categoryAxisOf(chart)
  const { primaryScale, secondaryScale } = chartSeriesScales(series, chart)
  const isHorizontal = isHorizontalBarChart(chart)
  const levels = ['minor', 'major'] as const

  for (const level of levels) {
    if (!value?.[`${level}Gridlines`]) continue
    const line = value[`${level}Gridline`]
    if (isHorizontal) {
      appendHorizontalValueGridlines(context, svg, plot, prefix, level, line, value, primaryScale)
    } else {
      const append = level === 'major' ? appendChartMajorGridlines : appendChartMinorGridlines
      append(context, svg, plot, prefix, line, value, primaryScale)
    }
  }
  for (const level of levels) {
    if (!category?.[`${level}Gridlines`]) continue
    const line = category[`${level}Gridline`]
    appendChartCategoryGridlines(context, svg, plot, series, chart, prefix, level, line, isHorizontal)
  }
  if (!isHorizontal) {
    appendChartAxis(context, svg, plot, series, chart, prefix, primaryScale)
    if (value?.visible !== false) {
      const isPercent = chart.grouping === 'percentStacked'
      appendValueAxisLabels(context, svg, plot, primaryScale, value, prefix, 'value', isPercent)
    }
    const secondary = axes?.secondaryValue
    if (secondary && secondary.visible !== false) {
      appendSecondaryValueAxis(context, svg, plot, secondaryScale, secondary, prefix)
    }
  }
  kindOf(chart, isHorizontal)(context, svg, plot, series, prefix, dataLabels, chart)
  appendChartAxisTitles(context, svg, plot, axes, prefix, isHorizontal)
}

function kindOf(chart: RenderChart, isHorizontal: boolean): ChartKindRenderer {
  if (isCombinationChart(chart)) return appendComboChart
  const family = chartFamily(chart.type)
  if (family === 'line') return appendLineChart
  if (family === 'area') return appendAreaChart
  return isHorizontal ? appendHorizontalBarChart : appendBarChart
}
