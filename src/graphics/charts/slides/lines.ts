/*
 * Draws line, combo and area charts as SVG. Each of the exported renderers works out its value
 * scale or scales and a function from category to x, then turns every series into points that the
 * outline and the data labels share. SVG paints in document order, so the order of the calls
 * decides what covers what: up-down bars and high-low lines go in before the lines they belong to,
 * and labels after the shapes of their series. Stacking is carried by one optional grouping
 * string; where it is undefined, a series stands on its own values. All the renderers end in
 * `finish`, which adds the category labels and the legend.
 */
import {
  combinedRole,
  isStackedChart,
  type RenderChart,
  type RenderLine,
  type RenderSeries,
} from '../model/render-chart'
import { type ChartKindRenderer, finishBar } from './bars'
import { barBands, barSlots, chartCategoryPlotIndex, linePointStep, linePointX } from './category-bands'
import { appendCategoryAxisLabels, categoryAxisOf, chartCategoryCenters } from './category-axis'
import { appendAreaEnd, appendRibbon, chartLayers } from './depth'
import { appendChartLegend } from './legend'
import { appendChartMarker, appendPointDataLabel } from './markers-and-labels'
import {
  applyChartPolylinePoints,
  blankFacts,
  chartAreaPath,
  chartBlankIndices,
  chartDisplayedValue,
  type ChartSeriesPoint,
  chartSeriesPoints,
  lineElementName,
} from './point-paths'
import { applyChartBarCorners, applyChartLineStyle, applySeriesLineStyle, chartSeriesFillColor } from './series-styles'
import { appendSvg, type ChartPaper, clamped, classes, rounded } from './svg'
import {
  chartCategoryAxisCrossing,
  chartCategoryCount,
  chartFoot,
  chartSeriesScales,
  chartStackedEnd,
  chartStackedValue,
  type ChartValueScale,
  computeChartValueScale,
  isFiniteValue,
} from './value-scale'

/**
 * Gives undefined for a chart that is not stacked even if it carries a grouping, so callers can
 * use the result both as the test for stacking and as the kind of it.
 */
const stackingOf = (chart: RenderChart): string | undefined => (isStackedChart(chart) ? chart.grouping : undefined)

/** Where a point stands: on its value, or on top of the series below it. */
const heightOf = (series: readonly RenderSeries[], index: number, category: number, value: number, grouping?: string) =>
  grouping ? (chartStackedEnd(series, category, index, grouping) ?? value) : value

/**
 * The default centers are derived from the plot. A caller that places its categories in another
 * way has to pass its own, or the labels would not stand under what was drawn; the combo chart
 * does so.
 */
function finish(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  centers: readonly number[] = chartCategoryCenters(paper.plot, series, chart),
): void {
  appendCategoryAxisLabels(paper, series, centers, categoryAxisOf(chart), chart.date1904)
  appendChartLegend(paper.context, paper.svg, series, chart.type)
}

/**
 * Drop lines, up-down bars and high-low lines are measured on the primary scale, while each series
 * is placed on the scale that belongs to it. These helpers run before the loop over the series, so
 * that lines, markers and labels are painted over them.
 */
export const appendLineChart: ChartKindRenderer = (paper, series, chart) => {
  const { plot } = paper
  const grouping = stackingOf(chart)
  const scales = chartSeriesScales(series, chart)
  const count = chartCategoryCount(series)
  // The category is turned into its plot index first, because the place along the axis need not be
  // the place in the data. Everything in this chart that needs an x goes through this function,
  // which keeps the parts aligned.
  const x = (category: number) => linePointX(plot, chartCategoryPlotIndex(category, count, chart), count, chart)
  const y = (value: number) => scales.primaryScale.y(value, plot.y + plot.height, plot.height)
  appendDropLines(paper, series, chart, scales.primaryScale, x, y)
  const step = linePointStep(plot, count, chart)
  // Stacked series share a single layer, so just one is asked for, and the loop below takes paper
  // 0 for each of them. Without layers everything goes on the given paper.
  const layers = chartLayers(paper, grouping ? 1 : series.length)
  appendUpDownBars(paper, series, chart, x, step, y)
  appendHighLowLines(paper, series, chart, x, y)
  for (const [index, one] of series.entries()) {
    const scale = scales.scaleForSeries(one)
    // Stacking happens here, in value units, before the scale turns the result into y. The points
    // therefore already stand at the stacked height, and markers and labels follow without knowing
    // of it.
    const place = (value: number, category: number) =>
      scale.y(heightOf(series, index, category, value, grouping), plot.y + plot.height, plot.height)
    const points = chartSeriesPoints(one, chart.displayBlanksAs, x, place)
    const facts = { 'data-chart-type': one.chartType ?? chart.type ?? 'lineChart', ...rangeFacts(scale) }
    const own = layers?.papers[grouping ? 0 : index] ?? paper
    if (layers) appendRibbon(own, points, layers.depth, chartSeriesFillColor(one, index))
    // The edge of a strip is no line of its own.
    appendLineSeries(own, layers ? { ...one, line: { width: 0.1 } } : one, index, points, chart, facts)
    // This takes the series as it was given, not the copy with the thin line, so that the override
    // for layers stays confined to the outline.
    appendPoints(own, one, index, points, chart)
  }
  finish(paper, series, chart)
}

const rangeFacts = ({ min, max }: ChartValueScale) => ({ 'data-chart-value-min': min, 'data-chart-value-max': max })

/**
 * The blanks and the smoothing choose the element, and the same two go to the function that writes
 * the points. Change them together, or the points may be written for another kind of element.
 */
function appendLineSeries(
  { context, svg, prefix }: ChartPaper,
  series: RenderSeries,
  index: number,
  points: readonly ChartSeriesPoint[],
  { displayBlanksAs }: RenderChart,
  facts: Readonly<Record<string, string | number | undefined>>,
): void {
  const blanks = chartBlankIndices(series)
  const line = appendSvg(context, svg, lineElementName(blanks, series.smooth), {
    class: classes(prefix, 'chart-series'),
    ...facts,
    'data-chart-series-index': index,
    'data-chart-series-smooth': series.smooth,
  })
  applyChartPolylinePoints(line, points, blanks, displayBlanksAs, series.smooth)
  applySeriesLineStyle(line, series, index, 2)
}

/** Markers and labels. */
function appendPoints(
  { context, svg, prefix }: ChartPaper,
  series: RenderSeries,
  index: number,
  points: readonly ChartSeriesPoint[],
  { displayBlanksAs, dataLabels }: RenderChart,
): void {
  // Values are looked up by the index that the point carries, not by its position in the list. A
  // value that is not displayed gets neither marker nor label. The marker comes first, so the
  // label is painted over it.
  for (const point of points) {
    const value = chartDisplayedValue(series.values[point.index], displayBlanksAs)
    if (value === undefined) continue
    appendChartMarker(context, svg, point, series, point.index, index, prefix)
    const request = { series, pointIndex: point.index, value, point, dataLabels, className: prefix }
    appendPointDataLabel(context, svg, { ...request, defaultPosition: 't' })
  }
}

type Along = (category: number) => number
type Up = (value: number) => number

/**
 * Drop lines and high-low lines share this and differ just in name, facts and path, so a change of
 * color or width here reaches both.
 */
function appendStroke(
  { context, svg, prefix }: ChartPaper,
  name: string,
  facts: Readonly<Record<string, number>>,
  path: string,
  line: RenderLine,
): void {
  const element = appendSvg(context, svg, 'path', { class: classes(prefix, name), ...facts, d: path, fill: 'none' })
  applyChartLineStyle(element, line, '#404040', 0.19)
}

/** From the points down to the category axis. */
function appendDropLines(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  scale: ChartValueScale,
  x: Along,
  y: Up,
): void {
  if (!chart.dropLine) return
  // The foot is the same for every drop line, so it is computed and rounded once. It is already a
  // y in the drawing and goes into the path without passing through the scale.
  const foot = rounded(chartCategoryAxisCrossing(paper.plot, scale, chart.axes?.value))
  for (const [index, { values }] of series.entries()) {
    for (const [category, value] of values.entries()) {
      // A blank has no height to drop from and is skipped, however the chart displays its blanks.
      if (!isFiniteValue(value)) continue
      const facts = {
        'data-chart-series-index': index,
        'data-chart-category-index': category,
        'data-chart-value': value,
      }
      // `V` takes an absolute y: a point at x 40 and y 20 with the foot at 90 gives `M40 20V90`.
      const path = `M${rounded(x(category))} ${y(value)}V${foot}`
      appendStroke(paper, 'chart-drop-line', facts, path, chart.dropLine)
    }
  }
}

/** Between the highest and the lowest series. */
function appendHighLowLines(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  { highLowLine }: RenderChart,
  x: Along,
  y: Up,
): void {
  if (!highLowLine) return
  for (let category = 0; category < chartCategoryCount(series); category++) {
    // A series shorter than the longest one yields undefined here and is filtered out together
    // with the blanks. Values of 3, 8 and a blank leave 3 and 8, so the line runs from 8 down to
    // 3.
    const values = series.map(({ values: all }) => all[category]).filter(isFiniteValue)
    // One value alone has no distance to show. Two equal values do pass and give a line of no
    // length.
    if (values.length < 2) continue
    const [high, low] = [Math.max(...values), Math.min(...values)]
    const facts = { 'data-chart-category-index': category, 'data-chart-high-value': high, 'data-chart-low-value': low }
    const path = `M${rounded(x(category))} ${y(high)}V${y(low)}`
    appendStroke(paper, 'chart-high-low-line', facts, path, highLowLine)
  }
}

/** Between the first and the last series: what was gained or lost. */
function appendUpDownBars(
  { context, svg, plot, prefix }: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  x: Along,
  step: number,
  y: Up,
): void {
  // Just the first and the last series count, in the order of the list; those between them have no
  // influence. The length check also backs the non-null assertion on the first one.
  const { upDownBars: bars } = chart
  if (!bars || series.length < 2) return
  const [first, last] = [series[0]!, series.at(-1)!]
  const count = chartCategoryCount([first, last])
  // The gap is a percentage of the bar width, so bar and gap together fill one step: a step of 20
  // with a gap of 150 gives 100 * 20 / 250 = 8. A negative gap counts as 0. Without a step to
  // divide, a quarter of the plot is taken.
  const nominal = step ? (100 * step) / (Math.max(0, bars.gapWidth ?? 150) + 100) : plot.width / 4
  // The bar takes at most 85 percent of the step, so neighbors stay apart even with a gap of 0: a
  // step of 20 then gives 17. The minimum of 2 is applied last and wins over that limit when steps
  // are tiny.
  const width = rounded(Math.max(2, Math.min(0.85 * (step || plot.width), nominal)))
  for (let category = 0; category < count; category++) {
    const [start, end] = [first.values[category], last.values[category]]
    // Both ends are needed for a bar, and equal ends would give one without height, so such
    // categories are left out.
    if (!isFiniteValue(start) || !isFiniteValue(end) || start === end) continue
    const isUp = end > start
    const center = x(category)
    // The larger value supplies the top edge, whichever series it comes from. On a scale where
    // larger values lie higher, a loss gets a positive height just like a gain, and the direction
    // shows in fill and line alone.
    const [top, bottom] = [y(Math.max(start, end)), y(Math.min(start, end))]
    // At the outermost categories half of a bar could stick out of the plot, so its left edge is
    // clamped. In a plot from 10 to 110 a bar 8 wide starts between 10 and 102.
    const bar = appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-up-down-bar'),
      'data-chart-category-index': category,
      'data-chart-up-down': isUp ? 'up' : 'down',
      'data-chart-start-value': start,
      'data-chart-end-value': end,
      x: rounded(clamped(center - width / 2, plot.x, plot.x + plot.width - width)),
      y: rounded(top),
      width,
      height: rounded(bottom - top),
      fill: isUp ? (bars.upFill ?? '#ffffff') : (bars.downFill ?? '#6b7280'),
    })
    applyChartLineStyle(bar, isUp ? bars.upLine : bars.downLine, '#404040', 0.19)
  }
}

/** Columns with lines before them, each on its own axis if the file says so. */
export const appendComboChart: ChartKindRenderer = (paper, series, chart) => {
  // Areas are painted first, then bars, then lines, whatever their order in the chart. Each group
  // is a filtered list, so the position in the full list is looked up again for colors and facts.
  const { context, svg, plot, prefix } = paper
  const { bars } = barSlots(series, chart)
  const areas = series.filter((one) => combinedRole(one) === 'area')
  const lines = series.filter((one) => combinedRole(one) === 'line')
  const grouping = stackingOf(chart)
  const scales = chartSeriesScales(series, chart)
  // Counted over all series, so that areas, bars and lines agree on the categories even if some of
  // them have fewer values.
  const count = chartCategoryCount(series)
  const bands = barBands(plot.width, series, chart)
  const bottom = plot.y + plot.height
  const factsOf = (one: RenderSeries, scale: ChartValueScale) => ({
    'data-chart-value-axis-id': one.valueAxisId,
    'data-chart-axis-role': scales.axisRoleForSeries(one),
    ...rangeFacts(scale),
  })
  // Areas and lines use the centers of the bar bands, not the x of a line chart; otherwise their
  // points would stand beside the columns of the same category.
  const center = (category: number) => bands.categoryCenter(chartCategoryPlotIndex(category, count, chart), plot.x)

  // No grouping enters here: in a combo chart the bars are stacked, while areas and lines stand on
  // their own values.
  const pointsOf = (one: RenderSeries, scale: ChartValueScale) =>
    chartSeriesPoints(one, chart.displayBlanksAs, center, (value) => scale.y(value, bottom, plot.height))

  for (const one of areas) {
    const index = series.indexOf(one)
    const scale = scales.scaleForSeries(one)
    // Each area is closed down to the foot of its own scale, which can differ between two areas on
    // different axes.
    const foot = scale.y(chartFoot(chart.axes?.value, scale), bottom, plot.height)
    appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-series', 'chart-area'),
      'data-chart-type': one.chartType,
      'data-chart-series-index': index,
      ...factsOf(one, scale),
      d: chartAreaPath(
        pointsOf(one, scale).map((point) => ({ ...point, baseline: foot })),
        chart.displayBlanksAs,
      ),
      fill: chartSeriesFillColor(one, index),
    })
  }
  // `slot` counts among the bars and decides the place within the band; `index` counts among all
  // series and decides the color. Mixing them up would leave gaps where areas or lines stand in
  // the list.
  for (const [slot, one] of bars.entries()) {
    const index = series.indexOf(one)
    const scale = scales.scaleForSeries(one)
    for (const [category, value] of one.values.entries()) {
      // A blank draws nothing, but its slot stays reserved, so the other bars of the category do
      // not move.
      if (!isFiniteValue(value)) continue
      const place = chartCategoryPlotIndex(category, count, chart)
      // A stacked bar starts where its own share ends downwards: if the stack reaches 15 and the
      // share of this bar is 5, it runs from 10 to 15. Otherwise it runs from the foot of its
      // scale to its value.
      const end = heightOf(bars, slot, category, value, grouping)
      const start = grouping
        ? end - chartStackedValue(value, category, bars, grouping)
        : chartFoot(chart.axes?.value, scale)
      // Stacked bars all take the offset of slot 0 and so stand on one another; the others are set
      // side by side.
      const x = rounded(plot.x + bands.categoryStart(place) + bands.seriesOffset(grouping ? 0 : slot))
      const bar = appendSvg(context, svg, 'rect', {
        class: classes(prefix, 'chart-series'),
        x,
        y: scale.verticalRangeStart(start, end, bottom, plot.height),
        width: bands.barSize,
        height: scale.rangeSize(start, end, plot.height),
        'data-chart-type': one.chartType ?? 'barChart',
        'data-chart-category-index': category,
        'data-chart-category-plot-index': place,
        'data-chart-series-index': index,
        ...factsOf(one, scale),
        'data-chart-gap-width': bands.gapWidth,
        'data-chart-overlap': bands.overlap,
      })
      applyChartBarCorners(bar, chart)
      finishBar(paper, bar, one, index, chart, {
        pointIndex: category,
        value,
        scale,
        orientation: 'vertical',
        center: x + bands.barSize / 2,
        ...(grouping && { range: { start, end } }),
      })
    }
  }
  // With several lines on different axes, the scale of the first one measures the up-down bars and
  // high-low lines. One category's share of the plot serves as the step: 120 divided by 6
  // categories gives 20.
  if (lines[0]) {
    const scale = scales.scaleForSeries(lines[0])
    const y = (value: number) => scale.y(value, bottom, plot.height)
    appendUpDownBars(paper, lines, chart, center, plot.width / count, y)
    appendHighLowLines(paper, lines, chart, center, y)
  }
  for (const one of lines) {
    const index = series.indexOf(one)
    const scale = scales.scaleForSeries(one)
    const points = pointsOf(one, scale)
    const facts = { 'data-chart-type': one.chartType ?? 'lineChart', ...factsOf(one, scale) }
    appendLineSeries(paper, one, index, points, chart, facts)
    appendPoints(paper, one, index, points, chart)
  }
  // Passing these centers keeps the category labels under the bands.
  const centers = Array.from({ length: count }, (_, category) => center(category))
  finish(paper, series, chart, centers)
}

/**
 * Unlike the other renderers here, this one uses a single scale for all series. For each series it
 * fixes start and end in value units first and derives the filled area, the line on top and the
 * labels from them.
 */
export const appendAreaChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, plot, prefix } = paper
  const { dataLabels } = chart
  const grouping = stackingOf(chart)
  const scale = computeChartValueScale(series, chart.axes?.value, grouping)
  const count = chartCategoryCount(series)
  const blanksAs = chart.displayBlanksAs
  const x = (category: number) => linePointX(plot, chartCategoryPlotIndex(category, count, chart), count, chart)
  const y = (value: number) => scale.y(value, plot.y + plot.height, plot.height)
  // This foot is still a value, not a y; it goes through `y` later together with the stacked
  // starts.
  const foot = chartFoot(chart.axes?.value, scale)
  const layers = chartLayers(paper, grouping ? 1 : series.length)
  for (const [index, one] of series.entries()) {
    const own = layers?.papers[grouping ? 0 : index] ?? paper
    const { svg } = own
    const fill = chartSeriesFillColor(one, index)
    // Every category gets an entry, blanks too, so that lookups by category cannot miss. A stacked
    // area starts at the top of the series before it, the first one at 0. A blank ends where it
    // starts, which gives the area no thickness there.
    const ends = one.values.map((value, category) => {
      const below = grouping && index > 0 ? (chartStackedEnd(series, category, index - 1, grouping) ?? 0) : 0
      const end = isFiniteValue(value) ? heightOf(series, index, category, value, grouping) : grouping ? below : foot
      return { start: grouping ? below : foot, end }
    })
    // The value offered by the callback is ignored: the end for the category already includes
    // stacking and the treatment of blanks.
    const points = chartSeriesPoints(one, blanksAs, x, (_, category) => y(ends[category]!.end))
    const withFoot = points.map((point, category) => ({ ...point, baseline: y(ends[category]!.start) }))
    const blanks = chartBlankIndices(one)
    const facts = {
      'data-chart-type': one.chartType ?? chart.type ?? 'areaChart',
      'data-chart-series-index': index,
      'data-chart-stacked': grouping !== undefined,
      ...rangeFacts(scale),
    }
    if (layers) {
      appendRibbon(own, points, layers.depth, fill)
      // The side face belongs at the rightmost point. It is searched by x, since the last category
      // need not be plotted last.
      appendAreaEnd(
        own,
        withFoot.reduce((last, point) => (point.x > last.x ? point : last)),
        layers.depth,
        fill,
      )
    }
    // Runs along the top and back along the foot. Points 0,5 and 10,3 over a baseline of 20 give
    // 0,5 10,3 10,20 0,20, which the polygon closes by itself.
    const outline = [...withFoot, ...withFoot.toReversed().map((point) => ({ ...point, y: point.baseline }))]
    // A polygon can only be one closed shape, so a series with blanks is drawn as a path instead.
    appendSvg(context, svg, blanks.length > 0 ? 'path' : 'polygon', {
      class: classes(prefix, 'chart-area', ...(grouping ? ['chart-stacked-area'] : [])),
      ...facts,
      ...blankFacts(blanks, blanksAs),
      ...(blanks.length > 0
        ? { d: chartAreaPath(withFoot, blanksAs) }
        : { points: outline.map((point) => `${rounded(point.x)},${rounded(point.y)}`).join(' ') }),
      fill,
      stroke: 'none',
    })
    // The area itself has no stroke. This separate line follows just its upper edge, so the sides
    // and the foot stay without an outline.
    const line = appendSvg(context, svg, lineElementName(blanks), {
      class: classes(prefix, 'chart-series'),
      ...facts,
      ...(grouping && {
        'data-chart-stack-start-values': ends.map(({ start }) => rounded(start)).join(' '),
        'data-chart-stack-end-values': ends.map(({ end }) => rounded(end)).join(' '),
      }),
    })
    applyChartPolylinePoints(line, points, blanks, blanksAs)
    applySeriesLineStyle(line, one, index, 1.6)
    for (const point of points) {
      const value = chartDisplayedValue(one.values[point.index], blanksAs)
      if (value === undefined) continue
      // In a stack the label refers to the middle of its own band: from 10 to 30 it is placed by
      // the height of 20. Without stacking it refers to the point on the line.
      const { start, end } = ends[point.index]!
      const place = grouping ? { x: point.x, y: y((start + end) / 2) } : point
      const request = { series: one, pointIndex: point.index, value, point: place, dataLabels, className: prefix }
      appendPointDataLabel(context, svg, { ...request, defaultPosition: 't' })
    }
  }
  finish(paper, series, chart)
}
