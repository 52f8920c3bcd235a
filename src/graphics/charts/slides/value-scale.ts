/*
 * Turns the values of a chart's series into scales, which place values along an axis, and works
 * out ticks, crossings and unit labels. Series are first reduced to the ends of their bars or
 * stacks. These give the lowest and highest value where the axis fixes none, and both are then
 * widened to round steps or powers. The scale's functions keep that range, while the place and
 * size of the plot come with each call. Percent stacks count to 100, so an axis in fractions has
 * to pass `normalizePercentStackedAxis` before its scale is computed.
 */
import {
  combinedRole,
  isCombinationChart,
  isStackedChart,
  type RenderAxis,
  type RenderChart,
  type RenderSeries,
} from '../model/render-chart'
import { clamped, rounded } from './svg'

/** Turns values into places on an axis. */
export interface ChartValueScale {
  readonly min: number
  readonly max: number
  /**
   * Missing on a logarithmic axis that sets no unit itself.
   */
  readonly majorUnit?: number
  /** 0 to 1 from where the axis starts. */
  ratio(value: number): number
  /**
   * `bottom` is the larger y, as SVG counts downwards: a ratio of 0.25 with bottom 200 and height
   * 100 gives 175.
   */
  y(value: number, bottom: number, height: number): number
  x(value: number, left: number, width: number): number
  verticalBarStart(value: number, bottom: number, height: number): number
  horizontalBarStart(value: number, left: number, width: number): number
  barSize(value: number, length: number): number
  verticalRangeStart(a: number, b: number, bottom: number, height: number): number
  horizontalRangeStart(a: number, b: number, left: number, width: number): number
  rangeSize(a: number, b: number, length: number): number
}

/**
 * Only the values matter here, which lets `chartSeriesScales` pass in sums as if they were a
 * series.
 */
type Values = Pick<RenderSeries, 'values'>

export const isFiniteValue = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
export const chartCategoryCount = (series: readonly Values[]): number =>
  series.reduce((most, { values }) => Math.max(most, values.length), 1)

/** What a point adds to its stack: its value, or its percentage of what lies on its side of 0. */
export function chartStackedValue(
  value: number,
  category: number,
  series: readonly Values[],
  grouping: string | undefined,
): number {
  if (grouping !== 'percentStacked') return value
  // Only values of the same sign share a total: of 30, 10 and -20, the 30 becomes 75 and the -20
  // becomes -100.
  const total = series.reduce((sum, { values }) => {
    const other = values[category]
    return isFiniteValue(other) && other * value > 0 ? sum + Math.abs(other) : sum
  }, 0)
  // A value of 0 lies on neither side, so its total is 0 and the division would give NaN.
  return total === 0 ? 0 : (value / total) * 100
}

/** Where the stack stands after a series; nothing when no series so far has a value there. */
export function chartStackedEnd(
  series: readonly Values[],
  category: number,
  last: number,
  grouping: string | undefined,
): number | undefined {
  // Each sign has its own running sum: 5, -3 and 2 end at 5, -3 and 7.
  const sums = { above: 0, below: 0 }
  let end: number | undefined
  for (const { values } of series.slice(0, last + 1)) {
    const value = values[category]
    if (!isFiniteValue(value)) continue
    const side = value < 0 ? 'below' : 'above'
    // The percentage is taken of all series, not only those up to `last`, or every stack would
    // stand at 100 after its first series.
    end = sums[side] += chartStackedValue(value, category, series, grouping)
  }
  return end
}

/** The ends of all bars, or of all stacks. */
export function consideredValues(series: readonly Values[], grouping: string | undefined): number[] {
  if (!isStackedChart({ ...(grouping && { grouping }) })) {
    return series.flatMap(({ values }) => values.filter(isFiniteValue))
  }
  // Each category yields two ends, even where it has no values. A stacked chart therefore never
  // returns an empty list, but at least [0, 0].
  return Array.from({ length: chartCategoryCount(series) }, (_, category) => {
    const parts = series.flatMap(({ values }) => {
      const value = values[category]
      return isFiniteValue(value) ? [chartStackedValue(value, category, series, grouping)] : []
    })
    const sum = (sign: number) => parts.reduce((total, part) => (part * sign > 0 ? total + part : total), 0)
    return [sum(1), sum(-1)]
  }).flat()
}

const least = (all: readonly number[], start: number) => all.reduce((low, value) => Math.min(low, value), start)
const most = (all: readonly number[], start: number) => all.reduce((high, value) => Math.max(high, value), start)

/** An axis begins at 0, unless all values lie so far from it that their differences would hardly be seen. */
function automaticEnds(values: readonly number[]): readonly [low: number, high: number] {
  // Without values these are Infinity and -Infinity, the range is negative, and the result below
  // is [0, 0].
  const [low, high] = [least(values, Infinity), most(values, -Infinity)]
  const range = high - low
  // The range is compared with the distance of the nearest value from 0. For 90 to 100 that is 10
  // < 90 / 5, so the axis starts near the values, at 85 before rounding; for 50 to 100 it starts
  // at 0. Values on both sides of 0 are never far.
  const isFar = range > 0 && range < Math.max(low, -high) / 5
  if (!isFar) return [Math.min(0, low), Math.max(0, high)]
  return low > 0 ? [low - range / 2, high + range / 20] : [low - range / 20, high + range / 2]
}

export function computeChartValueScale(
  series: readonly Values[],
  axis: RenderAxis | undefined,
  grouping?: string,
): ChartValueScale {
  const values = consideredValues(series, grouping)
  const positive = values.filter((value) => value > 0)
  const mayBeLogarithmic = [axis?.min, axis?.max].every((bound) => bound === undefined || bound > 0)
  // A logarithm needs a base above 1, a positive value and no fixed bound at or below 0. Otherwise
  // the axis is linear.
  const base = axis?.logBase && axis.logBase > 1 && positive.length > 0 && mayBeLogarithmic ? axis.logBase : undefined

  const [low, high] = base ? [least(positive, Infinity), most(positive, 0)] : automaticEnds(values)
  let min = axis?.min ?? low
  let max = axis?.max ?? high
  if (!Number.isFinite(min)) min = 0
  if (!Number.isFinite(max)) max = Math.max(min + 1, 1)
  // Without values, or with zeros only, both ends are 0 and the axis runs to 1. A lone 10 on base
  // 10 gets 100 as its upper end.
  if (max <= min) max = base ? min * base : min + 1
  const range = base
    ? powerRange(min, max, base, axis)
    : roundRange(min, max, axis, grouping === 'percentStacked' || !values.length)

  // Values below the range, such as 0 or negative ones, are lifted to its lower end, as they have
  // no usable logarithm.
  const place = base
    ? (value: number) => Math.log(Math.max(value, range.min)) / Math.log(base)
    : (value: number) => value
  const [start, end] = [place(range.min), place(range.max)]
  const span = base ? Math.max(0.0001, end - start) : end - start
  const ratio = (value: number) => {
    // Values outside the range stay at its nearer end, so bars don't leave the plot.
    const share = clamped((place(value) - start) / span, 0, 1)
    return axis?.orientation === 'maxMin' ? 1 - share : share
  }
  // Bars grow from 0, which has no place on a logarithmic axis. Where a linear range leaves 0 out,
  // `ratio` moves the foot to the nearer end.
  const foot = base ? range.min : 0
  const scale: ChartValueScale = {
    min: range.min,
    max: range.max,
    ...(range.majorUnit !== undefined && { majorUnit: range.majorUnit }),
    ratio,
    y: (value, bottom, height) => rounded(bottom - ratio(value) * height),
    x: (value, left, width) => rounded(left + ratio(value) * width),
    // The larger ratio is the upper edge, so the order of `a` and `b` doesn't matter, nor does a
    // reversed axis.
    verticalRangeStart: (a, b, bottom, height) => rounded(bottom - Math.max(ratio(a), ratio(b)) * height),
    horizontalRangeStart: (a, b, left, width) => rounded(left + Math.min(ratio(a), ratio(b)) * width),
    // The smallest values can still be seen; nothing stands for none.
    rangeSize: (a, b, length) => (a === b ? 0 : rounded(Math.max(0.2, Math.abs(ratio(a) - ratio(b)) * length))),
    verticalBarStart: (value, bottom, height) => scale.verticalRangeStart(foot, value, bottom, height),
    horizontalBarStart: (value, left, width) => scale.horizontalRangeStart(foot, value, left, width),
    barSize: (value, length) => scale.rangeSize(foot, value, length),
  }
  return scale
}

/** Logarithmic axes go from one power of their base to another. */
function powerRange(min: number, max: number, base: number, axis: RenderAxis | undefined) {
  // The exponent is rounded to 12 digits first: the logarithm of 1000 to base 10 can come out just
  // below 3, and `Math.floor` would make it 2.
  const power = (value: number, round: (exponent: number) => number) =>
    Number((base ** round(Number((Math.log(value) / Math.log(base)).toPrecision(12)))).toPrecision(12))
  // Fixed bounds are kept as they are; only automatic ones move to a power, so 30 to 4000 becomes
  // 10 to 10,000.
  const low = axis?.min ?? power(min, Math.floor)
  const high = axis?.max ?? power(max, Math.ceil)
  // Fixed bounds in the wrong order, such as 100 and 10, give 100 to 1000.
  return { min: low, max: high > low ? high : low * base, majorUnit: axis?.majorUnit }
}

/** The highest and the lowest point keep a little distance from the ends. */
const MARGIN = 0.05

function roundRange(lowest: number, highest: number, axis: RenderAxis | undefined, isFull: boolean) {
  // Percent stacks get no margin: 0 to 100 would become 105 and then round up to 120.
  const margin = isFull ? 0 : (highest - lowest) * MARGIN
  // The margin only moves automatic ends away from 0, so an axis that begins at 0 still does.
  const min = lowest < 0 && axis?.min === undefined ? lowest - margin : lowest
  const max = highest > 0 && axis?.max === undefined ? highest + margin : highest
  const unit = axis?.majorUnit
  // A unit of 0 or less can't divide the range. It is handed on with unrounded ends, and
  // `chartTickValues` then falls back to three ticks.
  if (unit !== undefined && !(Number.isFinite(unit) && unit > 0)) return { min, max, majorUnit: unit }
  // Aims at about six steps. The tiny minimum keeps `niceStep` from the logarithm of 0.
  const step = unit ?? niceStep(Math.max(2 ** -52, max - min) / 6)
  // Quotients like 0.3 / 0.1 come out just below 3, and rounding down would lose a whole step
  // without this.
  const steps = (value: number) => Number((value / step).toPrecision(14))
  const exact = (value: number) => Number(value.toPrecision(12))
  return {
    min: axis?.min ?? exact(Math.floor(steps(min)) * step),
    max: axis?.max ?? exact(Math.ceil(steps(max)) * step),
    majorUnit: step,
  }
}

function niceStep(raw: number): number {
  const power = 10 ** Math.floor(Math.log10(raw))
  const fraction = raw / power
  // A raw step of 17.5 has the power 10 and the fraction 1.75, which gives 20; 8 gives 10.
  return (fraction < 1.5 ? 1 : fraction < 3 ? 2 : fraction < 7 ? 5 : 10) * power
}

/** As many labels as have room beside a plot. */
const MOST_TICKS = 13

/** Major ticks, the largest first. Where they would crowd, every second or third. */
export function chartTickValues(
  min: number,
  max: number,
  majorUnit?: number,
  logBase?: number,
  most = MOST_TICKS,
): number[] {
  if (logBase && logBase > 1 && min > 0 && max > min) {
    const power = (value: number) => Math.log(value) / Math.log(logBase)
    // The small tolerance keeps an end that is itself a power from being lost to an inexact
    // logarithm.
    const [first, last] = [Math.ceil(power(min) - 1e-9), Math.floor(power(max) + 1e-9)]
    const powers = Array.from({ length: Math.max(0, last - first + 1) }, (_, index) =>
      Number((logBase ** (first + index)).toPrecision(12)),
    )
    // The ends are named too; a power right beside one of them gives way.
    const room = (power(max) - power(min)) * 0.07
    // From 1 to 1200 on base 10, `room` is about 0.22 powers. 1000 lies only 0.08 from the end and
    // is dropped, leaving 1200, 100, 10 and 1.
    const isApart = (value: number) => [min, max].every((end) => end === value || Math.abs(power(end / value)) > room)
    return [...new Set([min, ...thinned(powers, most).filter(isApart), max])].toSorted((a, b) => b - a)
  }
  if (!majorUnit || majorUnit <= 0) return [max, (min + max) / 2, min]
  // The cap bounds the array when the unit is tiny against the range; 0.001 makes up for quotients
  // just below a whole number.
  const count = Math.min(10_000, Math.floor((max - min) / majorUnit + 0.001))
  // Multiplying, rather than adding the unit again and again, keeps errors from piling up.
  const all = Array.from({ length: count + 1 }, (_, index) => Number((min + index * majorUnit).toPrecision(12)))
  const ticks = thinned(all, most)
  // An end between two ticks is named only where it leaves them room.
  const isApart = max - ticks.at(-1)! > (ticks[1] ?? max) - min - majorUnit / 2
  // From 0 in steps of 4, an end of 11 lies 3 past the last tick, more than 4 - 2, and is named.
  // An end of 10 lies 2 past it and isn't.
  return (ticks.at(-1)! < max && isApart ? [...ticks, max] : ticks).toReversed()
}

function thinned(ticks: readonly number[], most: number): number[] {
  // With room for 13, 21 ticks give a step of 2 and 11 remain. Counting starts at the first, so
  // the lowest tick stays.
  const step = Math.ceil(ticks.length / most)
  return ticks.filter((_, index) => index % step === 0)
}

/** The values between the major ticks. */
export function chartMinorValues(axis: RenderAxis | undefined, scale: ChartValueScale): number[] {
  const major = axis?.majorUnit ?? scale.majorUnit
  if (axis?.logBase || !major) return []
  const unit = axis?.minorUnit && axis.minorUnit > 0 ? axis.minorUnit : major / 5
  const count = Math.floor((scale.max - scale.min) / unit + 0.001)
  // Beyond 200 steps there are no minor values at all, rather than fewer.
  if (count > 200) return []
  // Multiples of the major unit, counted from the scale's lower end, are dropped: with 10 and 2
  // from 0, the values 2, 4, 6 and 8 stay before the first major tick.
  return Array.from({ length: count + 1 }, (_, index) => Number((scale.min + index * unit).toPrecision(12))).filter(
    (value) => Math.abs((value - scale.min) / major - Math.round((value - scale.min) / major)) > 0.001,
  )
}

const DISPLAY_UNITS: Readonly<Record<string, readonly [factor: number, label: string]>> = {
  hundreds: [100, 'Hundreds'],
  thousands: [1000, 'Thousands'],
  tenThousands: [10_000, 'Ten Thousands'],
  hundredThousands: [100_000, 'Hundred Thousands'],
  millions: [1_000_000, 'Millions'],
  tenMillions: [10_000_000, 'Ten Millions'],
  hundredMillions: [100_000_000, 'Hundred Millions'],
  billions: [1_000_000_000, 'Billions'],
  trillions: [1_000_000_000_000, 'Trillions'],
}

export const chartDisplayUnitLabel = (unit: string | undefined): string | undefined => DISPLAY_UNITS[unit ?? '']?.[1]

/** What axis values are divided by, and the text that says so. */
export function chartDisplayUnits(units: RenderAxis['displayUnits']): { factor: number; label?: string } {
  const label = units?.label ?? chartDisplayUnitLabel(units?.builtInUnit)
  // A custom factor goes before a built-in one. A custom factor of 0 counts as none, and without
  // any known unit values are divided by 1.
  return { factor: units?.customUnit || DISPLAY_UNITS[units?.builtInUnit ?? '']?.[0] || 1, ...(label && { label }) }
}

/** Files keep such an axis in fractions, stacks count in percent. */
export function normalizePercentStackedAxis(chart: RenderChart): RenderChart {
  const axis = chart.axes?.value
  if (chart.grouping !== 'percentStacked' || !axis) return chart
  // Only sizes up to 1 count as fractions: 0.25 becomes 25, while 50 stays. Run it once per chart,
  // as 0.005 becomes 0.5 and a second pass would make that 50.
  const inPercent = (['min', 'max', 'majorUnit', 'minorUnit', 'crossesAt'] as const).flatMap((key) => {
    const value = axis[key]
    return value && Math.abs(value) <= 1 ? [[key, value * 100] as const] : []
  })
  if (inPercent.length === 0) return chart
  return { ...chart, axes: { ...chart.axes, value: { ...axis, ...Object.fromEntries(inPercent) } } }
}

export function crossingValue(axis: RenderAxis | undefined, scale: ChartValueScale): number | undefined {
  if (axis?.crossesAt !== undefined) return axis.crossesAt
  // Any other `crosses` gives undefined, which `chartFoot` takes as 0 and
  // `chartCategoryAxisCrossing` as the bottom of the plot.
  return { max: scale.max, min: scale.min, autoZero: 0 }[axis?.crosses ?? '']
}

/** The value from which bars and areas grow: that at which the category axis crosses. */
export const chartFoot = (axis: RenderAxis | undefined, scale: ChartValueScale): number =>
  clamped(crossingValue(axis, scale) ?? 0, scale.min, scale.max)

/** The height at which the category axis runs. */
export function chartCategoryAxisCrossing(
  plot: { readonly y: number; readonly height: number },
  scale: ChartValueScale,
  axis: RenderAxis | undefined,
): number {
  const value = crossingValue(axis, scale)
  const bottom = plot.y + plot.height
  // A crossing outside the range ends up at an edge of the plot, because `y` limits the ratio.
  return value === undefined ? bottom : scale.y(value, bottom, plot.height)
}

export interface ChartSeriesScales {
  readonly primaryScale: ChartValueScale
  /**
   * The same object as `primaryScale` when no secondary axis is in use.
   */
  readonly secondaryScale: ChartValueScale
  axisRoleForSeries(series: RenderSeries): 'primary' | 'secondary'
  scaleForSeries(series: RenderSeries): ChartValueScale
}

/** The scales of both value axes. In a combined chart only the columns are stacked. */
export function chartSeriesScales(series: readonly RenderSeries[], chart: RenderChart): ChartSeriesScales {
  const { value, secondaryValue: second } = chart.axes ?? {}
  // Without an axis of their own, series count on the first one.
  const secondaryValue = second?.visible === false && value ? undefined : second
  const grouping = isStackedChart(chart) ? chart.grouping : undefined
  const isCombination = isCombinationChart({ series })
  // Series without an axis id, or with an unknown one, count on the primary axis.
  const isSecondary = ({ valueAxisId }: RenderSeries) =>
    secondaryValue !== undefined && valueAxisId !== undefined && valueAxisId === secondaryValue.id
  const scaleOf = (members: readonly RenderSeries[], axis: RenderAxis | undefined) => {
    if (!grouping || !isCombination) return computeChartValueScale(members, axis, grouping)
    const isLine = (one: RenderSeries) => combinedRole(one) !== 'bar'
    // Columns are summed first, and lines join with their plain values: columns of 30 and 40 with
    // a line at 50 give 70, 0 and 50.
    const sums = consideredValues(
      members.filter((one) => !isLine(one)),
      grouping,
    )
    // No grouping is passed on, or the sums would be stacked again along with the lines.
    return computeChartValueScale([{ values: sums }, ...members.filter(isLine)], axis)
  }
  const primary = series.filter((one) => !isSecondary(one))
  const primaryScale = scaleOf(primary, value)
  const secondaryScale = secondaryValue ? scaleOf(series.filter(isSecondary), secondaryValue) : primaryScale
  return {
    primaryScale,
    secondaryScale,
    axisRoleForSeries: (one) => (isSecondary(one) ? 'secondary' : 'primary'),
    scaleForSeries: (one) => (isSecondary(one) ? secondaryScale : primaryScale),
  }
}
