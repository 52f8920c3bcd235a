/*
 * Draws lines, tick marks and labels of axes as SVG, for axes that go up and axes that run across
 * alike. An AxisPlace carries the fixed coordinate, the direction and the side, and the drawing
 * functions turn these into x and y. On value axes a ChartValueScale gives the coordinate of a
 * value. The major values are thinned until their texts fit, and marks and labels take them from
 * the same function by default, so a label meets its mark. Category axes hand their own places to
 * the same mark drawing. Nothing is kept between calls.
 */
import type { RenderAxis, RenderTextStyle } from '../model/render-chart'
import { formatChartAxisValue } from '../value-formats'
import { applyChartSvgTextStyle, drawnFontSize } from './label-texts'
import { applyChartLineStyle } from './series-styles'
import { appendSvg, type ChartBox, type ChartPaper, clamped, classes, numberFact, rounded } from './svg'
import { textWidth, widestOf } from './text-width'
import { chartDisplayUnits, chartMinorValues, chartTickValues, type ChartValueScale } from './value-scale'

export type Direction = 'up' | 'across'

/** Where an axis stands on the plot. */
export interface AxisPlace {
  /**
   * Goes into the class names as it stands; dataName respells it for data-axis.
   */
  readonly name: 'value' | 'category' | 'x-value'
  readonly runs: Direction
  /** The x of an axis that goes up, the y of one that runs across. */
  readonly at: number
  /** Its ticks and labels lie to the right of it, or above it. */
  readonly isFar: boolean
}

export type Level = 'major' | 'minor'

/**
 * Only the place decides where a mark is drawn; the value is merely reported in data-tick-value.
 * For category axes that value is the index of the category.
 */
interface Tick {
  readonly value: number
  /** Along the axis. */
  readonly place: number
}

const AXIS_COLOR = '#868686'
/**
 * Spread into labels before the axis's own text style is applied. fontSizeOf falls back on the
 * same size, so texts are measured as large as they are drawn.
 */
export const LABEL = { 'font-size': 2.2, fill: '#373d3f' }

/**
 * A missing axis counts as shown: only an explicit false hides it.
 */
export const isHidden = (axis: RenderAxis | undefined): boolean => axis?.visible === false
/**
 * Undefined, 0, NaN and anything below 1 give 1, and fractions are cut, so 2.7 gives 2. Callers
 * use the result in a modulo, which a 0 would turn into NaN.
 */
export const skipOf = (skip: number | undefined): number => (skip && skip >= 1 ? Math.floor(skip) : 1)

export const fontSizeOf = (svg: Element, style: RenderTextStyle | undefined): number =>
  style?.fontSize ? drawnFontSize(svg, style.fontSize) : LABEL['font-size']

/** From the plot down to the first line of letters. */
export const underAxis = (size: number): number => Math.max(1.3 * size, Math.min(4, 1.3 * size + 1.1))

/** A line through the whole plot. */
export const lineThrough = ({ x, y, width, height }: ChartBox, runs: Direction, at: number): string =>
  runs === 'up'
    ? `M${rounded(at)} ${rounded(y)}V${rounded(y + height)}`
    : `M${rounded(x)} ${rounded(at)}H${rounded(x + width)}`

/** The place of a value along an axis. */
export const placeOnScale = (scale: ChartValueScale, { x, y, width, height }: ChartBox, runs: Direction) =>
  runs === 'up' ? (value: number) => scale.y(value, y + height, height) : (value: number) => scale.x(value, x, width)

/** The ticks whose labels have room, above each other or side by side. */
export function ticksOf(
  { svg, plot }: Pick<ChartPaper, 'svg' | 'plot'>,
  axis: RenderAxis | undefined,
  scale: ChartValueScale,
  runs: Direction,
): number[] {
  // A unit set on the axis wins over the one worked out for the scale.
  const unit = axis?.majorUnit ?? scale.majorUnit
  // A first pass without a limit, needed because the room depends on how wide the texts of these
  // values are.
  const all = chartTickValues(scale.min, scale.max, unit, axis?.logBase)
  const size = fontSizeOf(svg, axis?.textStyle)
  const { factor } = chartDisplayUnits(axis?.displayUnits)
  // Measured in display units and with the axis's number format, because that is what
  // appendScaleLabels writes.
  const texts = all.map((value) => formatChartAxisValue(value / factor, axis?.numberFormat))
  const room =
    runs === 'across'
      ? plot.width / (1.06 * (widestOf(texts, size, axis?.textStyle) + textWidth('0', size, axis?.textStyle)))
      : plot.height / (size * 1.2)
  // One more label than there are gaps: a plot 20 high with letters of 2.2 has room for 20 / 2.64,
  // so 7 gaps and a limit of 8. However small the plot, the limit stays at 2 or more, and however
  // large, at 13 or less.
  return chartTickValues(scale.min, scale.max, unit, axis?.logBase, clamped(Math.floor(room) + 1, 2, 13))
}

const dataName = ({ name }: AxisPlace): string => (name === 'x-value' ? 'xValue' : name)

export function appendAxisLine(
  { context, svg, plot, prefix }: ChartPaper,
  axis: RenderAxis | undefined,
  place: AxisPlace,
): void {
  // Marks and labels test this for themselves, so the three can be called in any order or left out
  // singly.
  if (isHidden(axis)) return
  const line = appendSvg(context, svg, 'path', {
    class: classes(prefix, 'chart-axis', `chart-${place.name}-axis`),
    'data-axis': dataName(place),
    d: lineThrough(plot, place.runs, place.at),
    fill: 'none',
  })
  applyChartLineStyle(line, axis?.line, AXIS_COLOR, 0.14)
}

/**
 * Upper bound for the marks of one level on one axis.
 */
const MOST_TICK_MARKS = 120
/** From where to where ticks reach, in their lengths; without a mark of their own they go outward. */
const TICK_REACH: Readonly<Record<string, readonly [number, number]>> = { in: [0, -1], cross: [-1, 1] }

/**
 * Doesn't look at the axis's visibility; callers test isHidden first. Places in the ticks must
 * already be coordinates of the drawing.
 */
export function appendAxisTicks(
  { context, svg, prefix }: ChartPaper,
  place: AxisPlace,
  level: Level,
  axis: RenderAxis | undefined,
  ticks: readonly Tick[],
): void {
  // The defaults differ: without a setting major marks are drawn outward, because undefined falls
  // through to the outward reach below, while minor marks are left out.
  const mark = level === 'major' ? axis?.majorTickMark : (axis?.minorTickMark ?? 'none')
  // An axis without a line has no marks on it.
  if (mark === 'none' || axis?.line?.color === 'none') return
  // Hundreds of ticks would be one grey bar.
  const every = Math.ceil(ticks.length / MOST_TICK_MARKS)
  // About as long in small charts as in large ones.
  const length = (level === 'major' ? 1 : 0.6) * (numberFact(svg, 'chartTextScale') ?? 1.6)
  const isUp = place.runs === 'up'
  // Outward means a larger x on the right and a larger y below, but a smaller x on the left and a
  // smaller y above. Comparing the two flags covers all four cases.
  const outward = place.isFar === isUp ? length : -length
  // For an axis at x 10 with its marks on the left and a length of 1.6, outward is -1.6: a plain
  // mark runs from 10 to 8.4, an inward one from 10 to 11.6 and a crossing one from 11.6 to 8.4.
  const [from, to] = (TICK_REACH[mark ?? ''] ?? [0, 1]).map((reach) => rounded(place.at + reach * outward))
  for (const [index, { value, place: along }] of ticks.entries()) {
    if (index % every !== 0) continue
    const at = rounded(along)
    const tick = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-axis-tick', `chart-${place.name}-axis-tick`),
      'data-axis': dataName(place),
      'data-tick-level': level,
      'data-tick-mark': mark ?? 'out',
      'data-tick-value': value,
      d: isUp ? `M${from} ${at}L${to} ${at}` : `M${at} ${from}L${at} ${to}`,
      fill: 'none',
    })
    applyChartLineStyle(tick, axis?.line, AXIS_COLOR, level === 'major' ? 0.16 : 0.1)
  }
}

/**
 * Major marks come from ticksOf, as the labels do by default, so a value that lost its label for
 * want of room loses its mark too. Callers that pass other ticks to appendScaleLabels don't change
 * the marks here.
 */
export function appendScaleTicks(
  paper: ChartPaper,
  axis: RenderAxis | undefined,
  place: AxisPlace,
  scale: ChartValueScale,
  levels: readonly Level[] = ['major', 'minor'],
): void {
  if (isHidden(axis)) return
  const placeOf = placeOnScale(scale, paper.plot, place.runs)
  for (const level of levels) {
    const values = level === 'major' ? ticksOf(paper, axis, scale, place.runs) : chartMinorValues(axis, scale)
    const ticks = values.map((value) => ({ value, place: placeOf(value) }))
    appendAxisTicks(paper, place, level, axis, ticks)
  }
}

/**
 * What differs between the kinds of value axis. A unitsSize also switches the units text to a
 * paler colour.
 */
interface LabelStyle {
  readonly role: 'value' | 'secondaryValue' | 'xValue'
  readonly className: string
  readonly unitsClass?: string
  readonly unitsSize?: number
  readonly percent?: boolean
  /** Where not all that have room in a usual plot are meant. */
  readonly ticks?: readonly number[]
}

/** The labels of a value axis and the text that says what they are counted in. */
export function appendScaleLabels(
  paper: ChartPaper,
  axis: RenderAxis | undefined,
  { runs, at, isFar }: AxisPlace,
  scale: ChartValueScale,
  { role, className, unitsClass, unitsSize, percent = false, ticks = ticksOf(paper, axis, scale, runs) }: LabelStyle,
): void {
  const { context, svg, plot, prefix } = paper
  const position = axis?.tickLabelPosition ?? 'nextTo'
  if (isHidden(axis) || position === 'none') return
  // The factor divides what is written, while data-axis-value keeps the full value: with a factor
  // of 1000, 5000 is written as 5 and reported as 5000.
  const { factor, label } = chartDisplayUnits(axis?.displayUnits)
  const size = fontSizeOf(svg, axis?.textStyle)
  const placeOf = placeOnScale(scale, plot, runs)
  const isUp = runs === 'up'
  // Used by axes that go up: the text grows away from the plot, so its length can't push it over
  // the axis.
  const beside = isFar ? ({ x: at + 2, anchor: 'start' } as const) : ({ x: at - 2, anchor: 'end' } as const)
  for (const value of ticks) {
    const along = placeOf(value)
    const text = appendSvg(context, svg, 'text', {
      class: classes(prefix, className),
      'data-axis': role,
      'data-axis-value': value,
      'data-tick-label-position': position,
      'data-number-format': axis?.numberFormat || undefined,
      'data-number-format-source-linked': axis?.numberFormatSourceLinked,
      'data-display-unit-factor': factor === 1 ? undefined : factor,
      x: rounded(isUp ? beside.x : along),
      y: rounded(isUp ? along + Math.max(1.1, 0.36 * size) : at + (isFar ? -2.2 : underAxis(size))),
      'text-anchor': isUp ? beside.anchor : 'middle',
      ...LABEL,
    })
    // Comes after the LABEL defaults were set, so that the axis's own style has the last word.
    applyChartSvgTextStyle(text, axis?.textStyle)
    text.textContent = formatChartAxisValue(value / factor, axis?.numberFormat, percent)
  }
  // Without a units text the labels are all there is to draw.
  if (!label) return
  // Stands above the plot's top edge on an axis that goes up, and at the right end, beyond the
  // labels, on one that runs across.
  const text = appendSvg(context, svg, 'text', {
    class: classes(prefix, 'chart-display-units-label', ...(unitsClass ? [unitsClass] : [])),
    'data-axis': role,
    'data-tick-label-position': position,
    x: rounded(isUp ? beside.x : plot.x + plot.width),
    y: rounded(isUp ? plot.y - 1.6 : at + (isFar ? -6 : 9)),
    'text-anchor': isUp ? beside.anchor : 'end',
    'font-size': unitsSize ?? 2.1,
    fill: unitsSize ? '#57606a' : '#373d3f',
  })
  applyChartSvgTextStyle(text, axis?.displayUnits?.labelStyle)
  text.textContent = label
}
