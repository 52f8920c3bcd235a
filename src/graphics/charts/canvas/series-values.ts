/*
 * Answers what the drawing asks about series: their colours, category labels, the values an axis
 * must hold and where stacked values begin. A series without an axis belongs to the primary one.
 * chartCanvasAxisValues and chartCanvasStackBase must split stacks alike, by axis and by sign, or
 * stacked values would leave the range made for them.
 */
import type { ChartCanvasRecord, ChartCanvasSeries } from './chart-record'

const PALETTE = ['#4472C4', '#ED7D31', '#A5A5A5', '#FFC000', '#5B9BD5', '#70AD47']

export type ValueAxisId = 'primary' | 'secondary'

export const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
export const finiteValues = (values: readonly (number | null | undefined)[]): number[] => values.filter(isFiniteNumber)
/** Charts without axes. */
export const isRound = ({ kind }: ChartCanvasRecord): boolean => kind === 'pie' || kind === 'doughnut'
export const isOnAxis = (series: ChartCanvasSeries, axis: ValueAxisId): boolean => (series.axis ?? 'primary') === axis

/** Colours of files have no "#", and may begin with their opacity. */
const asPaint = (color: string): string => {
  // Eight digits lose their first two, so FF4472C4 becomes #4472C4. Names and colours that have a
  // "#" pass unchanged.
  const digits = /^(?:[\da-f]{2})?([\da-f]{6})$/i.exec(color)
  return digits ? `#${digits[1]}` : color
}

export function chartCanvasSeriesColor(chart: ChartCanvasRecord, series: number): string {
  const { color, scatter } = chart.series[series] ?? {}
  // Points have the colour of their markers, else that of the line between them.
  const own = color ?? scatter?.marker?.color ?? scatter?.lineColor?.replace('none', '')
  // A line colour of "none" has become empty by now, so it falls through to the palette, which
  // starts again after its last colour.
  if (own) return asPaint(own)
  const given = chart.appearance?.palette
  const palette = given?.length ? given : PALETTE
  return asPaint(palette[series % palette.length]!)
}

/**
 * `color` is the index used when the point has no colour of its own. Passing the point's index
 * there gives each point its own place in the palette.
 */
export function chartCanvasPointColor(chart: ChartCanvasRecord, series: number, point: number, color = series): string {
  const colors = chart.series[series]?.pointColors
  const own = colors instanceof Map ? colors.get(point) : (colors as Readonly<Record<number, string>>)?.[point]
  return own ? asPaint(own) : chartCanvasSeriesColor(chart, color)
}

/** How many places the category axis has. */
export const chartCanvasPointCount = ({ series }: ChartCanvasRecord): number =>
  series.reduce((most, { values }) => Math.max(most, values.length), 1)

export function chartCanvasCategoryLabels(chart: ChartCanvasRecord): string[] {
  let longest: readonly string[] = []
  for (const { categories = [] } of chart.series) if (categories.length > longest.length) longest = categories
  // Places beyond the longest list are numbered from 1, and labels beyond the last point are
  // dropped.
  return Array.from({ length: chartCanvasPointCount(chart) }, (_, index) => longest[index] ?? String(index + 1))
}

/** The values that an axis must have room for. */
export function chartCanvasAxisValues(chart: ChartCanvasRecord, axis: ValueAxisId): number[] {
  const onAxis = chart.series.filter((series) => isOnAxis(series, axis))
  if (!chart.stacked) return onAxis.flatMap(({ values }) => finiteValues(values))
  return Array.from({ length: chartCanvasPointCount(chart) }, (_, point) => {
    const stacked = finiteValues(onAxis.map(({ values }) => values[point]))
    // Positive and negative values pile up apart: 3, -2 and 4 need room for 7 and -2.
    const sum = (sign: number) => stacked.reduce((total, value) => (value * sign > 0 ? total + value : total), 0)
    return [sum(1), sum(-1)]
  }).flat()
}

/** Where a stacked value begins. */
export function chartCanvasStackBase(chart: ChartCanvasRecord, series: number, point: number): number {
  if (!chart.stacked) return 0
  const own = chart.series[series]
  // A value of 0 stands on top of the positive ones.
  const sign = Math.sign(own?.values[point] ?? 0) || 1
  // Only earlier series of the same sign and axis lie below: after 3 and -2, a value of 4 begins
  // at 3.
  return chart.series.slice(0, series).reduce((base, other) => {
    const below = other.values[point]
    const counts = isFiniteNumber(below) && below * sign > 0 && isOnAxis(other, own?.axis ?? 'primary')
    return counts ? base + below : base
  }, 0)
}

/**
 * The ellipsis counts towards the limit: at 12, a longer text keeps 11 characters.
 */
export const chartCanvasShortLabel = (text: string, limit = 12): string =>
  text.length > limit ? `${text.slice(0, Math.max(1, limit - 1))}…` : text
