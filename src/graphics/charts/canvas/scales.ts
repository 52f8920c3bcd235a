/*
 * Turns the numbers of a chart into axis ranges, tick lists and positions on the drawing. The two
 * scale functions for the value axis and the scatter x axis gather their values and leave the
 * rounding to chartCanvasNiceScale. That returns undefined for an axis that is not described or a
 * range it can't divide, so callers need a fallback. chartCanvasMap then places a value between
 * two ends. Results depend on the arguments alone.
 */
import type { ChartAxis, ChartCanvasRecord, ChartCanvasSeries } from './chart-record'
import { chartCanvasAxisValues, finiteValues, isFiniteNumber, type ValueAxisId } from './series-values'

export interface ChartScale {
  readonly min: number
  readonly max: number
  readonly span: number
  readonly ticks: readonly number[]
}

/** Keeps rounding errors from adding or dropping a tick. */
const TOLERANCE = 1e-9
/**
 * A scale with more intervals than this keeps its range but has no ticks: a majorUnit of 1 on 0 to
 * 1000 gives an empty list.
 */
const MOST_INTERVALS = 100

/** The range of an axis that says nothing about itself; it holds 0. */
export function chartCanvasValueRange(
  chart: ChartCanvasRecord,
  axis: ValueAxisId = 'primary',
): Omit<ChartScale, 'ticks'> {
  const values = chartCanvasAxisValues(chart, axis)
  const record = axis === 'secondary' ? chart.secondaryValueAxis : chart.valueAxis
  // Starting at 0, and at 1 for the highest, gives a chart without values the range 0 to 1.
  const least = values.reduce((low, value) => Math.min(low, value), 0)
  const most = values.reduce((high, value) => Math.max(high, value), 1)
  const min = isFiniteNumber(record?.min) ? record.min : least
  const max = isFiniteNumber(record?.max) ? record.max : most
  // The span stays positive even if given bounds are equal or reversed, so it can differ from max
  // - min.
  return { min, max, span: Math.max(1, max - min) }
}

/** A scale with round ticks. `target` is how many intervals there is room for. */
export function chartCanvasNiceScale(
  axis: ChartAxis | undefined,
  values: readonly number[],
  target?: number,
): ChartScale | undefined {
  // Presence counts here, not truth: a setting of false describes the axis too.
  const isDescribed = axis?.showMajorGridlines !== undefined || axis?.showTickLabels !== undefined
  if (!axis || !isDescribed || values.length === 0) return undefined
  const automatic = automaticRange(values, target !== undefined)
  const bottom = axis.min ?? automatic.bottom
  const top = axis.max ?? automatic.top
  // The negated comparison also refuses NaN, besides given bounds that are equal or reversed.
  if (!(top > bottom) || !Number.isFinite(top - bottom)) return undefined
  const step = axis.majorUnit ?? niceStep((top - bottom) / (target ?? 6), target !== undefined)
  if (!Number.isFinite(step) || step <= 0) return undefined

  // Whole steps that cover the range. Values 0 to 95 with target 5 reach up to 99.75, so the step
  // is 20 and the length 100.
  const whole = Math.ceil((top - bottom) / step - TOLERANCE) * step
  const isTargeted = target !== undefined
  // With a target, a single given bound anchors the other: a min of 3 and a length of 100 end at
  // 103. Otherwise a free bound moves outwards to a multiple of the step.
  const min =
    axis.min ?? (isTargeted && axis.max !== undefined ? axis.max - whole : Math.floor(bottom / step + TOLERANCE) * step)
  const max =
    axis.max ?? (isTargeted && axis.min !== undefined ? axis.min + whole : Math.ceil(top / step - TOLERANCE) * step)
  const intervals = Math.floor((max - min) / step + TOLERANCE)
  // Multiplying from min avoids summed errors, and 12 digits turn 0.30000000000000004 into 0.3.
  const ticks = Array.from({ length: intervals > MOST_INTERVALS ? 0 : intervals + 1 }, (_, index) =>
    Number((min + step * index).toPrecision(12)),
  )
  return { min, max, span: max - min, ticks }
}

function automaticRange(values: readonly number[], isTargeted: boolean): { bottom: number; top: number } {
  // Without a start value reduce throws on an empty list, so the caller must refuse that first.
  let low = values.reduce((least, value) => Math.min(least, value))
  let high = values.reduce((most, value) => Math.max(most, value))
  if (low === high) {
    if (low > 0) low = 0
    else if (low < 0) high = 0
    else high = 1
  }
  const range = high - low
  const padding = range * (isTargeted ? 0.05 : 0.5)
  // The axis starts at 0 unless the values lie close together: 90 to 100 begins at 85, or at 89.5
  // with a target, while 50 to 100 begins at 0.
  const bottom = low < 0 ? low - range * 0.05 : range < high / 6 ? low - padding : 0
  const top = high > 0 ? high + range * 0.05 : range < -low / 6 ? high + padding : 0
  return { bottom, top }
}

/**
 * With a target the step is rounded up, otherwise to a nearby round one: 14 becomes 20 or 10.
 */
function niceStep(raw: number, isTargeted: boolean): number {
  const magnitude = 10 ** Math.floor(Math.log10(raw))
  const fraction = raw / magnitude
  const multiple = isTargeted
    ? [1, 2, 5].find((most) => fraction <= most + TOLERANCE)
    : ([[1.5, 1] as const, [3, 2] as const, [7, 5] as const].find(([below]) => fraction < below)?.[1] ?? undefined)
  return (multiple ?? 10) * magnitude
}

/** Round values inside a range that was not made for them. */
export function roundTicks({ min, max }: Pick<ChartScale, 'min' | 'max'>): number[] {
  // Ticks are multiples of the step inside the range, so its ends may have none: 3 to 47 gives 10,
  // 20, 30, 40.
  const step = niceStep((max - min) / 5, false)
  const first = Math.ceil(min / step - TOLERANCE)
  const last = Math.floor(max / step + TOLERANCE)
  return Array.from({ length: last - first + 1 }, (_, index) => Number(((first + index) * step).toPrecision(12)))
}

export function chartCanvasValueScale(chart: ChartCanvasRecord, availableHeight?: number): ChartScale | undefined {
  const hasTarget = chart.kind === 'scatter' && isFiniteNumber(availableHeight)
  const target = hasTarget ? chartCanvasScatterTickCount(chart, availableHeight) : undefined
  return chartCanvasNiceScale(chart.valueAxis, chartCanvasAxisValues(chart, 'primary'), target)
}

/** How many intervals of the value axis have room for their labels. The height is in points. */
export function chartCanvasScatterTickCount(chart: ChartCanvasRecord, availableHeight: number): number {
  const { legend, titleFormat, appearance } = chart
  const fontSize = chart.valueAxis?.fontSizePt ?? chart.fontSizePt ?? 10
  const hasLegendBand =
    legend?.visible && !legend.overlay && (legend.position === 'top' || legend.position === 'bottom')
  const legendSize = legend?.fontSizePt ?? chart.fontSizePt
  const legendBand = hasLegendBand ? (legendSize === undefined ? 28 : 12 + 1.1 * legendSize) : 0
  const titleSize = appearance?.titleSize ? appearance.titleSize * 0.75 : (titleFormat?.fontSizePt ?? 12)
  const titleBand = chart.title ? 8 + 1.2 * titleSize : 0
  const room = availableHeight - 24 - (5 * fontSize) / 3 - legendBand - titleBand
  // At a height of 120 and font size 10, without legend or title, 79.3 points remain, enough for 6
  // intervals of 12.
  return Math.min(10, Math.max(2, Math.floor(room / Math.max(1, 1.2 * fontSize) + TOLERANCE)))
}

export function chartCanvasScatterXScale(chart: ChartCanvasRecord): ChartScale | undefined {
  if (chart.kind !== 'scatter' || !chart.categoryAxis) return undefined
  return chartCanvasNiceScale(chart.categoryAxis, chart.series.flatMap(xValuesOf))
}

/**
 * Values that are not finite drop out, so a place in the result need not be the index of a point.
 * Without x values, points count from 1.
 */
export function xValuesOf({ xValues, scatter, values }: ChartCanvasSeries): number[] {
  if (xValues?.length) return finiteValues(xValues)
  if (scatter?.pointCache) return finiteValues(scatter.pointCache.points.map(({ x }) => x))
  return values.map((_, index) => index + 1)
}

export function chartCanvasMap(
  value: number,
  domainStart: number,
  domainEnd: number,
  rangeStart: number,
  rangeEnd: number,
  clamp = true,
): number {
  // An empty domain would divide by zero. Ranges may run backwards: 25 of 0 to 100 on 200 to 0
  // lands at 150.
  if (domainStart === domainEnd) return rangeStart
  const share = (value - domainStart) / (domainEnd - domainStart)
  return rangeStart + (clamp ? Math.min(1, Math.max(0, share)) : share) * (rangeEnd - rangeStart)
}

export const chartCanvasBandCenter = (index: number, count: number, start: number, length: number): number =>
  start + ((index + 0.5) / Math.max(1, count)) * length
