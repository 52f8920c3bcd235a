import { chartFamily } from '../kinds'
import {
  isCombinationChart,
  isHorizontalBarChart,
  type RenderChart,
  type RenderSeries,
  type RenderTrendline,
} from '../model/render-chart'
import { barBands, barSlots, chartCategoryPlotIndex, linePointX } from './category-bands'
import { chartPlotAreaBox } from './legend'
import { applyChartLineStyle, chartSeriesLineColor } from './series-styles'
import { appendSvg, type ChartBox, type ChartContext, clamped, classes, rounded } from './svg'
import { chartCategoryCount, chartSeriesScales, type ChartValueScale, isFiniteValue } from './value-scale'

interface PointPosition {
  readonly x: number
  readonly y: number
  readonly orientation: 'vertical' | 'horizontal'
}

/** Where a point stands; nothing in charts without categories. */
export function chartPointPosition(
  plot: ChartBox,
  allSeries: readonly RenderSeries[],
  series: RenderSeries,
  point: number,
  value: number,
  scale: ChartValueScale,
  chart: RenderChart,
): PointPosition | undefined {
  const isCombination = isCombinationChart({ series: allSeries })
  const family = chartFamily((isCombination ? series.chartType : undefined) ?? chart.type)
  const count = chartCategoryCount(allSeries)
  const place = chartCategoryPlotIndex(point, count, chart)
  const y = scale.y(value, plot.y + plot.height, plot.height)
  const isLine = family === 'line' || family === 'area'
  if (isLine && !isCombination) return { x: linePointX(plot, place, count, chart), y, orientation: 'vertical' }
  if (isLine)
    return { x: barBands(plot.width, allSeries, chart).categoryCenter(place, plot.x), y, orientation: 'vertical' }
  if (family !== 'bar') return undefined
  const isHorizontal = isHorizontalBarChart({ ...chart, series: allSeries })
  const bands = barBands(isHorizontal ? plot.height : plot.width, allSeries, chart)
  const { bars, count: slots } = barSlots(allSeries, chart)
  const slot = slots === 1 ? 0 : Math.max(0, bars.indexOf(series))
  const offset = bands.seriesOffset(isHorizontal ? slots - 1 - slot : slot)
  const center = bands.categoryStart(place) + offset + bands.barSize / 2
  return isHorizontal
    ? { x: scale.x(value, plot.x, plot.width), y: rounded(plot.y + center), orientation: 'horizontal' }
    : { x: rounded(plot.x + center), y, orientation: 'vertical' }
}

export interface ChartTrendlinePath {
  readonly path: string
  readonly rendered: 'linear' | 'fallback'
  readonly estimated?: boolean
}

const meanOf = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length

/** A straight line through the points; for other kinds their mean. */
export function chartTrendlinePath(
  plot: ChartBox,
  allSeries: readonly RenderSeries[],
  series: RenderSeries,
  scale: ChartValueScale,
  { type = 'linear', forward = 0, backward = 0 }: RenderTrendline,
  chart: RenderChart,
): ChartTrendlinePath | undefined {
  const positions = series.values.flatMap((value, point) => {
    const position = isFiniteValue(value) && chartPointPosition(plot, allSeries, series, point, value, scale, chart)
    return position ? [position] : []
  })
  if (positions.length < 2) return undefined
  const isVertical = positions[0]!.orientation === 'vertical'
  const along = positions.map(({ x, y }) => (isVertical ? x : y))
  const heights = positions.map(({ x, y }) => (isVertical ? y : x))
  const [from, to] = [Math.min(...along), Math.max(...along)]
  const line = (ends: readonly (readonly [along: number, height: number])[]) =>
    ends
      .map(([at, height], index) => {
        const [x, y] = isVertical ? [at, height] : [height, at]
        return `${index === 0 ? 'M' : 'L'} ${rounded(x)} ${rounded(y)}`
      })
      .join(' ')
  const [meanAlong, meanHeight] = [meanOf(along), meanOf(heights)]
  if (type !== 'linear') {
    const path = line([from, to].map((at) => [at, meanHeight] as const))
    return { path, rendered: 'fallback', estimated: true }
  }
  const spread = along.reduce((sum, at) => sum + (at - meanAlong) ** 2, 0)
  if (spread === 0) return undefined
  const slope = along.reduce((sum, at, index) => sum + (at - meanAlong) * (heights[index]! - meanHeight), 0) / spread
  const spacing = (to - from) / (positions.length - 1)
  const range = (start: number, length: number) => (value: number) => clamped(value, start, start + length)
  const horizontally = range(plot.x, plot.width)
  const vertically = range(plot.y, plot.height)
  const [holdAlong, holdHeight] = isVertical ? [horizontally, vertically] : [vertically, horizontally]
  const ends = [from - Math.max(0, backward) * spacing, to + Math.max(0, forward) * spacing].map((end) => {
    const at = holdAlong(end)
    return [at, holdHeight(meanHeight + slope * (at - meanAlong))] as const
  })
  return { path: line(ends), rendered: 'linear' }
}

/** Lays trend lines and error bars over a drawn chart. */
export function appendChartAnalysisMetadata(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  prefix: string,
  chart: RenderChart,
): void {
  if (!series.some(({ trendlines, errorBars }) => trendlines?.length || errorBars?.length)) return
  const plot = chartPlotAreaBox(svg)
  const scales = chartSeriesScales(series, chart)
  const spacing = clamped(plot.height / (series.length + 1), 3, 5)
  for (const [index, one] of series.entries()) {
    for (const [number, trendline] of (one.trendlines ?? []).entries()) {
      const drawn = chartTrendlinePath(plot, series, one, scales.scaleForSeries(one), trendline, chart)
      const y = rounded(plot.y + spacing + index * spacing + 1.6 * number)
      const line = appendSvg(context, svg, 'path', {
        class: classes(prefix, 'chart-trendline'),
        d: drawn?.path ?? `M ${rounded(plot.x)} ${y} L ${rounded(plot.x + plot.width)} ${y}`,
        'data-trendline-rendered': drawn?.rendered ?? 'fallback',
        'data-trendline-estimated': drawn?.estimated,
        fill: 'none',
        'data-series-index': index,
        'data-trendline-index': number,
        'data-trendline-type': trendline.type,
        'data-trendline-name': trendline.name,
      })
      applyChartLineStyle(line, trendline.line, trendline.lineColor ?? chartSeriesLineColor(one, index), 0.9)
    }
  }
  for (const [index, one] of series.entries())
    appendErrorBars(context, svg, plot, series, one, index, prefix, chart, scales.scaleForSeries(one))
}

function errorAmount(
  valueType: string | undefined,
  value: number | undefined,
  point: number,
  values: readonly number[],
  scale: ChartValueScale,
): number {
  if (valueType === 'percentage') return (Math.abs(point) * (value ?? 5)) / 100
  if (valueType === 'cust') return 0.05 * Math.max(1, scale.max - scale.min)
  if (valueType !== 'stdDev' && valueType !== 'stdErr') return Math.abs(value ?? 1)
  if (values.length < 2) return 0
  const mean = meanOf(values)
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
  const known = series.values.filter(isFiniteValue)
  for (const [number, bars] of (series.errorBars ?? []).entries()) {
    for (const [category, value] of series.values.entries()) {
      const position =
        isFiniteValue(value) && chartPointPosition(plot, allSeries, series, category, value, scale, chart)
      if (!isFiniteValue(value) || !position) continue
      const amount = errorAmount(bars.valueType, bars.value, value, known, scale)
      if (!(amount > 0)) continue
      const isHorizontal = bars.direction === 'x' || (position.orientation === 'horizontal' && bars.direction !== 'y')
      const type = bars.type ?? 'both'
      const cap = rounded(clamped(0.025 * (isHorizontal ? plot.height : plot.width), 1.5, 3))
      const at = (one: number) =>
        isHorizontal ? scale.x(one, plot.x, plot.width) : scale.y(one, plot.y + plot.height, plot.height)
      const own = isHorizontal ? position.x : position.y
      const minus = type === 'plus' ? own : at(value - amount)
      const plus = type === 'minus' ? own : at(value + amount)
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
      applyChartLineStyle(bar, bars.line, bars.lineColor ?? chartSeriesLineColor(series, index), 0.8)
    }
  }
}
