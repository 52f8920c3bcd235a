/*
 * Draws scatter and bubble charts on two value axes. Both renderers take their scales from the
 * same helper, record the limits on the SVG, turn x and y values into places in the plot, and add
 * marks and labels series by series before the legend. A scatter series puts its line beneath its
 * markers, and very large series have their markers merged into a few layered shapes. Bubbles are
 * sized against the largest size found in the whole chart. Points keep their original index
 * throughout, because values, x values and point formatting are looked up by it.
 */
import type { RenderSeries } from '../model/render-chart'
import { scatterValueScales, scatterXValues } from './axes'
import type { ChartKindRenderer } from './bars'
import { appendChartLegend } from './legend'
import { appendChartMarker, appendPointDataLabel } from './markers-and-labels'
import { blankFacts, chartBlankAwarePath, chartDisplayedValue, type ChartSeriesPoint, isPlaced } from './point-paths'
import {
  applyPointLineStyle,
  applySeriesLineStyle,
  chartDataPoint,
  chartSeriesFillColor,
  chartSeriesLineColor,
} from './series-styles'
import { appendSvg, clamped, classes, rounded, setAttributes, setFacts } from './svg'
import { isFiniteValue } from './value-scale'

/**
 * An entry without `smooth` leaves that choice to the series, whereas `smooth: true` overrules it.
 */
const STYLES: Readonly<Record<string, { line: boolean; markers: boolean; smooth?: boolean }>> = {
  marker: { line: false, markers: true },
  line: { line: true, markers: false },
  lineMarker: { line: true, markers: true },
  smooth: { line: true, markers: false, smooth: true },
  smoothMarker: { line: true, markers: true, smooth: true },
  none: { line: false, markers: false },
}

/** More points than these in a series aren't told apart, and would take a page seconds if each were an element. */
const MOST_SINGLE = 2000
/** No marker is larger, with its line. */
const MARKER = 10

/**
 * The points that are seen, in layers from the lowest. None of a layer covers another, so that it can be drawn at once; of
 * several in one place only the last is seen.
 */
function layersOf<Point extends { readonly x: number; readonly y: number }>(points: readonly Point[]): Point[][] {
  // Places are compared in thirds of a unit: x 10.0 and 10.1 both round to 30 and count as one,
  // 10.2 becomes 31. A Map keeps the last entry for a key, which is the point drawn on top.
  const shown = new Map(points.map((point) => [`${Math.round(point.x * 3)} ${Math.round(point.y * 3)}`, point]))
  const depths = new Map<string, number>()
  const layers: Point[][] = []
  for (const point of points) {
    if (shown.get(`${Math.round(point.x * 3)} ${Math.round(point.y * 3)}`) !== point) continue
    // A point goes one layer above the highest one used so far in its own cell and the eight
    // around it. With points at (5,5), (12,5) and (40,5), the second lies next to the first and
    // gets layer 1, while the third has no neighbours and shares layer 0 with the first. Going
    // through the points in order keeps later ones above earlier ones nearby.
    const [column, row] = [Math.floor(point.x / MARKER), Math.floor(point.y / MARKER)]
    let depth = 0
    for (const x of [column - 1, column, column + 1]) {
      for (const y of [row - 1, row, row + 1]) depth = Math.max(depth, depths.get(`${x} ${y}`) ?? 0)
    }
    // Stores the number of layers used, not the index of the top one, so an absent cell can count
    // as 0. A depth is reached only after the one below it, so `layers` has no holes.
    depths.set(`${column} ${row}`, depth + 1)
    ;(layers[depth] ??= []).push(point)
  }
  return layers
}

export const appendScatterChart: ChartKindRenderer = ({ context, svg, plot, prefix }, series, chart) => {
  const { dataLabels } = chart
  const { xScale, yScale } = scatterValueScales(series, chart)
  setFacts(svg, {
    chartScatterXMin: xScale.min,
    chartScatterXMax: xScale.max,
    chartScatterYMin: yScale.min,
    chartScatterYMax: yScale.max,
  })
  // A chart without a style shows markers; a style that isn't in the table shows neither line nor
  // markers, though labels are still drawn.
  const style = STYLES[chart.scatterStyle ?? 'marker'] ?? STYLES.none!
  for (const [index, one] of series.entries()) {
    const xs = scatterXValues(one)
    // Points that can't be shown stay in the list with NaN places, so that the path can tell where
    // a gap is. `blank` goes by the raw value, so a blank that is displayed as some number has a
    // place and is still reported as blank.
    const points = one.values.map((value, point): ChartSeriesPoint => {
      const x = xs[point]
      const shown = chartDisplayedValue(value, chart.displayBlanksAs)
      const isShown = isFiniteValue(x) && shown !== undefined
      return {
        x: isShown ? xScale.x(x, plot.x, plot.width) : NaN,
        y: isShown ? yScale.y(shown, plot.y + plot.height, plot.height) : NaN,
        index: point,
        blank: !isFiniteValue(x) || !isFiniteValue(value),
      }
    })
    const isSmooth = style.smooth ?? one.smooth ?? false
    // Some files draw only the markers of a style with lines.
    if (style.line && one.values.length > 1 && one.line?.color !== 'none') {
      const blanks = points.flatMap(({ blank, index: point }) => (blank ? [point] : []))
      const line = appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-series'),
        'data-chart-type': one.chartType ?? 'scatterChart',
        'data-chart-scatter-style': chart.scatterStyle,
        'data-chart-x-value-min': xScale.min,
        'data-chart-x-value-max': xScale.max,
        'data-chart-value-min': yScale.min,
        'data-chart-value-max': yScale.max,
        'data-chart-series-smooth': isSmooth,
        ...blankFacts(blanks, chart.displayBlanksAs),
        d: chartBlankAwarePath(points, chart.displayBlanksAs, isSmooth),
        fill: 'none',
        'stroke-linejoin': 'round',
        'stroke-linecap': 'round',
      })
      applySeriesLineStyle(line, one, index, 1.6)
    }
    const placed = points.filter(isPlaced)
    const defaults = { color: chartSeriesFillColor(one, index), lineColor: '#ffffff', size: 5 }
    // A layer is drawn by one call that takes its style from the first point, so a series with
    // formatting for single points is never merged. Exactly 2000 placed points are still drawn one
    // by one.
    const isCrowd = placed.length > MOST_SINGLE && !one.dataPoints?.length
    // Layers must be appended from the lowest up, or covered markers would come out on top.
    for (const [first, ...others] of style.markers && isCrowd ? layersOf(placed) : []) {
      appendChartMarker(context, svg, first!, one, first!.index, index, prefix, defaults, others)
    }
    // Labels are requested for merged points too; only the separate markers and their value
    // attributes are left out.
    for (const point of placed) {
      const value = chartDisplayedValue(one.values[point.index], chart.displayBlanksAs)!
      if (style.markers && !isCrowd) {
        const marker = appendChartMarker(context, svg, point, one, point.index, index, prefix, defaults)
        if (marker) setAttributes(marker, { 'data-chart-x-value': xs[point.index]!, 'data-chart-value': value })
      }
      const request = { series: one, pointIndex: point.index, value, point, dataLabels, className: prefix }
      appendPointDataLabel(context, svg, { ...request, defaultPosition: 'r' })
    }
  }
  appendChartLegend(context, svg, series, chart.type)
}

export const appendBubbleChart: ChartKindRenderer = ({ context, svg, plot, prefix }, series, chart) => {
  const { dataLabels } = chart
  const { xScale, yScale } = scatterValueScales(series, chart)
  const { sizeRepresents, showNegativeBubbles, bubbleScale } = chart
  setFacts(svg, {
    chartBubbleScale: bubbleScale,
    chartShowNegativeBubbles: showNegativeBubbles,
    chartSizeRepresents: sizeRepresents,
    chartBubbleXMin: xScale.min,
    chartBubbleXMax: xScale.max,
    chartBubbleYMin: yScale.min,
    chartBubbleYMax: yScale.max,
  })
  // Without sizes every bubble counts as 1. If the list is merely too short, the points beyond its
  // end have no size and are skipped below.
  const sizeOf = ({ bubbleSizes }: RenderSeries, point: number) => (bubbleSizes?.length ? bubbleSizes[point] : 1)
  const sizes = series.flatMap((one) => one.values.map((_, point) => sizeOf(one, point))).filter(isFiniteValue)
  // Starting from 1 avoids a division by zero when all sizes are 0, and keeps sizes below 1 from
  // being blown up to the full radius. Negative sizes count by their amount.
  const largest = sizes.reduce((most, size) => Math.max(most, Math.abs(size)), 1)
  const factor = clamped(bubbleScale ?? 100, 0, 300) / 100
  for (const [index, one] of series.entries()) {
    const xs = scatterXValues(one)
    for (const [point, value] of one.values.entries()) {
      const x = xs[point]
      const size = sizeOf(one, point)
      if (!isFiniteValue(x) || !isFiniteValue(value) || !isFiniteValue(size)) continue
      const isNegative = size < 0
      // Negative bubbles are hidden only by an explicit `false`; an undefined setting shows them.
      if (isNegative && showNegativeBubbles === false) continue
      const share = Math.abs(size) / largest
      // Before scaling, the radius runs from 1.5 to 6, so a size of 0 remains visible. For size 25
      // with a largest of 100 the share is 0.25: by area its root 0.5 gives 3.75, otherwise the
      // radius is 2.625 before rounding. A bubble scale of 200 doubles either.
      const radius = rounded((1.5 + 4.5 * (sizeRepresents === 'area' ? Math.sqrt(share) : share)) * factor)
      const place = { x: xScale.x(x, plot.x, plot.width), y: yScale.y(value, plot.y + plot.height, plot.height) }
      const bubble = appendSvg(context, svg, 'circle', {
        class: classes(prefix, 'chart-series'),
        cx: place.x,
        cy: place.y,
        r: radius,
        'data-chart-series-index': index,
        'data-chart-bubble-radius': radius,
        'data-chart-x-value': x,
        'data-chart-value': value,
        'data-chart-bubble-size': size,
        'data-chart-size-represents': sizeRepresents,
        'data-chart-bubble-negative': isNegative || undefined,
        fill: chartSeriesFillColor(one, index),
        'fill-opacity': isNegative ? 0.18 : undefined,
      })
      applyPointLineStyle(bubble, one, point, chartSeriesLineColor(one, index), 0.7, true)
      const own = chartDataPoint(one, point)
      // Has to follow the outline call, since that may write the dash pattern of the series, which
      // this replaces. A point with a line of its own keeps it.
      if (isNegative && !own?.line && !own?.lineColor) setAttributes(bubble, { 'stroke-dasharray': '1.4 1' })
      const request = { series: one, pointIndex: point, value, point: place, dataLabels, className: prefix }
      appendPointDataLabel(context, svg, { ...request, defaultPosition: 'r' })
    }
  }
  appendChartLegend(context, svg, series, chart.type)
}
