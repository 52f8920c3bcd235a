/*
 * Works out where the points of a series stand in the plot, and draws trend lines and error bars
 * there as SVG paths. The plot box is read from the SVG itself, so the chart must have been drawn
 * before `appendChartAnalysisMetadata` is called. Trend lines and error bars both get their places
 * from `chartPointPosition`, and charts for which it finds no place get neither. Values are turned
 * into coordinates by the scale of the series, or by a shared pair of scales where both axes carry
 * values.
 */
import { chartFamily, chartKind } from '../kinds'
import {
  isCombinationChart,
  isHorizontalBarChart,
  type RenderChart,
  type RenderSeries,
  type RenderTrendline,
} from '../model/render-chart'
import { trendCurve, trendTexts } from '../trend'
import { scatterValueScales, scatterXValues } from './axes'
import { barBands, barSlots, chartCategoryPlotIndex, linePointX } from './category-bands'
import { chartPlotAreaBox } from './legend'
import { chartPolylinePath } from './point-paths'
import { applyChartLineStyle, chartSeriesFillColor, chartSeriesLineColor } from './series-styles'
import { appendSvg, type ChartBox, type ChartContext, clamped, classes, rounded } from './svg'
import { chartCategoryCount, chartSeriesScales, type ChartValueScale, isFiniteValue } from './value-scale'

/**
 * `orientation` is the way the values run: for `horizontal`, `x` comes from the value and `y` from
 * the category.
 */
interface PointPosition {
  readonly x: number
  readonly y: number
  readonly orientation: 'vertical' | 'horizontal'
}

/** Where a point stands; nothing in charts without axes. */
export function chartPointPosition(
  plot: ChartBox,
  allSeries: readonly RenderSeries[],
  series: RenderSeries,
  point: number,
  value: number,
  scale: ChartValueScale,
  chart: RenderChart,
): PointPosition | undefined {
  if (hasValuesAcross(chart)) {
    const x = scatterXValues(series)[point]
    if (!isFiniteValue(x)) return undefined
    // The `scale` passed in serves the upright values only. The one across is worked out from all
    // series, so `allSeries` must be the full list, or points would move against each other.
    const { xScale } = scatterValueScales(allSeries, chart)
    const y = scale.y(value, plot.y + plot.height, plot.height)
    return { x: xScale.x(x, plot.x, plot.width), y, orientation: 'vertical' }
  }
  const isCombination = isCombinationChart({ series: allSeries })
  // The type of the single series counts only in a combination; otherwise the chart's type decides
  // for all of them.
  const family = chartFamily((isCombination ? series.chartType : undefined) ?? chart.type)
  const count = chartCategoryCount(allSeries)
  const place = chartCategoryPlotIndex(point, count, chart)
  const y = scale.y(value, plot.y + plot.height, plot.height)
  const isLine = family === 'line' || family === 'area'
  if (isLine && !isCombination) return { x: linePointX(plot, place, count, chart), y, orientation: 'vertical' }
  // In a combination, lines use the centres of the bar bands, so that their points line up with
  // the groups of bars.
  if (isLine)
    return { x: barBands(plot.width, allSeries, chart).categoryCenter(place, plot.x), y, orientation: 'vertical' }
  if (family !== 'bar') return undefined
  const isHorizontal = isHorizontalBarChart({ ...chart, series: allSeries })
  const bands = barBands(isHorizontal ? plot.height : plot.width, allSeries, chart)
  const { bars, count: slots } = barSlots(allSeries, chart)
  // `indexOf` compares by identity, so `series` must be the very object from the list; one that
  // isn't found falls back to slot 0. Where there is a single slot, all series share it.
  const slot = slots === 1 ? 0 : Math.max(0, bars.indexOf(series))
  // Slots of lying bars are counted from the other end: of three, slot 0 takes offset 2 and slot 2
  // takes offset 0.
  const offset = bands.seriesOffset(isHorizontal ? slots - 1 - slot : slot)
  const center = bands.categoryStart(place) + offset + bands.barSize / 2
  return isHorizontal
    ? { x: scale.x(value, plot.x, plot.width), y: rounded(plot.y + center), orientation: 'horizontal' }
    : { x: rounded(plot.x + center), y, orientation: 'vertical' }
}

export interface ChartTrendlinePath {
  readonly path: string
  readonly rendered: 'linear' | 'curve'
}

/**
 * An empty list would give NaN. `errorAmount` asks for a mean only with two values or more.
 */
const meanOf = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length

/** Categories count from 1. */
function trendPoints(series: RenderSeries, isByValue: boolean) {
  const xs = isByValue ? scatterXValues(series) : series.values.map((_, point) => point + 1)
  // Gaps are dropped after the numbering, so they keep their width: the values 4, null, 6 give
  // points at x 1 and 3, not 1 and 2.
  return series.values.flatMap((y, point) => {
    const x = xs[point]
    return isFiniteValue(x) && isFiniteValue(y) ? [{ x, y }] : []
  })
}

/** The trend of a series within the plot. Categories count from 1. */
export function chartTrendlinePath(
  plot: ChartBox,
  allSeries: readonly RenderSeries[],
  series: RenderSeries,
  scale: ChartValueScale,
  trendline: RenderTrendline,
  chart: RenderChart,
): ChartTrendlinePath | undefined {
  const isByValue = hasValuesAcross(chart)
  const points = trendPoints(series, isByValue)
  // The value 0 is a filler, as only the coordinate along the categories is used from these
  // positions.
  const positionOf = (point: number) => chartPointPosition(plot, allSeries, series, point, 0, scale, chart)
  const [first, second] = [positionOf(0), positionOf(1)]
  const { xScale } = isByValue ? scatterValueScales(allSeries, chart) : {}
  const isLying = first?.orientation === 'horizontal'
  // Turns an x of the trend into a coordinate, also between or beyond the categories. With the
  // first category at 10 and the second at 30, an x of 2.5 gives 10 + 1.5 * 20 = 40.
  const along = (x: number) => {
    if (xScale) return plot.x + ((x - xScale.min) / (xScale.max - xScale.min)) * plot.width
    const [from, to] = [first!, second!].map((one) => (isLying ? one.y : one.x)) as [number, number]
    return from + (x - 1) * (to - from)
  }
  // The `!` in `along` rely on this guard, so it has to stay ahead of the first call, which is in
  // the loop below.
  if (!xScale && (!first || !second)) return undefined
  const [start, length] = isLying ? [plot.y, plot.height] : [plot.x, plot.width]
  const places = trendCurve(points, trendline).flatMap(({ x, y }) => {
    const at = along(x)
    // Points outside of the plot are dropped, not moved to its edge. The slack of 0.01 keeps those
    // that rounding has put just past an end.
    const isInside = y >= scale.min && y <= scale.max && at >= start - 0.01 && at <= start + length + 0.01
    if (!isInside) return []
    return isLying
      ? [{ x: scale.x(y, plot.x, plot.width), y: at }]
      : [{ x: at, y: scale.y(y, plot.y + plot.height, plot.height) }]
  })
  // After the dropping there may be one point or none, which makes no line.
  if (places.length < 2) return undefined
  const { type = 'linear' } = trendline
  // A straight line needs its ends only.
  return type === 'linear'
    ? { path: chartPolylinePath([places[0]!, places.at(-1)!]), rendered: 'linear' }
    : { path: chartPolylinePath(places), rendered: 'curve' }
}

const hasValuesAcross = ({ type }: RenderChart): boolean => chartKind(type)?.axes === 'values'

/** Lays trend lines and error bars over a drawn chart. */
export function appendChartAnalysisMetadata(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  prefix: string,
  chart: RenderChart,
): void {
  // Without any trend line or error bar the SVG isn't even searched for its plot area.
  if (!series.some(({ trendlines, errorBars }) => trendlines?.length || errorBars?.length)) return
  const plot = chartPlotAreaBox(svg)
  const scales = chartSeriesScales(series, chart)
  // Scatter-like charts have one upright scale for all series. In others a series may have its
  // own, so the scale is asked for each time.
  const scaleOf = (one: RenderSeries) =>
    hasValuesAcross(chart) ? scatterValueScales(series, chart).yScale : scales.scaleForSeries(one)
  for (const [index, one] of series.entries()) {
    for (const [number, trendline] of (one.trendlines ?? []).entries()) {
      const drawn = chartTrendlinePath(plot, series, one, scaleOf(one), trendline, chart)
      if (!drawn) continue
      const line = appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-trendline'),
        d: drawn.path,
        'data-trendline-rendered': drawn.rendered,
        fill: 'none',
        'data-series-index': index,
        'data-trendline-index': number,
        'data-trendline-type': trendline.type,
        'data-trendline-name': trendline.name,
      })
      applyChartLineStyle(line, trendline.line, trendline.lineColor ?? analysisColor(one, index), 0.38)
      const texts = trendTexts(trendPoints(one, hasValuesAcross(chart)), trendline)
      // Reads the end of the line back from the path's text: `M10 20L30 5` gives x 30 and y 5.
      // This holds only while the path consists of absolute M and L commands with spaces between
      // the numbers.
      const [x, y] = drawn.path
        .split(/[ML ]+/)
        .slice(-2)
        .map(Number) as [number, number]
      // Rows are 3 apart, and the last stands 1.5 above the line's end. With the plot's top at 10,
      // two rows for an end at y 30 go to 25.5 and 28.5. For an end at 15 they would pass the top,
      // so they go below it, to 19 and 22.
      const top = y - 1.5 - texts.length * 3 < plot.y ? y + 4 : y - 1.5 - (texts.length - 1) * 3
      for (const [row, text] of texts.entries()) {
        const label = appendSvg(context, svg, 'text', {
          class: classes(prefix, 'chart-trendline-label'),
          x: rounded(Math.min(x, plot.x + plot.width)),
          y: rounded(top + row * 3),
          'text-anchor': 'end',
          'font-size': 2.5,
          fill: '#404040',
        })
        label.textContent = text
      }
    }
  }
  // A loop of its own, since SVG paints in document order: the error bars of the first series also
  // come after the trend lines of the last.
  for (const [index, one] of series.entries())
    appendErrorBars(context, svg, plot, series, one, index, prefix, chart, scaleOf(one))
}

/** Half of an error bar lies on its column, in whose colour it wouldn't be seen. */
const errorColor = (series: RenderSeries, index: number, chart: RenderChart): string =>
  chartKind(series.chartType ?? chart.type)?.look === 'fill' ? '#404040' : analysisColor(series, index)

/** Series without an outline have the colour of their fill. */
const analysisColor = (series: RenderSeries, index: number): string => {
  const line = chartSeriesLineColor(series, index)
  return line === 'none' ? chartSeriesFillColor(series, index) : line
}

/**
 * How far an error bar reaches to one side, in units of the values. `point` is the value of the
 * point, not its index: with `percentage` and 10, a point of 40 gives 4.
 */
function errorAmount(
  valueType: string | undefined,
  value: number | undefined,
  point: number,
  values: readonly number[],
  scale: ChartValueScale,
): number {
  if (valueType === 'percentage') return (Math.abs(point) * (value ?? 5)) / 100
  // Custom amounts aren't read here. A twentieth of the scale's span stands in, with the span
  // taken as at least 1, so a scale from 0 to 200 gives 10. The drawn path is marked as estimated.
  if (valueType === 'cust') return 0.05 * Math.max(1, scale.max - scale.min)
  if (valueType !== 'stdDev' && valueType !== 'stdErr') return Math.abs(value ?? 1)
  // One value has no spread. The caller draws nothing for an amount of 0.
  if (values.length < 2) return 0
  const mean = meanOf(values)
  // The sample deviation, divided by one less than the count: 2, 4 and 6 give the root of 8 / 2,
  // which is 2. `stdErr` divides that by the root of 3, about 1.15.
  const deviation = Math.sqrt(values.reduce((sum, one) => sum + (one - mean) ** 2, 0) / (values.length - 1))
  return (valueType === 'stdErr' ? deviation / Math.sqrt(values.length) : deviation) * (value ?? 1)
}

function appendErrorBars(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  allSeries: readonly RenderSeries[],
  series: RenderSeries,
  index: number,
  prefix: string,
  chart: RenderChart,
  scale: ChartValueScale,
): void {
  for (const [number, bars] of (series.errorBars ?? []).entries()) {
    // Points that stand by two values may be unsure in both.
    const isAcross = bars.direction === 'x' && hasValuesAcross(chart)
    const counted = isAcross ? scatterXValues(series) : series.values
    // Amounts, ends and spread must all be in the units of the same axis, so `own` and `counted`
    // are chosen by the same test.
    const own = isAcross ? scatterValueScales(allSeries, chart).xScale : scale
    const known = counted.filter(isFiniteValue)
    for (const [category, height] of series.values.entries()) {
      const value = counted[category]
      const position =
        isFiniteValue(height) && chartPointPosition(plot, allSeries, series, category, height, scale, chart)
      // An error bar along x still needs a finite y, because without one the point has no
      // position.
      if (!isFiniteValue(value) || !position) continue
      const amount = errorAmount(bars.valueType, bars.value, value, known, own)
      // Written this way round so that NaN is skipped as well as 0.
      if (!(amount > 0)) continue
      // Without a direction, the bar follows the values: across for lying bars, upright otherwise.
      const isHorizontal = bars.direction === 'x' || (position.orientation === 'horizontal' && bars.direction !== 'y')
      const type = bars.type ?? 'both'
      // Half the length of an end cap, 2.5% of the plot's side but from 1.5 to 3. A side of 100
      // gives 2.5, one of 200 gives 3.
      const cap = rounded(clamped(0.025 * (isHorizontal ? plot.height : plot.width), 1.5, 3))
      const at = (one: number) =>
        isHorizontal ? own.x(one, plot.x, plot.width) : own.y(one, plot.y + plot.height, plot.height)
      const middle = isHorizontal ? position.x : position.y
      // The side that isn't wanted ends at the point itself and gets no cap. At 50 with an amount
      // of 5, `both` runs from 45 to 55, and `plus` from 50 to 55 with one cap at 55.
      const minus = type === 'plus' ? middle : at(value - amount)
      const plus = type === 'minus' ? middle : at(value + amount)
      const capsAt = bars.noEndCap ? [] : [...(type === 'plus' ? [] : [minus]), ...(type === 'minus' ? [] : [plus])]
      const path = isHorizontal
        ? [
            `M${minus} ${position.y}H${plus}`,
            ...capsAt.map((x) => `M${x} ${rounded(position.y - cap)}V${rounded(position.y + cap)}`),
          ]
        : [
            `M${position.x} ${Math.min(minus, plus)}V${Math.max(minus, plus)}`,
            ...capsAt.map((y) => `M${rounded(position.x - cap)} ${y}H${rounded(position.x + cap)}`),
          ]
      const bar = appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-error-bars'),
        d: path.join(' '),
        fill: 'none',
        'data-series-index': index,
        'data-chart-category-index': category,
        'data-chart-value': value,
        'data-error-bars-index': number,
        'data-error-bars-type': bars.type,
        'data-error-bars-direction': bars.direction,
        'data-error-bars-value-type': bars.valueType,
        'data-error-bars-no-end-cap': bars.noEndCap,
        'data-error-bars-delta': rounded(amount),
        'data-error-bars-estimated': bars.valueType === 'cust' || undefined,
      })
      applyChartLineStyle(bar, bars.line, bars.lineColor ?? errorColor(series, index, chart), 0.2)
    }
  }
}
