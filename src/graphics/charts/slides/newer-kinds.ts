/*
 * Draws six chart kinds as plain SVG shapes: treemap, sunburst, funnel, waterfall, histogram and
 * box with whiskers. Every renderer first reduces its series to what it can draw and hands over to
 * the empty-chart fallback when nothing is left, so the geometry below that check can divide by
 * totals and counts. It then records on the svg which approximation was used, and walks the data
 * while adding shapes, labels and data attributes. No state outlives a call except the elements
 * added to the svg. Later elements paint over earlier ones, so the order of the append calls
 * matters.
 */
import type { RenderSeries } from '../model/render-chart'
import { formatChartValue } from '../value-formats'
import { appendCategoryAxisLabels, categoryAxisOf } from './category-axis'
import type { ChartKindRenderer } from './bars'
import { chartCategoryBandLayout } from './category-bands'
import { appendEmptyChartFallback } from './frame'
import {
  chartBoxSummary,
  chartPointLabelText,
  chartPointsOf,
  type ChartPointValue,
  chartPositivePointsOf,
  mergeChartDataLabels,
} from './label-texts'
import { appendChartLegend } from './legend'
import { appendChartDataLabel } from './markers-and-labels'
import {
  applyChartLineStyle,
  applyChartPointFill,
  applyPointLineStyle,
  applyPointOutline,
  chartPointColor,
  chartSeriesFillColor,
  chartSeriesLineColor,
  paletteColor,
} from './series-styles'
import { appendSvg, clamped, classes, rounded, setFacts } from './svg'
import { lettersIn, textWidth, truncateChartText } from './text-width'
import { computeChartValueScale, isFiniteValue } from './value-scale'

/**
 * The index is the position in the series list as given, not among the groups that remain, so
 * colours and data attributes still point at the right series when an empty one was left out.
 */
interface SeriesGroup {
  readonly series: RenderSeries
  readonly index: number
  readonly points: readonly ChartPointValue[]
  readonly total: number
}

/**
 * A series whose positive points add up to nothing yields no group. Each total is therefore above
 * zero, and the shares worked out from it cannot divide by zero.
 */
const groupsOf = (series: readonly RenderSeries[]): SeriesGroup[] =>
  series.flatMap((one, index) => {
    const points = chartPositivePointsOf(one)
    const total = points.reduce((sum, { value }) => sum + value, 0)
    return total > 0 ? [{ series: one, index, points, total }] : []
  })

const WHITE_TEXT = { fill: '#ffffff', 'font-weight': 700 }

/** A column for each series, cut into its points. */
export const appendTreemapChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const { dataLabels } = chart
  const groups = groupsOf(series)
  const type = chart.type ?? 'treemapChart'
  const grandTotal = groups.reduce((sum, { total }) => sum + total, 0)
  if (grandTotal <= 0) return appendEmptyChartFallback(context, svg, prefix, type)
  setFacts(svg, { chartApproximation: 'slice-dice-treemap' })
  let x = plot.x
  for (const { series: one, index, points, total } of groups) {
    // Columns share the plot width by their totals: with totals of 30 and 10 on a width of 80 they
    // are 60 and 20 wide.
    const width = (plot.width * total) / grandTotal
    appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-treemap-group'),
      'data-chart-type': type,
      'data-chart-series-index': index,
      'data-chart-series-total': total,
      x: rounded(x),
      y: rounded(plot.y),
      width: rounded(width),
      height: rounded(plot.height),
      fill: 'none',
      stroke: '#ffffff',
      'stroke-width': 0.7,
    })
    // Each column begins again at the top, and its cells share the full plot height by value. The
    // position advances by unrounded heights, so rounding errors do not pile up down the column.
    let y = plot.y
    for (const { value, categoryIndex, category } of points) {
      const height = (plot.height * value) / total
      const facts = { 'data-chart-series-index': index, 'data-chart-category-index': categoryIndex }
      const cell = appendSvg(context, svg, 'rect', {
        class: classes(prefix, 'chart-series', 'chart-treemap-cell'),
        'data-chart-type': type,
        ...facts,
        'data-chart-category': category,
        'data-chart-value': value,
        'data-chart-group-total': total,
        'data-chart-layout': 'slice-dice',
        x: rounded(x),
        y: rounded(y),
        width: rounded(width),
        height: rounded(height),
      })
      applyChartPointFill(cell, one, categoryIndex, index, chart.varyColors ?? true, value)
      applyPointOutline(cell, one, categoryIndex, '#ffffff', 0.5)
      // Smaller cells stay without text but are still drawn. The label is the configured text
      // where there is one, otherwise the category name.
      if (width >= 10 && height >= 6) {
        const text = chartPointLabelText(dataLabels, one, categoryIndex, value, total) ?? category
        const place = { x: rounded(x + 1.6), y: rounded(y + Math.min(height - 1.4, 4)), 'font-size': 3 }
        const label = { class: classes(prefix, 'chart-treemap-label'), ...facts, ...place, ...WHITE_TEXT }
        // Allows about one letter for every two units of width, so a cell 25 wide keeps 12
        // letters.
        appendSvg(context, svg, 'text', label, truncateChartText(text, Math.max(4, Math.floor(width / 2))))
      }
      y += height
    }
    // The series name goes at the foot of the column and must come after the cells, which would
    // otherwise cover it.
    if (one.name && width >= 12) {
      const place = { x: rounded(x + 1.6), y: rounded(plot.y + plot.height - 1.8) }
      const look = { 'font-size': 2.7, fill: '#ffffff', opacity: 0.8 }
      const facts = { class: classes(prefix, 'chart-treemap-series-label'), 'data-chart-series-index': index }
      const text = truncateChartText(one.name, Math.max(4, Math.floor(width / 2.4)))
      appendSvg(context, svg, 'text', { ...facts, ...place, ...look }, text)
    }
    x += width
  }
}

/** A sector of a ring, or of a disc when there is no inner radius. */
export function chartRingSectorPath(
  cx: number,
  cy: number,
  inner: number,
  outer: number,
  start: number,
  end: number,
): string {
  // SVG leaves out an arc whose two ends coincide, so the sweep is held just above zero and just
  // below a full turn. A series with a single point asks for exactly a full turn.
  const sweep = clamped(end - start, 0.0001, 2 * Math.PI - 0.0001)
  // SVG's y axis points down, so growing angles run clockwise and -π/2 is twelve o'clock.
  const at = (radius: number, angle: number) =>
    `${rounded(cx + radius * Math.cos(angle))} ${rounded(cy + radius * Math.sin(angle))}`
  // Taken from the clamped sweep and not from the given end, so that both arcs and the joining
  // line agree on one angle.
  const last = start + sweep
  // Two arcs fit between the same ends; the flag picks the longer one once the sweep passes half a
  // turn, as for 3π/2.
  const large = sweep > Math.PI ? 1 : 0
  const outerArc = `A ${outer} ${outer} 0 ${large} 1 ${at(outer, last)}`
  if (inner <= 0.01) return `M ${rounded(cx)} ${rounded(cy)} L ${at(outer, start)} ${outerArc} Z`
  // Runs clockwise along the outer edge, steps inwards, and returns along the inner edge with the
  // sweep flag at 0, because that arc is drawn in the opposite direction.
  return `M ${at(outer, start)} ${outerArc} L ${at(inner, last)} A ${inner} ${inner} 0 ${large} 0 ${at(inner, start)} Z`
}

/** A ring for each series, the first in the middle. */
export const appendSunburstChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const { dataLabels } = chart
  const groups = groupsOf(series)
  const type = chart.type ?? 'sunburstChart'
  if (groups.length === 0) return appendEmptyChartFallback(context, svg, prefix, type)
  setFacts(svg, { chartApproximation: 'radial-sunburst' })
  const [cx, cy] = [plot.x + plot.width / 2, plot.y + plot.height / 2]
  // The thickness of one ring: half the shorter side less a margin of 2, but at least 6, shared
  // among the rings. A plot of 60 by 40 with two series gives (20 - 2) / 2 = 9.
  const width = rounded(Math.max(6, Math.min(plot.width, plot.height) / 2 - 2) / groups.length)
  // The ring number counts only the series that are drawn, so an empty series leaves no gap, while
  // the index keeps its place in the given list.
  for (const [ring, { series: one, index, points, total }] of groups.entries()) {
    // Every ring starts at twelve o'clock and makes one full turn, since its slices are shares of
    // that ring's own total.
    let angle = -Math.PI / 2
    for (const { value, categoryIndex, category } of points) {
      const start = angle
      const sweep = (2 * Math.PI * value) / total
      angle += sweep
      const facts = { 'data-chart-series-index': index, 'data-chart-category-index': categoryIndex }
      appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-series', 'chart-sunburst-slice'),
        'data-chart-type': type,
        ...facts,
        'data-chart-category': category,
        'data-chart-value': value,
        'data-chart-ring-index': ring,
        'data-chart-layout': 'radial',
        'data-chart-start-angle': rounded(start),
        'data-chart-end-angle': rounded(angle),
        d: chartRingSectorPath(cx, cy, ring * width, (ring + 1) * width, start, angle),
        fill: chartPointColor(one, categoryIndex, index, chart.varyColors ?? true),
        stroke: '#ffffff',
        'stroke-width': 0.45,
      })
      // Slices of up to 0.35 radians, about 20 degrees, and rings no thicker than 5 get no label.
      if (sweep <= 0.35 || width <= 5) continue
      const text = chartPointLabelText(dataLabels, one, categoryIndex, value, total) ?? category
      const [distance, middle] = [(ring + 0.58) * width, start + sweep / 2]
      const place = { x: rounded(cx + distance * Math.cos(middle)), y: rounded(cy + distance * Math.sin(middle) + 1) }
      // A name stays between the edges of its ring.
      const size = rounded(clamped((0.95 * width) / textWidth(text, 1), 2, 2.8))
      const look = { 'text-anchor': 'middle', 'font-size': size, fill: '#ffffff' }
      // Allows ten letters per radian of sweep. Outside the innermost ring the text must also fit
      // the thickness of the ring, so the smaller of the two limits counts.
      const room = ring === 0 ? 10 * sweep : Math.min(10 * sweep, lettersIn(width, size))
      const short = truncateChartText(text, Math.max(4, Math.floor(room)))
      appendSvg(
        context,
        svg,
        'text',
        { class: classes(prefix, 'chart-sunburst-label'), ...facts, ...place, ...look },
        short,
      )
    }
  }
  appendChartLegend(context, svg, series)
}

/**
 * A row of trapezoids, one for each positive point of all series, in the order given and without
 * sorting. All rows are equally high; only their widths show the values.
 */
export const appendFunnelChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const { dataLabels } = chart
  const type = chart.type ?? 'funnelChart'
  const segments = series.flatMap((one, index) => chartPositivePointsOf(one).map((point) => ({ one, index, ...point })))
  if (segments.length === 0) return appendEmptyChartFallback(context, svg, prefix, type)
  setFacts(svg, { chartApproximation: 'centered-funnel' })
  // Starts from 1, so values that are all below 1 do not fill the plot: a lone 0.5 is drawn at
  // half its width.
  const largest = segments.reduce((most, { value }) => Math.max(most, value), 1)
  const height = plot.height / segments.length
  const center = plot.x + plot.width / 2
  for (const [row, { one, index, value, categoryIndex, category }] of segments.entries()) {
    const y = plot.y + row * height
    const top = Math.max(6, (plot.width * value) / largest)
    // The lower edge takes the width of the next segment's upper edge, so the sides run on. The
    // last one narrows to 72 percent of its own value. On a width of 100, the values 50 and 25
    // give edges of 100 to 50, then 50 to 36. The minimums of 6 and 4 keep tiny values visible.
    const bottom = Math.max(4, (plot.width * (segments[row + 1]?.value ?? 0.72 * value)) / largest)
    const corners = [
      [center - top / 2, y],
      [center + top / 2, y],
      [center + bottom / 2, y + height],
      [center - bottom / 2, y + height],
    ]
    const facts = { 'data-chart-series-index': index, 'data-chart-category-index': categoryIndex }
    const segment = appendSvg(context, svg, 'polygon', {
      class: classes(prefix, 'chart-series', 'chart-funnel-segment'),
      'data-chart-type': type,
      ...facts,
      'data-chart-category': category,
      'data-chart-value': value,
      'data-chart-value-max': largest,
      'data-chart-layout': 'centered-funnel',
      points: corners.map((corner) => corner.map(rounded).join(',')).join(' '),
    })
    applyChartPointFill(segment, one, categoryIndex, index, chart.varyColors ?? true, value)
    applyPointOutline(segment, one, categoryIndex, '#ffffff', 0.55)
    // A row this low has no height for a line of text; its segment has already been drawn.
    if (height < 3) continue
    const text = chartPointLabelText(dataLabels, one, categoryIndex, value) ?? `${category} ${formatChartValue(value)}`
    // What has no room inside stands beside its segment.
    const isInside = top >= 14 && textWidth(text, 3) <= 0.44 * (top + bottom)
    const label = {
      class: classes(prefix, 'chart-funnel-label'),
      ...facts,
      x: rounded(isInside ? center : center + Math.max(top, bottom) / 2 + 1),
      y: rounded(y + height / 2 + 1.1),
      'text-anchor': isInside ? 'middle' : 'start',
      'font-size': 3,
      ...(isInside ? WHITE_TEXT : { fill: '#373d3f' }),
    }
    // Text inside has passed the width test and is not cut. Text beside the segment gets one
    // letter per 1.6 units up to the right edge of the plot, but at least four.
    const room = isInside ? Infinity : Math.floor((plot.x + plot.width - label.x) / 1.6)
    appendSvg(context, svg, 'text', label, truncateChartText(text, Math.max(4, room)))
  }
}

/** What each point adds to the sum of those before it. */
export const appendWaterfallChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const { dataLabels } = chart
  const type = chart.type ?? 'waterfallChart'
  // Only the first series is drawn; further ones are ignored.
  const [first] = series
  const points = first ? chartPointsOf(first) : []
  if (!first || points.length === 0) return appendEmptyChartFallback(context, svg, prefix, type)
  setFacts(svg, { chartApproximation: 'running-total-waterfall' })
  let total = 0
  const bars = points.map((point) => {
    // Subtotals are listed by category index, not by position among the bars. Such a bar starts at
    // zero, and its own value replaces the running total. With 100, -30, a subtotal of 70 and then
    // 20, the bars span 0 to 100, 100 to 70, 0 to 70 and 70 to 90.
    const isTotal = first.subtotals?.includes(point.categoryIndex) === true
    const start = isTotal ? 0 : total
    total = start + point.value
    return { ...point, isTotal, start, end: total }
  })
  // The scale must cover the levels that bars reach, not the size of the steps, so it is computed
  // from starts and ends. The first bar starts at 0, which puts zero among those values.
  const scale = computeChartValueScale([{ values: bars.flatMap(({ start, end }) => [start, end]) }], chart.axes?.value)
  const bands = chartCategoryBandLayout(plot.width, bars.length, 1, chart.gapWidth, chart.overlap)
  const y = (value: number) => scale.y(value, plot.y + plot.height, plot.height)
  const left = (bar: number) => rounded(plot.x + bands.categoryStart(bar))
  for (const [bar, { value, categoryIndex, category, isTotal, start, end }] of bars.entries()) {
    // A falling step ends below its start, so the two are ordered before they become edges;
    // otherwise the height would be negative.
    const [top, bottom] = [y(Math.max(start, end)), y(Math.min(start, end))]
    // Used only for ordinary rising steps. A negative value is red first of all, even on a
    // subtotal, and then subtotals and the last bar are green.
    const own = chartPointColor(first, categoryIndex, 0, chart.varyColors)
    const rect = appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-series', 'chart-waterfall-bar'),
      'data-chart-type': type,
      'data-chart-series-index': 0,
      'data-chart-category-index': categoryIndex,
      'data-chart-category': category,
      'data-chart-value': value,
      'data-chart-waterfall-start': start,
      'data-chart-waterfall-end': end,
      'data-chart-value-min': scale.min,
      'data-chart-value-max': scale.max,
      'data-chart-layout': 'running-total',
      x: left(bar),
      y: rounded(top),
      width: bands.barSize,
      height: rounded(Math.max(0.8, bottom - top)),
      fill: value < 0 ? '#C00000' : isTotal || bar === bars.length - 1 ? '#70AD47' : own,
    })
    applyPointLineStyle(rect, first, categoryIndex, '#ffffff', 0.55, true)
    // A dashed line leads from the right edge of the previous bar, at the level where that bar
    // ended, to the left edge of this one. The first bar has nothing before it.
    if (bar > 0) {
      appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-waterfall-connector'),
        'data-chart-category-index': categoryIndex,
        d: `M${rounded(left(bar - 1) + bands.barSize)} ${y(bars[bar - 1]!.end)}H${left(bar)}`,
        fill: 'none',
        stroke: '#8c959f',
        'stroke-width': 0.45,
        'stroke-dasharray': '1.2 1',
      })
    }
    // Without a configured label the bar shows the total reached so far, not its own step.
    const text = chartPointLabelText(dataLabels, first, categoryIndex, value) ?? formatChartValue(end)
    const center = left(bar) + bands.barSize / 2
    // Labels stand below falling bars and above all others.
    appendChartDataLabel(context, svg, { x: center, y: value < 0 ? bottom + 3.2 : top - 1.2 }, text, prefix, {
      settings: mergeChartDataLabels(dataLabels, first),
      point: categoryIndex,
      source: { x: center, y: top },
      series: first,
    })
  }
  appendSvg(context, svg, 'path', {
    class: classes(prefix, 'chart-waterfall-baseline'),
    d: `M${rounded(plot.x)} ${y(0)}H${rounded(plot.x + plot.width)}`,
    fill: 'none',
    stroke: '#8c959f',
    'stroke-width': 0.5,
  })
  // The axis gets a copy of the series holding just the drawn points, so that its categories match
  // the bars one to one.
  const named = { ...first, categories: bars.map(({ category }) => category), values: bars.map(({ value }) => value) }
  const centers = bands.categoryCenters(plot.x)
  appendCategoryAxisLabels(paper, [named], centers, categoryAxisOf(chart), chart.date1904)
}

/** How often values fall into each of up to ten ranges. */
export const appendHistogramChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const type = chart.type ?? 'histogramChart'
  // All series are pooled into one distribution, and entries that are not finite numbers are
  // dropped.
  const values = series.flatMap(({ values: all }) => all.filter(isFiniteValue))
  if (values.length === 0) return appendEmptyChartFallback(context, svg, prefix, type)
  // Reducing without a start value throws on an empty array, so the check above has to come first.
  const low = values.reduce((least, value) => Math.min(least, value))
  const high = values.reduce((most, value) => Math.max(most, value))
  // The square root of the number of values, rounded up: 20 values give 5 bins, while 150 would
  // give 13 and are held at 10.
  const count = clamped(Math.ceil(Math.sqrt(values.length)), 1, 10)
  // A spread below 1 counts as 1, so equal values do not lead to a width of zero. Four values of 7
  // give two bins of 0.5, and all four land in the first.
  const width = Math.max(1, high - low) / count
  const bins = Array.from({ length: count }, () => 0)
  // A value on a boundary belongs to the upper bin, except the highest one, which would fall past
  // the end and is clamped into the last. From 0 to 10 in five bins, 4 goes to bin 2, and 10 goes
  // to bin 4 instead of 5.
  for (const value of values) bins[clamped(Math.floor((value - low) / width), 0, count - 1)]!++
  setFacts(svg, {
    chartApproximation: 'histogram-bins',
    chartHistogramBinCount: count,
    chartHistogramMin: low,
    chartHistogramMax: high,
  })
  const tallest = Math.max(...bins, 1)
  const slot = plot.width / count
  const bottom = plot.y + plot.height
  for (const [bin, amount] of bins.entries()) {
    const height = (plot.height * amount) / tallest
    // Empty bins still get a thin bar of 0.8. The last bin reports the highest value as its upper
    // bound, though never less than its own lower bound.
    appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-series', 'chart-histogram-bin'),
      'data-chart-type': type,
      'data-chart-bin-index': bin,
      'data-chart-bin-min': rounded(low + bin * width),
      'data-chart-bin-max': rounded(bin === count - 1 ? Math.max(high, low + bin * width) : low + (bin + 1) * width),
      'data-chart-bin-count': amount,
      'data-chart-layout': 'histogram-bins',
      x: rounded(plot.x + bin * slot + 0.5),
      y: rounded(bottom - height),
      width: rounded(Math.max(1, slot - 1)),
      height: rounded(Math.max(0.8, height)),
      fill: series[0]?.color ?? paletteColor(bin),
      stroke: '#ffffff',
      'stroke-width': 0.45,
    })
    const place = { x: plot.x + (bin + 0.5) * slot, y: bottom - height - 1 }
    // An empty bin shows no zero.
    if (amount) appendChartDataLabel(context, svg, place, String(amount), prefix)
  }
}

/** The spread of each series: its ends, quarters and middle. */
export const appendBoxWhiskerChart: ChartKindRenderer = (paper, series, chart) => {
  const { context, svg, plot, prefix } = paper
  const type = chart.type ?? 'boxWhiskerChart'
  const boxes = series.flatMap((one, index) => {
    // A series without a summary is left out, but the others keep their original index for colours
    // and names.
    const summary = chartBoxSummary(one.values)
    return summary ? [{ one, index, ...summary }] : []
  })
  if (boxes.length === 0) return appendEmptyChartFallback(context, svg, prefix, type)
  setFacts(svg, { chartApproximation: 'box-whisker-summary' })
  // The ends are enough for the scale, as the quarters and the middle lie between them.
  const scale = computeChartValueScale([{ values: boxes.flatMap(({ min, max }) => [min, max]) }], chart.axes?.value)
  const bands = chartCategoryBandLayout(plot.width, boxes.length, 1, chart.gapWidth, chart.overlap)
  const y = (value: number) => scale.y(value, plot.y + plot.height, plot.height)
  // The place counts the boxes drawn and sets the position; the index refers to the given list. If
  // the second of three series drops out, the third has place 1 and index 2.
  for (const [place, { one, index, min, q1, median, q3, max }] of boxes.entries()) {
    const center = plot.x + bands.categoryStart(place) + bands.barSize / 2
    const width = Math.max(4, 0.78 * bands.barSize)
    const [left, right] = [rounded(center - width / 2), rounded(center + width / 2)]
    const facts = { 'data-chart-type': type, 'data-chart-series-index': index }
    // One path holds the line from highest to lowest and both end caps. It runs the whole way and
    // comes before the box, whose half-transparent fill lets it show through.
    const whisker = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-box-whisker-line'),
      ...facts,
      'data-chart-min': min,
      'data-chart-max': max,
      'data-chart-layout': 'box-whisker-summary',
      d: `M${rounded(center)} ${y(max)}V${y(min)} M${left} ${y(max)}H${right} M${left} ${y(min)}H${right}`,
      fill: 'none',
    })
    // The upper quarter is the top edge. When both quarters coincide, a minimum height of 0.8
    // keeps the box visible.
    const box = appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-series', 'chart-box-whisker-box'),
      ...facts,
      'data-chart-series-name': one.name || undefined,
      'data-chart-min': min,
      'data-chart-q1': q1,
      'data-chart-median': median,
      'data-chart-q3': q3,
      'data-chart-max': max,
      'data-chart-layout': 'box-whisker-summary',
      x: left,
      y: y(q3),
      width: rounded(width),
      height: rounded(Math.max(0.8, y(q1) - y(q3))),
      fill: chartSeriesFillColor(one, index),
      'fill-opacity': 0.45,
    })
    for (const part of [whisker, box]) applyChartLineStyle(part, one.line, chartSeriesLineColor(one, index), 0.75)
    // Added after the box so that the middle line lies on top of it, in a fixed dark colour
    // whatever the series style.
    appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-box-whisker-median'),
      'data-chart-series-index': index,
      'data-chart-median': median,
      d: `M${left} ${y(median)}H${right}`,
      fill: 'none',
      stroke: '#24292f',
      'stroke-width': 0.8,
    })
  }
  // Here the series themselves are the categories. An unnamed one is numbered by its place in the
  // given list, counted from 1.
  const categories = boxes.map(({ one, index }) => one.name || `Series ${index + 1}`)
  // The axis labels expect series with categories, so one is put together with a value for each
  // box, its median.
  const named = [{ categories, values: boxes.map(({ median }) => median) }]
  appendCategoryAxisLabels(paper, named, bands.categoryCenters(plot.x), categoryAxisOf(chart))
}
