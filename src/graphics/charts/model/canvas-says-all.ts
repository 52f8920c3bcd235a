/*
 * Sorts charts into those that the canvas draws in full and those that are left to the drawing
 * that slides use. The chart's kind, axes and extras are settled first, then its series one by
 * one; a single feature outside the plain set is enough for a no.
 */
import { chartKind } from '../kinds'
import type { RenderChart, RenderSeries } from './render-chart'

const DRAWN = new Set(['column', 'bar', 'line', 'pie', 'doughnut', 'scatter'])

/** Whether the chart canvas can draw a chart as it is; others it shows as slides do. */
export function canvasSaysAll(chart: RenderChart): boolean {
  const { axes = {}, series } = chart
  const kind = chartKind(chart.type, chart)
  const isPlain = !chart.chartTypes && DRAWN.has(kind?.name ?? '')
  const all = Object.values(axes)
  // A setting that an axis leaves out counts as its plain default, so an empty axis passes, while
  // a `logBase` of 10 or a `crossesAt` of 5 doesn't.
  const hasPlainAxes = all.every(
    ({ logBase = 0, orientation = 'minMax', crosses = 'autoZero', crossesAt = 0, displayUnits }) =>
      logBase <= 1 && orientation === 'minMax' && crosses === 'autoZero' && crossesAt === 0 && !displayUnits,
  )
  const variesByPoint = chart.varyColors === true && kind?.family === 'bar'
  const hasMore = chart.upDownBars ?? chart.dropLine ?? chart.highLowLine ?? chart.seriesLine ?? chart.dataTable
  return isPlain && hasPlainAxes && !variesByPoint && !hasMore && !axes.date && series.every(isPlainSeries)
}

const isPlainSeries = ({
  trendlines = [],
  errorBars = [],
  explosion,
  dataPoints,
  fillGradient,
}: RenderSeries): boolean =>
  trendlines.length <= 1 &&
  trendlines.every(
    ({ type, forward, backward }) => /^(?:linear|movingAverage)$/.test(type ?? '') && !forward && !backward,
  ) &&
  errorBars.length <= 1 &&
  errorBars.every(({ valueType, direction, noEndCap }) => valueType !== 'cust' && direction !== 'x' && !noEndCap) &&
  !explosion &&
  !fillGradient &&
  !dataPoints?.some((point) => point.explosion)
