/*
 * Draws bar charts, upright or lying, side by side or stacked, flat or with depth. Both renderers
 * draw the bars first, then the category names and the legend; the lying one also needs the scale
 * that the bars were drawn with for its value axis. Each finite value becomes a start and an end
 * on its series' scale, then a rect or the outline of a solid, then gets its colours, faces and
 * label. Thickness and position come from the category bands, so bars and names agree on where a
 * category is.
 */
import { isDeepBarChart, isStackedChart, type RenderChart, type RenderSeries } from '../model/render-chart'
import { appendHorizontalBarAxes } from './axes'
import { barBands, chartCategoryPlotIndex } from './category-bands'
import {
  appendCategoryAxisLabels,
  appendHorizontalCategoryAxisLabels,
  categoryAxisOf,
  chartCategoryCenters,
  horizontalCenters,
} from './category-axis'
import { appendBarFaces, barDepth, chartLayers } from './depth'
import { appendBarLegend } from './legend'
import { appendBarDataLabel } from './markers-and-labels'
import {
  applyChartBarCorners,
  applyChartLineStyle,
  applyChartPointFill,
  applyPointLineStyle,
  chartSeriesLineColor,
} from './series-styles'
import { appendSolidFaces, isRoundOrPointed, type Solid, solidOutline } from './solids'
import { appendSvg, type ChartBox, type ChartPaper, clamped, classes, rounded } from './svg'
import {
  chartCategoryCount,
  chartFoot,
  chartSeriesScales,
  chartStackedEnd,
  chartStackedValue,
  type ChartValueScale,
  consideredValues,
  isFiniteValue,
} from './value-scale'

export type ChartKindRenderer = (paper: ChartPaper, series: readonly RenderSeries[], chart: RenderChart) => void

export const appendBarChart: ChartKindRenderer = (paper, series, chart) => {
  appendBars(paper, series, chart, 'vertical')
  const centers = chartCategoryCenters(paper.plot, series, chart)
  appendCategoryAxisLabels(paper, series, centers, categoryAxisOf(chart), chart.date1904)
  appendBarLegend(paper.context, paper.svg, series, chart)
}

export const appendHorizontalBarChart: ChartKindRenderer = (paper, series, chart) => {
  // The scale returned here is handed on, so that the axes measure as the bars did.
  const scale = appendBars(paper, series, chart, 'horizontal')
  appendHorizontalBarAxes(paper, series, chart, scale)
  const centers = horizontalCenters(paper.plot, series, chart)
  appendHorizontalCategoryAxisLabels(paper, series, centers, categoryAxisOf(chart), chart.date1904)
  appendBarLegend(paper.context, paper.svg, series, chart)
}

type BarLabel = Parameters<typeof appendBarDataLabel>[2]

/** Gives a bar its colours and its label. */
export function finishBar(
  paper: ChartPaper,
  bar: Element,
  series: RenderSeries,
  index: number,
  { varyColors, dataLabels }: RenderChart,
  label: Omit<BarLabel, 'series' | 'plot' | 'dataLabels' | 'className'>,
  solid?: Solid,
): void {
  const { context, svg, plot, prefix } = paper
  const { pointIndex, value } = label
  applyChartPointFill(bar, series, pointIndex, index, varyColors, value)
  applyPointLineStyle(bar, series, pointIndex, chartSeriesLineColor(series, index), 0.8)
  // A solid brings its own faces; a bar without one goes to appendBarFaces as the plain rect it
  // is.
  if (solid) appendSolidFaces(paper, solid, bar.getAttribute('fill') ?? 'none')
  else appendBarFaces(paper, bar)
  appendBarDataLabel(context, svg, { ...label, series, plot, dataLabels, className: prefix })
}

function appendBars(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  orientation: 'vertical' | 'horizontal',
) {
  const { context, plot, prefix } = paper
  const isVertical = orientation === 'vertical'
  const isStacked = isStackedChart(chart)
  // Only charts whose series stand behind each other have layers, one paper for each series.
  const layers = isDeepBarChart(chart) ? chartLayers(paper, series.length)?.papers : undefined
  const scales = chartSeriesScales(series, chart)
  const length = isVertical ? plot.width : plot.height
  const origin = isVertical ? plot.x : plot.y
  const bands = barBands(length, series, chart)
  const count = chartCategoryCount(series)
  const bottom = plot.y + plot.height
  // Bars that lie on their side begin at the bottom, the series too.
  const slotOf = (index: number) => (isStacked || layers ? 0 : isVertical ? index : series.length - 1 - index)
  // The edge of a bar with the smaller coordinate. In a plot 100 wide from 0, with four
  // categories, two series, a gap of 150 and no overlap, a bar is 25 / 3.5 = 7.14 thick; the
  // second series of the category at place 1 begins at 25 + 5.36 + 7.14 = 37.5.
  const sideOf = (category: number, index: number) =>
    rounded(
      origin + bands.categoryStart(chartCategoryPlotIndex(category, count, chart)) + bands.seriesOffset(slotOf(index)),
    )

  // Where bars that aren't stacked begin, asked per series because series may have different
  // scales.
  const footOf = (one: RenderSeries) => chartFoot(chart.axes?.value, scales.scaleForSeries(one))

  // Start and end are values, not coordinates. The end may be below the start, for negative
  // values, so the scale is given both to find the edge and the size.
  const drawBar = (one: RenderSeries, index: number, category: number, value: number, start: number, end: number) => {
    const side = sideOf(category, index)
    const scale = scales.scaleForSeries(one)
    const place = isVertical
      ? {
          x: side,
          y: scale.verticalRangeStart(start, end, bottom, plot.height),
          width: bands.barSize,
          height: scale.rangeSize(start, end, plot.height),
        }
      : {
          x: scale.horizontalRangeStart(start, end, plot.x, plot.width),
          y: side,
          width: scale.rangeSize(start, end, plot.width),
          height: bands.barSize,
        }
    // With layers the bar, its faces and its label go to the paper of its series.
    const own = layers?.[index] ?? paper
    const solid = solidOf(own, one, category, place, scale, start, end)
    const bar = appendSvg(context, own.svg, solid ? 'path' : 'rect', {
      class: classes(prefix, 'chart-series'),
      ...(solid ? { d: solidOutline(solid) } : place),
      ...(isStacked && { 'data-chart-stacked': true, 'data-chart-grouping': chart.grouping ?? 'stacked' }),
      'data-chart-category-index': category,
      'data-chart-category-plot-index': chartCategoryPlotIndex(category, count, chart),
      'data-chart-series-index': index,
      ...(isStacked && { 'data-chart-stack-start': rounded(start), 'data-chart-stack-end': rounded(end) }),
      'data-chart-gap-width': bands.gapWidth,
      'data-chart-overlap': bands.overlap,
      'data-chart-value-min': scale.min,
      'data-chart-value-max': scale.max,
    })
    // Stacked bars keep square corners, and a solid is a path, not a rect.
    if (!isStacked && !solid) applyChartBarCorners(bar, chart)
    const label = {
      pointIndex: category,
      value,
      scale,
      orientation,
      center: side + bands.barSize / 2,
      ...(isStacked && { range: { start, end } }),
    }
    finishBar(own, bar, one, index, chart, label, solid)
  }

  /** What a bar with depth is when it isn't a box. Pointed ones end at its value, at its stack's or at the largest. */
  function solidOf(
    { svg }: ChartPaper,
    one: RenderSeries,
    category: number,
    box: ChartBox,
    scale: ChartValueScale,
    start: number,
    end: number,
  ): Solid | undefined {
    // The shape of a series wins over that of the chart. Without depth nothing but a plain bar is
    // drawn, whatever the shape.
    const shape = one.barShape ?? chart.barShape
    const depth = barDepth(svg)
    if (!depth || !isRoundOrPointed(shape)) return undefined
    // The bars among which the tip is sought: all series for shapes that run to the largest value,
    // the series of this one category for a stack, else just this bar.
    const rivals = shape?.endsWith('ToMax')
      ? series
      : isStacked
        ? series.map(({ values }) => ({ values: [values[category] ?? null] }))
        : [{ values: [end] }]
    const sign = end < start ? -1 : 1
    // Multiplying by the sign before and after lets one maximum serve both directions: for
    // downward ends of -30 and -50 it compares 30 and 50 and gives -50.
    const tip = Math.max(...consideredValues(rivals, chart.grouping).map((value) => value * sign)) * sign
    // A stack narrows as one body, so its parts are measured from 0 and not from where each
    // begins.
    const foot = isStacked ? 0 : start
    const endOf = (value: number) => ({
      at: isVertical ? scale.y(value, bottom, plot.height) : scale.x(value, plot.x, plot.width),
      share: shape === 'cylinder' ? 1 : clamped((tip - value) / (tip - foot || 1), 0, 1),
    })
    return { isRound: !shape?.startsWith('pyramid'), isVertical, box, depth, ends: [endOf(start), endOf(end)] }
  }

  if (isStacked) {
    for (let category = 0; category < count; category++) {
      // Values above and below zero pile up apart: 3, -2 and 4 give bars from 0 to 3, 0 to -2 and
      // 3 to 7. The sums start anew for each category.
      const sums = { above: 0, below: 0 }
      for (const [index, one] of series.entries()) {
        const value = one.values[category]
        // Gaps draw nothing and leave the sums as they are, so the next series sits right on the
        // previous one.
        if (!isFiniteValue(value)) continue
        const side = value < 0 ? 'below' : 'above'
        const start = sums[side]
        // Adds the value as the grouping counts it, which need not be the raw one; the raw value
        // still goes to the label.
        sums[side] += chartStackedValue(value, category, series, chart.grouping)
        drawBar(one, index, category, value, start, sums[side])
      }
    }
    if (chart.seriesLine) appendStackedSeriesLines()
  } else {
    for (const [index, one] of series.entries()) {
      for (const [category, value] of one.values.entries()) {
        if (isFiniteValue(value)) drawBar(one, index, category, value, footOf(one), value)
      }
    }
  }
  return scales.primaryScale

  /** Join the ends of neighbouring stacks. */
  function appendStackedSeriesLines() {
    for (const index of series.keys()) {
      for (let category = 0; category + 1 < count; category++) {
        const [from, to] = [category, category + 1].map((one) => chartStackedEnd(series, one, index, chart.grouping))
        // No line where either neighbour has no end for this series.
        if (from === undefined || to === undefined) continue
        const [one, two] = [sideOf(category, index), sideOf(category + 1, index)]
        // From the edge that looks at the neighbour to the neighbour's.
        const [near, far] = one < two ? [one + bands.barSize, two] : [one, two + bands.barSize]
        const [start, end] = [from, to].map((value) =>
          isVertical
            ? scales.primaryScale.y(value, bottom, plot.height)
            : scales.primaryScale.x(value, plot.x, plot.width),
        )
        const line = appendSvg(context, paper.svg, 'line', {
          class: classes(prefix, 'chart-series-line'),
          'data-chart-series-index': index,
          'data-chart-from-category-index': category,
          'data-chart-to-category-index': category + 1,
          'data-chart-grouping': chart.grouping ?? 'stacked',
          'data-chart-start-value': rounded(from),
          'data-chart-end-value': rounded(to),
          ...(isVertical
            ? { x1: rounded(near), y1: start, x2: rounded(far), y2: end }
            : { x1: start, y1: rounded(near), x2: end, y2: rounded(far) }),
        })
        applyChartLineStyle(line, chart.seriesLine, '#404040', 0.19)
      }
    }
  }
}
