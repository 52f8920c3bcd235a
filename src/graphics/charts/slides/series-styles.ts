/*
 * Works out which colours, lines and markers a series or a single point gets, and writes them to
 * SVG elements as attributes. Settings of the point go before those of its series, and defaults
 * from the caller or the palette come last. The outline helpers all end in `applyChartLineStyle`,
 * and fills pass through `chartPointColor`. Nothing is kept between calls, so the elements carry
 * the whole result.
 */
import type { RenderChart, RenderDataPoint, RenderLine, RenderMarker, RenderSeries } from '../model/render-chart'
import { clamped, rounded, setAttributes } from './svg'

export const CHART_FALLBACK_SERIES_COLORS = ['#008FFB', '#00A86F', '#FEB019', '#FF4560', '#775DD0', '#26A69A'] as const

/**
 * Colours repeat after the sixth: index 7 gets the one at 1. The index must be a whole number from
 * 0 up.
 */
export const paletteColor = (index: number): string =>
  CHART_FALLBACK_SERIES_COLORS[index % CHART_FALLBACK_SERIES_COLORS.length]!

/**
 * The list may name just some points, so the lookup goes by `index` and not by array position. The
 * first match counts.
 */
export const chartDataPoint = (series: RenderSeries, point: number): RenderDataPoint | undefined =>
  series.dataPoints?.find(({ index }) => index === point)

/**
 * Fill and line fall back to each other's colour in opposite order, so a series with only one of
 * them set is drawn in that colour throughout.
 */
export const chartSeriesFillColor = (series: RenderSeries, index: number): string =>
  series.color ?? series.lineColor ?? paletteColor(index)
export const chartSeriesLineColor = (series: RenderSeries, index: number): string =>
  series.line?.color ?? series.lineColor ?? series.color ?? paletteColor(index)

export function chartPointColor(series: RenderSeries, point: number, index: number, varyColors = false): string {
  const own = chartDataPoint(series, point)
  // Varying colours count by point, others by series: without colours set, point 2 of series 0
  // gets `#FEB019` when they vary and `#008FFB` when not. A fill colour on the series switches the
  // variation off.
  return (
    own?.color ??
    own?.lineColor ??
    (varyColors && !series.color ? paletteColor(point) : chartSeriesFillColor(series, index))
  )
}

export function chartDashArray(dash: string, width: number): string {
  // Patterns grow with the line but don't shrink below a width of 1: `dot` gives `1 1.8` at 0.5
  // and `2 3.6` at 2. Names not in the table get 4 and 2 units.
  const unit = Math.max(1, width)
  const patterns: Readonly<Record<string, readonly number[]>> = {
    dot: [1, 1.8],
    sysDot: [1, 1.8],
    dashDot: [4, 2, 1, 2],
    sysDashDot: [4, 2, 1, 2],
    lgDash: [8, 3],
    lgDashDot: [8, 3, 1, 3],
    lgDashDotDot: [8, 3, 1, 2, 1, 3],
  }
  if (dash === 'solid') return 'none'
  return (patterns[dash] ?? [4, 2]).map((part) => rounded(part * unit)).join(' ')
}

export const lineCapToSvg = (cap: string): string => ({ rnd: 'round', sq: 'square' })[cap] ?? 'butt'
export const lineJoinToSvg = (join: string): string => (join === 'bevel' || join === 'miter' ? join : 'round')

export function applyChartLineStyle(
  element: Element,
  line: RenderLine | undefined,
  defaultColor: string,
  defaultWidth: number,
): void {
  // These defaults step in for undefined fields only, so a colour of `none` is passed on and hides
  // the line. Dash, cap and join are written only when set, which leaves what the element was
  // created with in place.
  const { color = defaultColor, width = defaultWidth, dash, cap, join } = line ?? {}
  setAttributes(element, {
    stroke: color,
    'stroke-width': rounded(width),
    ...(dash && { 'data-chart-line-dash': dash, 'stroke-dasharray': chartDashArray(dash, width) }),
    ...(cap && { 'data-chart-line-cap': cap, 'stroke-linecap': lineCapToSvg(cap) }),
    ...(join && { 'data-chart-line-join': join, 'stroke-linejoin': lineJoinToSvg(join) }),
  })
}

export function applySeriesLineStyle(element: Element, series: RenderSeries, index: number, width: number): void {
  applyChartLineStyle(element, series.line, chartSeriesLineColor(series, index), width)
}

const hasOwnLine = (point: RenderDataPoint | undefined): boolean => !!point?.line || !!point?.lineColor

/** The outline of a point: its own one, or that of its series when somebody gave it a colour. */
export function applyPointLineStyle(
  element: Element,
  series: RenderSeries,
  point: number,
  defaultColor: string,
  defaultWidth: number,
  force = false,
): void {
  const own = chartDataPoint(series, point)
  const isOwn = hasOwnLine(own)
  // A series line without a colour is ignored here, along with its width and dash. A point that
  // has just a `lineColor` doesn't inherit the series line either, but gets the default width.
  const shared = !isOwn && series.line?.color ? series.line : undefined
  // With `force` an outline is written in any case, even a series colour of `none`; without it an
  // element with no line setting is left untouched.
  if (force || isOwn || (shared && shared.color !== 'none')) {
    applyChartLineStyle(element, own?.line ?? shared, own?.lineColor ?? defaultColor, defaultWidth)
  }
}

export function applyPointOutline(
  element: Element,
  series: RenderSeries,
  point: number,
  color: string,
  width: number,
): void {
  applyPointLineStyle(element, series, point, color, width, true)
}

export function applyChartPointFill(
  element: Element,
  series: RenderSeries,
  point: number,
  index: number,
  varyColors: boolean | undefined,
  value: number,
): void {
  const color = chartPointColor(series, point, index, varyColors)
  // Zero is not inverted, and the series has to ask for inversion explicitly.
  const isInverted = value < 0 && series.invertIfNegative === true
  setAttributes(element, {
    fill: isInverted ? complement(color) : color,
    ...(value < 0 && { 'data-chart-negative-value': true }),
    ...(isInverted && { 'data-chart-invert-if-negative': true }),
  })
}

/**
 * Reads the digit pairs at 1, 3 and 5, so the colour must have the form `#RRGGBB`.
 */
const channels = (color: string): number[] => [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16))
const hexColor = (parts: readonly number[]): string =>
  `#${parts.map((part) => Math.round(part).toString(16).padStart(2, '0').toUpperCase()).join('')}`

/**
 * `#156082` becomes `#EA9F7D`. Anything but six hex digits comes back unchanged, as `channels`
 * couldn't read it.
 */
const complement = (color: string): string =>
  /^#[\da-f]{6}$/i.test(color) ? hexColor(channels(color).map((part) => 255 - part)) : color

export function applyChartBarCorners(element: Element, { style, view3D }: RenderChart): void {
  if (style === undefined && !view3D) setAttributes(element, { rx: 0.55, ry: 0.55 })
}

/** From the low to the high values of a surface. */
export function chartSurfaceRampColor(ratio: number): string {
  const [from, to] = [channels('#156082'), channels('#4EA72E')]
  // Each channel is blended separately, so a ratio of 0.5 gives `#328458`. Ratios outside 0 to 1
  // take the colour of the nearer end.
  return hexColor(from.map((part, index) => part + (to[index]! - part) * clamped(ratio, 0, 1)))
}

/** The last source that sets a field counts. */
export function mergeChartMarker(
  series: RenderSeries,
  point: number,
  defaults?: RenderMarker,
): RenderMarker | undefined {
  const merged: RenderMarker = {}
  for (const source of [defaults, series.marker, chartDataPoint(series, point)?.marker]) {
    // Undefined fields are dropped before copying, or they would erase earlier values: a default
    // size of 5 survives a series marker whose size is undefined. Copying into a new object leaves
    // the sources as they are.
    Object.assign(merged, defined(source ?? {}))
  }
  return Object.keys(merged).length > 0 ? merged : undefined
}

/**
 * Null, 0, false and empty strings are kept; only undefined counts as not set.
 */
export const defined = <Record extends object>(record: Record): Partial<Record> =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Partial<Record>
