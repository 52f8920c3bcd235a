/*
 * Draws axis lines, ticks, labels and titles for charts with upright values, for lying bars and
 * for charts with two value axes, whose scales are also worked out here. The functions that draw
 * axes first settle where each axis stands, as an `AxisPlace`, and then pass that place to shared
 * helpers, so that line, ticks and labels agree. Titles are placed separately, from insets noted
 * on the SVG. Those notes must be there before the titles are drawn, else fixed fallbacks are
 * used.
 */
import type { RenderAxis, RenderChart, RenderSeries } from '../model/render-chart'
import { type AxisPlace, appendAxisLine, appendScaleLabels, appendScaleTicks, isHidden } from './axis-parts'
import { appendCategoryTicks, categoryAxisOf, chartCategoryCenters, horizontalCenters } from './category-axis'
import { appendValueGridlines } from './gridlines'
import { applyChartSvgTextStyle, drawnFontSize } from './label-texts'
import { appendSvg, type ChartBox, type ChartPaper, chartSize, classes, numberFact, rounded } from './svg'
import { textWidth } from './text-width'
import { sideTitleLines, titleLetters } from './title-lines'
import {
  chartCategoryAxisCrossing,
  type ChartValueScale,
  computeChartValueScale,
  crossingValue,
  isFiniteValue,
} from './value-scale'

/** A value axis that goes up, at one of the plot's sides. */
function uprightPlace({ x, width }: ChartBox, isFar: boolean): AxisPlace {
  // `at` is an x for an axis that runs up and a y for one that runs across. A plot at x 10 with a
  // width of 80 gives 10, or 90 on the far side.
  return { name: 'value', runs: 'up', at: isFar ? x + width : x, isFar }
}

/** The axes of a chart whose values go up. */
export function appendChartAxis(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  scale: ChartValueScale,
): void {
  const value = chart.axes?.value
  const category = categoryAxisOf(chart)
  const valuePlace = uprightPlace(paper.plot, value?.position === 'r')
  // The category axis stands where it crosses the value scale, which needn't be the plot's lower
  // edge, for instance when there are values below zero.
  const at = rounded(chartCategoryAxisCrossing(paper.plot, scale, value))
  const categoryPlace: AxisPlace = { name: 'category', runs: 'across', at, isFar: false }
  appendAxisLine(paper, value, valuePlace)
  appendAxisLine(paper, category, categoryPlace)
  appendScaleTicks(paper, value, valuePlace, scale)
  appendCategoryTicks(paper, category, categoryPlace, chartCategoryCenters(paper.plot, series, chart))
  const percent = chart.grouping === 'percentStacked'
  appendScaleLabels(paper, value, valuePlace, scale, { role: 'value', className: 'chart-value-axis', percent })
}

/** A second value axis, at the right. */
export function appendSecondaryValueAxis(paper: ChartPaper, scale: ChartValueScale, axis: RenderAxis): void {
  // Leaves out line, ticks and labels together.
  if (isHidden(axis)) return
  const place = uprightPlace(paper.plot, true)
  appendAxisLine(paper, axis, place)
  appendScaleTicks(paper, axis, place, scale)
  appendScaleLabels(paper, axis, place, scale, {
    role: 'secondaryValue',
    className: 'chart-secondary-value-axis',
    unitsClass: 'chart-secondary-display-units-label',
  })
}

/** The axes of bars that lie on their side. */
export function appendHorizontalBarAxes(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  scale: ChartValueScale,
): void {
  const { plot } = paper
  const value = chart.axes?.value
  const category = categoryAxisOf(chart)
  const isTop = value?.position === 't'
  const crossing = crossingValue(value, scale)
  const valuePlace: AxisPlace = {
    name: 'value',
    runs: 'across',
    at: isTop ? plot.y : plot.y + plot.height,
    isFar: isTop,
  }
  // Values run across here, so the crossing is an x. Without one the category axis stands at the
  // plot's left edge.
  const at = crossing === undefined ? plot.x : scale.x(crossing, plot.x, plot.width)
  const categoryPlace: AxisPlace = { name: 'category', runs: 'up', at, isFar: category?.position === 'r' }
  appendAxisLine(paper, value, valuePlace)
  appendAxisLine(paper, category, categoryPlace)
  appendScaleTicks(paper, value, valuePlace, scale)
  appendCategoryTicks(paper, category, categoryPlace, horizontalCenters(plot, series, chart))
  const percent = chart.grouping === 'percentStacked'
  const look = { role: 'value', className: 'chart-value-axis', unitsSize: 2.8, percent } as const
  appendScaleLabels(paper, value, valuePlace, scale, look)
}

/** Scatter and bubble charts have two value axes: the one that runs across, and the one that goes up. */
export function scatterAxes(chart: RenderChart): { x: RenderAxis | undefined; y: RenderAxis | undefined } {
  const { value, secondaryValue, category, date } = chart.axes ?? {}
  const others = [value, secondaryValue, category, date].filter((axis) => axis !== undefined)
  // The position tells the axes apart, not the name they are stored under: with `value` at the
  // left and `secondaryValue` at `b`, the latter is x. If none is at the bottom or top, x is
  // undefined and y is the first axis there is.
  const x = others.find(({ position }) => position === 'b' || position === 't')
  return { x, y: others.find((axis) => axis !== x) }
}

export function scatterXValues({ values, xValues }: RenderSeries): (number | null)[] {
  // Without x values the points count 1, 2, 3. Nulls stay in the list, as callers look up a
  // point's x by its index; a list that is too short gives undefined there.
  return xValues?.length ? xValues.slice(0, values.length) : values.map((_, index) => index + 1)
}

/**
 * The axes, trend lines and error bars all use these scales. They agree only if each caller passes
 * the same series and chart.
 */
export function scatterValueScales(
  series: readonly RenderSeries[],
  chart: RenderChart,
): { xScale: ChartValueScale; yScale: ChartValueScale } {
  const { x, y } = scatterAxes(chart)
  // The x values of all series are put together as if they were one, so that a single scale spans
  // them.
  const xs = series.flatMap(scatterXValues).filter(isFiniteValue)
  return { xScale: computeChartValueScale([{ values: xs }], x), yScale: computeChartValueScale(series, y) }
}

export function appendScatterValueAxes(paper: ChartPaper, series: readonly RenderSeries[], chart: RenderChart): void {
  const { plot } = paper
  const { x, y } = scatterAxes(chart)
  const { xScale, yScale } = scatterValueScales(series, chart)
  appendValueGridlines(paper, y, yScale)
  const isTop = x?.position === 't'
  // A crossing set on the y axis decides the height of the x axis. Otherwise it stands at the edge
  // its position names.
  const crosses = y?.crossesAt !== undefined || y?.crosses !== undefined
  const at = crosses ? chartCategoryAxisCrossing(plot, yScale, y) : isTop ? plot.y : plot.y + plot.height
  const beside = uprightPlace(plot, y?.position === 'r')
  const crossing = crossingValue(x, xScale)
  // The y axis may move into the plot to its crossing on the x scale, but keeps the side (`isFar`)
  // that its position gave it.
  const yPlace = crossing === undefined ? beside : { ...beside, at: xScale.x(crossing, plot.x, plot.width) }
  const xPlace: AxisPlace = { name: 'x-value', runs: 'across', at, isFar: isTop }
  appendAxisLine(paper, y, yPlace)
  appendAxisLine(paper, x, xPlace)
  appendScaleTicks(paper, y, yPlace, yScale)
  appendScaleLabels(paper, y, yPlace, yScale, { role: 'value', className: 'chart-value-axis' })
  // Hiding the labels of the x axis takes its ticks away too, and only major ones are drawn at
  // all.
  if (x?.tickLabelPosition !== 'none') appendScaleTicks(paper, x, xPlace, xScale, ['major'])
  appendScaleLabels(paper, x, xPlace, xScale, {
    role: 'xValue',
    className: 'chart-x-value-axis',
    unitsClass: 'chart-x-display-units-label',
  })
}

/** Titles stand outside of the labels, however wide these are. */
const titleLeft = ({ svg, plot }: ChartPaper): number =>
  Math.max(3.4, Math.min(plot.x - 8, plot.x - (numberFact(svg, 'plotInsetLeft') ?? 0) + 4.4))
/**
 * The baseline of a title under the plot, kept within the SVG. With a height of 100, a plot that
 * ends at 85 and no notes, that is 85 + 12 - 1 - 0.35 * 3.4 = 94.81.
 */
function titleBelow({ svg, plot }: ChartPaper, axis: RenderAxis | undefined): number {
  const size = axis?.titleStyle?.fontSize ? drawnFontSize(svg, axis.titleStyle.fontSize) : TITLE_SIZE
  const inset = numberFact(svg, 'plotInsetBottom') ?? 12
  const end = numberFact(svg, 'roomUnderAxis') ?? 1
  return Math.min(chartSize(svg).height, plot.y + plot.height + inset) - end - 0.35 * size
}

/**
 * The font size of titles whose style gives none. The function above may use it because it reads
 * it only when called, after the module has loaded.
 */
const TITLE_SIZE = 3.4

interface TitleLook {
  readonly angle?: number
  /** What stands below each other; else the whole title is one line. */
  readonly lines?: readonly string[]
  /**
   * `role` ends up in `data-axis`, and `name` becomes an extra class.
   */
  readonly role?: string
  readonly name?: string
}

function appendChartAxisTitle(
  { context, svg, prefix }: ChartPaper,
  axis: RenderAxis | undefined,
  [x, y]: readonly [number, number],
  { angle, lines, role, name }: TitleLook = {},
): void {
  if (!axis?.title || isHidden(axis)) return
  // The rotation turns about the same rounded point at which the text is anchored. With another
  // centre, a turned title would shift away from its place.
  const [cx, cy] = [rounded(x), rounded(y)]
  const text = appendSvg(context, svg, 'text', {
    class: classes(prefix, 'chart-axis-title', ...(name ? [name] : [])),
    'data-axis': role,
    x: cx,
    y: cy,
    'text-anchor': 'middle',
    'font-size': TITLE_SIZE,
    'font-weight': 600,
    fill: '#24292f',
    transform: angle === undefined ? undefined : `rotate(${angle} ${cx} ${cy})`,
  })
  // Comes after the default attributes, so that the title's own style can take their place.
  applyChartSvgTextStyle(text, axis.titleStyle)
  if (!lines) text.textContent = axis.title
  for (const [index, line] of lines?.entries() ?? []) {
    // Each line sets x anew, else it would go on where the one before ended. `dy` counts from the
    // previous line, so the first has 0.
    appendSvg(context, text, 'tspan', { x: cx, dy: index ? '1.1em' : 0 }, line)
  }
}

/** The title of the axis to the left of the plot. */
function appendSideTitle(paper: ChartPaper, axis: RenderAxis | undefined, middle: number, look: TitleLook = {}): void {
  // A title without runs is one line turned to read upwards. One with runs is set as upright lines
  // below each other, which need room by their width.
  if (!axis?.title || !axis.titleRuns) {
    return appendChartAxisTitle(paper, axis, [titleLeft(paper), middle], { angle: -90, ...look })
  }
  const { svg, plot } = paper
  const size = axis.titleStyle?.fontSize ? drawnFontSize(svg, axis.titleStyle.fontSize) : TITLE_SIZE
  const lines = sideTitleLines(axis, size, chartSize(svg).width)
  // Lines are anchored in their middle, so half of the widest is what reaches to the left of x.
  const half = Math.max(...lines.map((line) => textWidth(line, size, titleLetters(axis)))) / 2
  const x = Math.max(half + 0.5, plot.x - (numberFact(svg, 'plotInsetLeft') ?? 0) + half + 1)
  appendChartAxisTitle(paper, axis, [x, middle + (0.9 - 0.55 * lines.length) * size], { lines, ...look })
}

export function appendChartAxisTitles(paper: ChartPaper, chart: RenderChart, isHorizontal = false): void {
  const { x, y, width, height } = paper.plot
  const value = chart.axes?.value
  const category = categoryAxisOf(chart)
  // Lying bars swap the sides: categories are named beside the plot and values below it.
  const [beside, below] = isHorizontal ? [category, value] : [value, category]
  const [cx, cy] = [x + width / 2, y + height / 2]
  appendChartAxisTitle(paper, below, [cx, titleBelow(paper, below)])
  appendSideTitle(paper, beside, isHorizontal ? cy : cy - 1)
  // The title of a second value axis is drawn only where values go up.
  if (isHorizontal) return
  const secondary = { angle: 90, role: 'secondaryValue', name: 'chart-secondary-value-axis-title' }
  appendChartAxisTitle(paper, chart.axes?.secondaryValue, [x + width + 8, cy - 1], secondary)
}

export function appendScatterValueAxisTitles(paper: ChartPaper, chart: RenderChart): void {
  const { x: left, y: top, width, height } = paper.plot
  // The same choice of x and y as for the axes themselves, so each title lands on the side of its
  // own axis.
  const { x, y } = scatterAxes(chart)
  const xLook = { role: 'xValue', name: 'chart-x-value-axis-title' }
  const yLook = { role: 'value', name: 'chart-y-value-axis-title' }
  appendChartAxisTitle(paper, x, [left + width / 2, titleBelow(paper, x)], xLook)
  appendSideTitle(paper, y, top + height / 2 - 1, yLook)
}
