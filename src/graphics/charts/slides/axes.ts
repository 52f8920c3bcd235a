import type { RenderAxis, RenderChart, RenderLine, RenderSeries, RenderTextStyle } from '../model/render-chart'
import { formatChartAxisValue, formatChartCategoryAxisValue } from '../value-formats'
import { barBands, chartCategoryPlotIndex, linePointX } from './category-bands'
import { applyChartSvgTextStyle, chartCategoriesOf, drawnFontSize } from './label-texts'
import { applyChartLineStyle } from './series-styles'
import { appendSvg, type ChartBox, type ChartContext, clamped, classes, numberFact, rounded } from './svg'
import { chartFamily, isCombinationChart } from '../model/render-chart'
import {
  chartCategoryAxisCrossing,
  chartCategoryCount,
  chartDisplayUnits,
  chartMinorValues,
  chartTickValues,
  type ChartValueScale,
  computeChartValueScale,
  crossingValue,
  isFiniteValue,
} from './value-scale'

const AXIS_COLOR = '#78909c'
const LABEL = { 'font-size': 2.2, fill: '#373d3f' }
type AxisName = 'value' | 'category' | 'x-value'
type Level = 'major' | 'minor'

const isHidden = (axis: RenderAxis | undefined): boolean => axis?.visible === false
const skipOf = (skip: number | undefined): number => (skip && skip >= 1 ? Math.floor(skip) : 1)

const fontSizeOf = (svg: Element, style: RenderTextStyle | undefined): number =>
  style?.fontSize ? drawnFontSize(svg, style.fontSize) : LABEL['font-size']

/** The ticks whose labels have room, above each other or side by side. */
function ticksOf(svg: Element, axis: RenderAxis | undefined, scale: ChartValueScale, isAcross = false): number[] {
  const unit = axis?.majorUnit ?? scale.majorUnit
  const all = chartTickValues(scale.min, scale.max, unit, axis?.logBase)
  const size = fontSizeOf(svg, axis?.textStyle)
  const { factor } = chartDisplayUnits(axis?.displayUnits)
  const longest = Math.max(1, ...all.map((value) => formatChartAxisValue(value / factor, axis?.numberFormat).length))
  const room = isAcross ? 80 / ((longest + 1) * size * 0.55) : 42 / (size * 1.2)
  return chartTickValues(scale.min, scale.max, unit, axis?.logBase, clamped(Math.floor(room) + 1, 2, 13))
}
export const categoryAxisOf = (chart: RenderChart): RenderAxis | undefined => chart.axes?.category ?? chart.axes?.date

function appendAxisLine(
  context: ChartContext,
  svg: Element,
  prefix: string,
  name: AxisName,
  path: string,
  axis: RenderAxis | undefined,
): void {
  if (isHidden(axis)) return
  const line = appendSvg(context, svg, 'path', {
    class: classes(prefix, 'chart-axis', `chart-${name}-axis`),
    'data-axis': dataName(name),
    d: path,
    fill: 'none',
  })
  applyChartLineStyle(line, axis?.line, AXIS_COLOR, 0.14)
}

const dataName = (name: AxisName): string => (name === 'x-value' ? 'xValue' : name)

const MOST_TICK_MARKS = 120

interface Tick {
  readonly value: number
  /** On the axis line. */
  readonly x: number
  readonly y: number
}

/** Ticks go outward by their mark; `outward` is the direction. */
function appendAxisTicks(
  context: ChartContext,
  svg: Element,
  prefix: string,
  name: AxisName,
  level: Level,
  mark: string | undefined,
  outward: { readonly dx: number; readonly dy: number },
  ticks: readonly Tick[],
): void {
  if (mark === 'none') return
  // Hundreds of ticks would be one grey bar.
  const every = Math.ceil(ticks.length / MOST_TICK_MARKS)
  const length = level === 'major' ? 1.6 : 1.2
  const [from, to] = { in: [0, -length], cross: [-length, length] }[mark ?? ''] ?? [0, length]
  for (const [index, { value, x, y }] of ticks.entries()) {
    if (index % every !== 0) continue
    const at = (reach: number) => `${rounded(x + outward.dx * reach)} ${rounded(y + outward.dy * reach)}`
    appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-axis-tick', `chart-${name}-axis-tick`),
      'data-axis': dataName(name),
      'data-tick-level': level,
      'data-tick-mark': mark ?? 'out',
      'data-tick-value': value,
      d: `M${at(from!)}L${at(to!)}`,
      fill: 'none',
      stroke: AXIS_COLOR,
      'stroke-width': level === 'major' ? 0.16 : 0.1,
    })
  }
}

function appendValueAxisTicks(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  axis: RenderAxis | undefined,
  prefix: string,
  scale: ChartValueScale,
  x: number,
): void {
  if (isHidden(axis)) return
  const outward = { dx: axis?.position === 'r' ? 1 : -1, dy: 0 }
  const place = (value: number) => ({ value, x, y: scale.y(value, plot.y + plot.height, plot.height) })
  const append = (level: Level, mark: string | undefined, values: readonly number[]) =>
    appendAxisTicks(context, svg, prefix, 'value', level, mark, outward, values.map(place))
  append('major', axis?.majorTickMark, ticksOf(svg, axis, scale))
  append('minor', axis?.minorTickMark ?? 'none', chartMinorValues(axis, scale))
}

/** The axes of a chart whose values go up. */
export function appendChartAxis(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  chart: RenderChart,
  prefix: string,
  scale: ChartValueScale,
): void {
  const value = chart.axes?.value
  const category = categoryAxisOf(chart)
  const crossing = rounded(chartCategoryAxisCrossing(plot, scale, value))
  const x = value?.position === 'r' ? plot.x + plot.width : plot.x
  appendAxisLine(
    context,
    svg,
    prefix,
    'value',
    `M${rounded(x)} ${rounded(plot.y)}V${rounded(plot.y + plot.height)}`,
    value,
  )
  const across = `M${rounded(plot.x)} ${crossing}H${rounded(plot.x + plot.width)}`
  appendAxisLine(context, svg, prefix, 'category', across, category)
  appendValueAxisTicks(context, svg, plot, value, prefix, scale, x)
  if (isHidden(category)) return
  const skip = skipOf(category?.tickMarkSkip)
  const ticks = chartCategoryCenters(plot, series, chart).flatMap((center, index) =>
    index % skip === 0 ? [{ value: index, x: center, y: crossing }] : [],
  )
  appendAxisTicks(context, svg, prefix, 'category', 'major', category?.majorTickMark, { dx: 0, dy: 1 }, ticks)
}

/** The middle of each category, in the order of the file. */
export function chartCategoryCenters(plot: ChartBox, series: readonly RenderSeries[], chart: RenderChart): number[] {
  const count = chartCategoryCount(series)
  const hasBars = chartFamily(chart.type) === 'bar' || isCombinationChart({ series })
  const bands = barBands(plot.width, series, chart)
  return Array.from({ length: count }, (_, index) => {
    const place = chartCategoryPlotIndex(index, count, chart)
    return hasBars ? bands.categoryCenter(place, plot.x) : linePointX(plot, place, count, chart)
  })
}

interface LabelStyle {
  readonly role: 'value' | 'secondaryValue' | 'xValue'
  readonly className: string
  readonly unitsClass?: string
  readonly percent?: boolean
}

/** The labels of a value axis and the text that says what they are counted in. */
function appendScaleLabels(
  context: ChartContext,
  svg: Element,
  prefix: string,
  axis: RenderAxis | undefined,
  ticks: readonly Tick[],
  anchor: 'start' | 'middle' | 'end',
  units: { readonly x: number; readonly y: number; readonly anchor: 'start' | 'end'; readonly size?: number },
  { role, className, unitsClass, percent = false }: LabelStyle,
): void {
  const { factor, label } = chartDisplayUnits(axis?.displayUnits)
  const position = axis?.tickLabelPosition ?? 'nextTo'
  for (const { value, x, y } of ticks) {
    const text = appendSvg(context, svg, 'text', {
      class: classes(prefix, className),
      'data-axis': role,
      'data-axis-value': value,
      'data-tick-label-position': position,
      'data-number-format': axis?.numberFormat || undefined,
      'data-number-format-source-linked': axis?.numberFormatSourceLinked,
      'data-display-unit-factor': factor === 1 ? undefined : factor,
      x: rounded(x),
      y: rounded(y),
      'text-anchor': anchor,
      ...LABEL,
    })
    applyChartSvgTextStyle(text, axis?.textStyle)
    text.textContent = formatChartAxisValue(value / factor, axis?.numberFormat, percent)
  }
  if (!label) return
  const text = appendSvg(context, svg, 'text', {
    class: classes(prefix, 'chart-display-units-label', ...(unitsClass ? [unitsClass] : [])),
    'data-axis': role,
    'data-tick-label-position': position,
    x: rounded(units.x),
    y: rounded(units.y),
    'text-anchor': units.anchor,
    'font-size': units.size ?? 2.1,
    fill: units.size ? '#57606a' : '#373d3f',
  })
  applyChartSvgTextStyle(text, axis?.displayUnits?.labelStyle)
  text.textContent = label
}

export function appendValueAxisLabels(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  scale: ChartValueScale,
  axis: RenderAxis | undefined,
  prefix: string,
  role: 'value' | 'secondaryValue' = 'value',
  percent = false,
): void {
  if (axis?.tickLabelPosition === 'none') return
  const isRight = axis?.position === 'r' || role === 'secondaryValue'
  const x = isRight ? plot.x + plot.width + 2 : plot.x - 2
  const anchor = isRight ? 'start' : 'end'
  const ticks = ticksOf(svg, axis, scale).map((value) => ({
    value,
    x,
    y: scale.y(value, plot.y + plot.height, plot.height) + Math.max(1.1, 0.36 * fontSizeOf(svg, axis?.textStyle)),
  }))
  const isSecondary = role === 'secondaryValue'
  appendScaleLabels(
    context,
    svg,
    prefix,
    axis,
    ticks,
    anchor,
    { x, y: plot.y - 1.6, anchor },
    {
      role,
      className: isSecondary ? 'chart-secondary-value-axis' : 'chart-value-axis',
      ...(isSecondary && { unitsClass: 'chart-secondary-display-units-label' }),
      percent,
    },
  )
}

export function appendSecondaryValueAxis(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  scale: ChartValueScale,
  given: RenderAxis,
  prefix: string,
): void {
  const axis = { ...given, position: 'r' }
  const x = plot.x + plot.width
  appendAxisLine(
    context,
    svg,
    prefix,
    'value',
    `M${rounded(x)} ${rounded(plot.y)}V${rounded(plot.y + plot.height)}`,
    axis,
  )
  appendValueAxisTicks(context, svg, plot, axis, prefix, scale, x)
  appendValueAxisLabels(context, svg, plot, scale, axis, prefix, 'secondaryValue')
}

/** The axes of bars that lie on their side. */
export function appendHorizontalBarAxes(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  chart: RenderChart,
  prefix: string,
  scale: ChartValueScale,
): void {
  const value = chart.axes?.value
  const category = categoryAxisOf(chart)
  const isTop = value?.position === 't'
  const y = isTop ? plot.y : plot.y + plot.height
  const crossing = crossingValue(value, scale)
  const x = crossing === undefined ? plot.x : scale.x(crossing, plot.x, plot.width)
  appendAxisLine(
    context,
    svg,
    prefix,
    'value',
    `M${rounded(plot.x)} ${rounded(y)}H${rounded(plot.x + plot.width)}`,
    value,
  )
  const upright = `M${rounded(x)} ${rounded(plot.y)}V${rounded(plot.y + plot.height)}`
  appendAxisLine(context, svg, prefix, 'category', upright, category)
  const place = (one: number) => ({ value: one, x: scale.x(one, plot.x, plot.width), y })
  if (!isHidden(value)) {
    const outward = { dx: 0, dy: isTop ? -1 : 1 }
    const major = ticksOf(svg, value, scale, true).map(place)
    const minor = chartMinorValues(value, scale).map(place)
    appendAxisTicks(context, svg, prefix, 'value', 'major', value?.majorTickMark, outward, major)
    appendAxisTicks(context, svg, prefix, 'value', 'minor', value?.minorTickMark ?? 'none', outward, minor)
  }
  if (!isHidden(category)) {
    const skip = skipOf(category?.tickMarkSkip)
    const ticks = horizontalCenters(plot, series, chart).flatMap((center, index) =>
      index % skip === 0 ? [{ value: index, x, y: center }] : [],
    )
    const outward = { dx: category?.position === 'r' ? 1 : -1, dy: 0 }
    appendAxisTicks(context, svg, prefix, 'category', 'major', category?.majorTickMark, outward, ticks)
  }
  if (isHidden(value) || value?.tickLabelPosition === 'none') return
  const labels = ticksOf(svg, value, scale, true).map((one) => ({
    ...place(one),
    y: y + (isTop ? -2.2 : Math.max(5.2, 1.3 * fontSizeOf(svg, value?.textStyle))),
  }))
  const units = { x: plot.x + plot.width, y: y + (isTop ? -6 : 9), anchor: 'end', size: 2.8 } as const
  const percent = chart.grouping === 'percentStacked'
  appendScaleLabels(context, svg, prefix, value, labels, 'middle', units, {
    role: 'value',
    className: 'chart-value-axis',
    percent,
  })
}

export function horizontalCenters(plot: ChartBox, series: readonly RenderSeries[], chart: RenderChart): number[] {
  const count = chartCategoryCount(series)
  const bands = barBands(plot.height, series, chart)
  return Array.from({ length: count }, (_, index) =>
    bands.categoryCenter(chartCategoryPlotIndex(index, count, chart), plot.y),
  )
}

/** Scatter and bubble charts have two value axes: the one that runs across, and the one that goes up. */
export function scatterAxes(chart: RenderChart): { x: RenderAxis | undefined; y: RenderAxis | undefined } {
  const { value, secondaryValue, category, date } = chart.axes ?? {}
  const others = [value, secondaryValue, category, date].filter((axis) => axis !== undefined)
  const x = others.find(({ position }) => position === 'b' || position === 't')
  return { x, y: others.find((axis) => axis !== x) }
}

export function scatterXValues({ values, xValues }: RenderSeries): (number | null)[] {
  return xValues?.length ? xValues.slice(0, values.length) : values.map((_, index) => index + 1)
}

export function scatterValueScales(
  series: readonly RenderSeries[],
  chart: RenderChart,
): { xScale: ChartValueScale; yScale: ChartValueScale } {
  const { x, y } = scatterAxes(chart)
  const xs = series.flatMap(scatterXValues).filter(isFiniteValue)
  return { xScale: computeChartValueScale([{ values: xs }], x), yScale: computeChartValueScale(series, y) }
}

export function appendScatterValueAxes(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  chart: RenderChart,
  prefix: string,
): void {
  const { x: xAxis, y: yAxis } = scatterAxes(chart)
  const { xScale, yScale } = scatterValueScales(series, chart)
  if (yAxis?.minorGridlines) appendChartMinorGridlines(context, svg, plot, prefix, yAxis.minorGridline, yAxis, yScale)
  if (yAxis?.majorGridlines) appendChartMajorGridlines(context, svg, plot, prefix, yAxis.majorGridline, yAxis, yScale)
  const left = yAxis?.position === 'r' ? plot.x + plot.width : plot.x
  const isTop = xAxis?.position === 't'
  const crosses = yAxis?.crossesAt !== undefined || yAxis?.crosses !== undefined
  const y = crosses ? chartCategoryAxisCrossing(plot, yScale, yAxis) : isTop ? plot.y : plot.y + plot.height
  const upright = `M${rounded(left)} ${rounded(plot.y)}V${rounded(plot.y + plot.height)}`
  appendAxisLine(context, svg, prefix, 'value', upright, yAxis)
  appendAxisLine(
    context,
    svg,
    prefix,
    'x-value',
    `M${rounded(plot.x)} ${rounded(y)}H${rounded(plot.x + plot.width)}`,
    xAxis,
  )
  appendValueAxisTicks(context, svg, plot, yAxis, prefix, yScale, left)
  if (!isHidden(yAxis)) appendValueAxisLabels(context, svg, plot, yScale, yAxis, prefix)
  appendScatterXValueAxisLabels(context, svg, plot, xScale, xAxis, prefix, y)
}

function appendScatterXValueAxisLabels(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  scale: ChartValueScale,
  axis: RenderAxis | undefined,
  prefix: string,
  y: number,
): void {
  if (isHidden(axis) || axis?.tickLabelPosition === 'none') return
  const isTop = axis?.position === 't'
  const ticks = ticksOf(svg, axis, scale, true).map((value) => ({ value, x: scale.x(value, plot.x, plot.width), y }))
  appendAxisTicks(context, svg, prefix, 'x-value', 'major', axis?.majorTickMark, { dx: 0, dy: isTop ? -1 : 1 }, ticks)
  const labels = ticks.map((tick) => ({
    ...tick,
    y: y + (isTop ? -2.2 : Math.max(5.2, 1.3 * fontSizeOf(svg, axis?.textStyle))),
  }))
  const units = { x: plot.x + plot.width, y: y + (isTop ? -6 : 9), anchor: 'end' } as const
  appendScaleLabels(context, svg, prefix, axis, labels, 'middle', units, {
    role: 'xValue',
    className: 'chart-x-value-axis',
    unitsClass: 'chart-x-display-units-label',
  })
}

function appendChartAxisTitle(
  context: ChartContext,
  svg: Element,
  className: string,
  axis: RenderAxis | undefined,
  x: number,
  y: number,
  role?: string,
  angle?: number,
): void {
  if (!axis?.title || isHidden(axis)) return
  const [cx, cy] = [rounded(x), rounded(y)]
  const text = appendSvg(context, svg, 'text', {
    class: className,
    'data-axis': role,
    x: cx,
    y: cy,
    'text-anchor': 'middle',
    'font-size': 3.4,
    'font-weight': 600,
    fill: '#24292f',
    transform: angle === undefined ? undefined : `rotate(${angle} ${cx} ${cy})`,
  })
  applyChartSvgTextStyle(text, axis.titleStyle)
  text.textContent = axis.title
}

/** Titles stand outside of the labels, however wide these are. */
const titleLeft = (svg: Element, plot: ChartBox): number =>
  Math.max(3.4, Math.min(plot.x - 8, plot.x - (numberFact(svg, 'plotInsetLeft') ?? 0) + 4.4))
const titleBelow = (svg: Element, plot: ChartBox): number =>
  plot.y + plot.height + ((numberFact(svg, 'plotInsetBottom') ?? 12) > 12 ? 10 : 11)

export function appendChartAxisTitles(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  axes: RenderChart['axes'],
  prefix: string,
  horizontal = false,
): void {
  const [beside, below] = horizontal
    ? [axes?.category ?? axes?.date, axes?.value]
    : [axes?.value, axes?.category ?? axes?.date]
  const [cx, cy] = [plot.x + plot.width / 2, plot.y + plot.height / 2]
  const name = classes(prefix, 'chart-axis-title')
  appendChartAxisTitle(context, svg, name, below, cx, titleBelow(svg, plot))
  appendChartAxisTitle(context, svg, name, beside, titleLeft(svg, plot), horizontal ? cy : cy - 1, undefined, -90)
  if (horizontal) return
  const secondary = classes(prefix, 'chart-axis-title', 'chart-secondary-value-axis-title')
  appendChartAxisTitle(
    context,
    svg,
    secondary,
    axes?.secondaryValue,
    plot.x + plot.width + 8,
    cy - 1,
    'secondaryValue',
    90,
  )
}

export function appendScatterValueAxisTitles(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  chart: RenderChart,
  prefix: string,
): void {
  const { x, y } = scatterAxes(chart)
  const xClass = classes(prefix, 'chart-axis-title', 'chart-x-value-axis-title')
  const yClass = classes(prefix, 'chart-axis-title', 'chart-y-value-axis-title')
  appendChartAxisTitle(context, svg, xClass, x, plot.x + plot.width / 2, titleBelow(svg, plot), 'xValue')
  appendChartAxisTitle(context, svg, yClass, y, titleLeft(svg, plot), plot.y + plot.height / 2 - 1, 'value', -90)
}

interface Gridline {
  readonly value: number
  readonly path: string
}

function appendGridlines(
  context: ChartContext,
  svg: Element,
  prefix: string,
  level: Level,
  line: RenderLine | undefined,
  lines: readonly Gridline[],
  axis?: 'value' | 'category',
): void {
  const own = axis ? [`chart-${axis}-${level === 'minor' ? 'minor-' : ''}gridline`] : []
  for (const { value, path } of lines) {
    const element = appendSvg(context, svg, 'path', {
      class: classes(prefix, ...own, level === 'major' ? 'chart-gridline' : 'chart-minor-gridline'),
      'data-axis': axis,
      'data-gridline-level': level,
      'data-gridline-value': value,
      d: path,
      fill: 'none',
    })
    if (level === 'major') applyChartLineStyle(element, line, '#e0e0e0', 0.12)
    else applyChartLineStyle(element, line, '#f1f3f5', 0.08)
  }
}

const acrossAt = (plot: ChartBox, y: number): string =>
  `M${rounded(plot.x)} ${rounded(y)}H${rounded(plot.x + plot.width)}`
const uprightAt = (plot: ChartBox, x: number): string =>
  `M${rounded(x)} ${rounded(plot.y)}V${rounded(plot.y + plot.height)}`

function horizontalGridlines(level: Level) {
  return (
    context: ChartContext,
    svg: Element,
    plot: ChartBox,
    prefix: string,
    line: RenderLine | undefined,
    axis: RenderAxis | undefined,
    scale: ChartValueScale,
  ): void => {
    const values = level === 'major' ? ticksOf(svg, axis, scale) : chartMinorValues(axis, scale)
    const lines = values.map((value) => ({
      value,
      path: acrossAt(plot, scale.y(value, plot.y + plot.height, plot.height)),
    }))
    appendGridlines(context, svg, prefix, level, line, lines)
  }
}
export const appendChartMajorGridlines = horizontalGridlines('major')
export const appendChartMinorGridlines = horizontalGridlines('minor')

export function appendHorizontalValueGridlines(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  prefix: string,
  level: Level,
  line: RenderLine | undefined,
  axis: RenderAxis | undefined,
  scale: ChartValueScale,
): void {
  const values = level === 'major' ? ticksOf(svg, axis, scale, true) : chartMinorValues(axis, scale)
  const lines = values.map((value) => ({ value, path: uprightAt(plot, scale.x(value, plot.x, plot.width)) }))
  appendGridlines(context, svg, prefix, level, line, lines, 'value')
}

export function appendChartCategoryGridlines(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  series: readonly RenderSeries[],
  chart: RenderChart,
  prefix: string,
  level: Level,
  line: RenderLine | undefined,
  horizontal: boolean,
): void {
  if (chartCategoriesOf(series).length === 0) return
  const centers = horizontal ? horizontalCenters(plot, series, chart) : chartCategoryCenters(plot, series, chart)
  const skip = skipOf(categoryAxisOf(chart)?.tickMarkSkip)
  const sorted = centers.toSorted((a, b) => a - b)
  const places =
    level === 'major'
      ? centers.filter((_, index) => index % skip === 0)
      : sorted.slice(1).map((center, index) => rounded((center + sorted[index]!) / 2))
  const lines = places.map((place, value) => ({
    value,
    path: horizontal ? acrossAt(plot, place) : uprightAt(plot, place),
  }))
  appendGridlines(context, svg, prefix, level, line, lines, 'category')
}

/** As many names as have room, else every second or third. */
function appendCategoryLabels(direction: 'x' | 'y') {
  return (
    context: ChartContext,
    svg: Element,
    series: readonly RenderSeries[],
    prefix: string,
    plot: ChartBox,
    centers: readonly number[],
    axis: RenderAxis | undefined,
    date1904 = false,
  ): void => {
    const categories = chartCategoriesOf(series)
    if (isHidden(axis) || axis?.tickLabelPosition === 'none' || categories.length === 0) return
    const texts = categories.map((category) =>
      String(formatChartCategoryAxisValue(category, axis?.numberFormat, date1904)),
    )
    const size = fontSizeOf(svg, axis?.textStyle)
    const isX = direction === 'x'
    const gap = (isX ? plot.width : plot.height) / Math.max(1, categories.length)
    const widest = Math.max(...texts.map(({ length }) => length)) * size * 0.52 + 1
    const needed = Math.ceil((isX ? widest : size * 1.1) / gap)
    const skip = Math.max(skipOf(axis?.tickLabelSkip), needed)
    const isFar = axis?.position === (isX ? 't' : 'r')
    for (const [index, text] of texts.entries()) {
      const center = centers[index]
      if (index % skip !== 0 || center === undefined) continue
      const place = isX
        ? { x: center, y: isFar ? plot.y - 2 : plot.y + plot.height + Math.max(4, 1.3 * size), 'text-anchor': 'middle' }
        : {
            x: isFar ? plot.x + plot.width + 2 : plot.x - 2,
            y: center,
            'text-anchor': isFar ? 'start' : 'end',
            'dominant-baseline': 'middle',
          }
      const element = appendSvg(context, svg, 'text', {
        class: classes(prefix, 'chart-category'),
        'data-category-index': index,
        'data-tick-label-position': axis?.tickLabelPosition ?? 'nextTo',
        'data-number-format': axis?.numberFormat || undefined,
        'data-number-format-source-linked': axis?.numberFormatSourceLinked,
        ...place,
        x: rounded(place.x),
        y: rounded(place.y),
        ...LABEL,
      })
      applyChartSvgTextStyle(element, axis?.textStyle)
      element.textContent = text
    }
  }
}
export const appendCategoryAxisLabels = appendCategoryLabels('x')
export const appendHorizontalCategoryAxisLabels = appendCategoryLabels('y')
