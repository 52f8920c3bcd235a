/*
 * Draws the markers and data labels of chart points as SVG. A label request for a point or a bar
 * is merged with the series settings and turned into text; if there is text, a place and an anchor
 * are chosen and handed to `appendChartDataLabel`. That function applies what is set for the
 * single point, then appends leader line, box and text in this order, so that the text is painted
 * on top. Wrapping and moving the text inwards come last, because they need the font size left on
 * the element by the styles.
 */
import type { RenderDataLabels, RenderLabelSettings, RenderMarker, RenderSeries } from '../model/render-chart'
import { barDepth } from './depth'
import {
  applyChartSvgTextStyle,
  applyDataLabelOverride,
  chartDataLabelPosition,
  chartDataLabelText,
  drawnFontSize,
  labelOverride,
  mergeChartDataLabels,
} from './label-texts'
import { applyChartLineStyle, chartPointColor, chartSeriesLineColor, mergeChartMarker } from './series-styles'
import {
  appendSvg,
  type ChartBox,
  type ChartContext,
  chartSize,
  clamped,
  classes,
  factOf,
  numberFact,
  rounded,
  setAttributes,
} from './svg'
import { textWidth } from './text-width'
import type { ChartValueScale } from './value-scale'

export interface ChartPlace {
  readonly x: number
  readonly y: number
}

/** The outline of a marker; nothing for the round ones. Unknown symbols are triangles. */
export function chartMarkerPath(symbol: string, x: number, y: number, size: number): string {
  const half = size / 2
  const [left, right, top, bottom] = [x - half, x + half, y - half, y + half].map(rounded)
  const [cx, cy] = [rounded(x), rounded(y)]
  // The empty string is a signal, not a failure: `appendChartMarker` draws a circle when it gets
  // one.
  if (['circle', 'dot', 'auto'].includes(symbol)) return ''
  // Dash, x and plus enclose no area, so just their stroke can be seen and the fill has no effect.
  if (symbol === 'dash') return `M ${left} ${cy} H ${right}`
  if (symbol === 'square') return `M ${left} ${top} H ${right} V ${bottom} H ${left} Z`
  if (symbol === 'diamond') return `M ${cx} ${top} L ${right} ${cy} L ${cx} ${bottom} L ${left} ${cy} Z`
  if (symbol === 'x') return `M ${left} ${top} L ${right} ${bottom} M ${right} ${top} L ${left} ${bottom}`
  if (symbol === 'plus') return `M ${left} ${cy} H ${right} M ${cx} ${top} V ${bottom}`
  if (symbol === 'star') {
    // Ten corners, 36 degrees apart and starting at the top, alternate between the full reach and
    // 45 percent of it. A size of 4 puts the first corner 2 above the center and the next one 0.9
    // away from it.
    const tips = Array.from({ length: 10 }, (_, tip) => {
      const angle = -Math.PI / 2 + (tip * Math.PI) / 5
      const reach = tip % 2 === 0 ? half : half * 0.45
      return `${tip === 0 ? 'M' : 'L'} ${rounded(x + reach * Math.cos(angle))} ${rounded(y + reach * Math.sin(angle))}`
    })
    return `${tips.join(' ')} Z`
  }
  return `M ${cx} ${top} L ${right} ${bottom} L ${left} ${bottom} Z`
}

/**
 * Skips NaN as well as undefined, which a chain of `??` would not do. Zero counts as a number.
 */
const firstNumber = (...values: (number | undefined)[]): number | undefined =>
  values.find((value) => value !== undefined && !Number.isNaN(value))

/**
 * A circle as two half arcs, because one arc that ends where it began draws nothing. With radius 2
 * around 10,5 it starts at 8,5, goes 4 to the right and 4 back.
 */
const dotPath = ({ x, y }: ChartPlace, radius: number): string => {
  const [r, across] = [rounded(radius), rounded(2 * radius)]
  return `M ${rounded(x - radius)} ${rounded(y)} a ${r} ${r} 0 1 0 ${across} 0 a ${r} ${r} 0 1 0 ${-across} 0`
}

/** `alike` are the places of other points that look the same, and become one element with it. */
export function appendChartMarker(
  context: ChartContext,
  svg: Element,
  place: ChartPlace,
  series: RenderSeries,
  point: number,
  index: number,
  prefix: string,
  defaults?: RenderMarker,
  alike: readonly ChartPlace[] = [],
): Element | undefined {
  const { x, y } = place
  const marker = mergeChartMarker(series, point, defaults)
  const symbol = marker?.symbol ?? 'circle'
  if (symbol === 'none') return undefined
  // The limits apply to the size as given, before the text scale of the drawing: a size of 20
  // becomes 9 and, with a scale of 0.5, is drawn as 4.5.
  const given = clamped(firstNumber(marker?.size, series.marker?.size, defaults?.size) ?? 4, 1.25, 9)
  const size = given * (numberFact(svg, 'chartTextScale') ?? 1)
  // A dot has half the radius of a circle of the same size, but never less than 1, so that small
  // ones stay visible.
  const radius = symbol === 'dot' ? Math.max(1, size / 4) : size / 2
  const pathOf = (one: ChartPlace) => chartMarkerPath(symbol, one.x, one.y, size)
  // Several markers can share one element only as a path, so round ones get their arcs here. A
  // round marker on its own keeps the empty path and becomes a circle below.
  const path =
    alike.length > 0 ? [place, ...alike].map((one) => pathOf(one) || dotPath(one, radius)).join(' ') : pathOf(place)
  // The point index is that of `place`, even if the element also stands for the points in `alike`.
  const element = appendSvg(context, svg, path ? 'path' : 'circle', {
    class: classes(prefix, 'chart-marker', 'chart-series'),
    'data-chart-marker-symbol': symbol,
    'data-chart-series-index': index,
    'data-chart-point-index': point,
    'data-chart-series-smooth': series.smooth,
    ...(path ? { d: path } : { cx: rounded(x), cy: rounded(y), r: rounded(radius) }),
    fill: marker?.color ?? chartPointColor(series, point, index),
  })
  // Three quarters of a point.
  applyChartLineStyle(element, marker?.line, marker?.lineColor ?? chartSeriesLineColor(series, index), 0.19)
  return element
}

/**
 * `anchor` says which part of the text stands at x. Without `baseline`, y is the line the letters
 * stand on, not their middle.
 */
export interface ChartLabelPlace extends ChartPlace {
  readonly anchor?: 'start' | 'middle' | 'end'
  readonly baseline?: 'middle'
}

export interface ChartLabelFacts {
  readonly settings?: RenderDataLabels | undefined
  readonly point?: number
  readonly series?: RenderSeries
  /** Where a line to the label begins. */
  readonly source?: ChartPlace
  /** Nobody could tell without the line what the label belongs to. */
  readonly needsLine?: boolean
  /** How large it is written, in units of the drawing; else as its style says. */
  readonly size?: number
}

/**
 * The least height of the box behind a label. Letters of 3.4 would ask for 1.4 * 3.4 = 4.76 and so
 * still get 4.8.
 */
const HEIGHT = 4.8
/** How large labels are that have no size of their own. */
export const LETTERS = 3.4

/** Closer to its point than this, a label needs no line to it. */
const LEADER = 7

/**
 * A long label in as many lines as it has parts, moved so far inwards that all of it is seen. Gives its lines and where
 * they stand.
 */
function withinDrawing(
  svg: Element,
  { x, y, anchor = 'middle' }: ChartLabelPlace,
  text: string,
  fontSize: number,
  { separator = ', ', textStyle }: RenderLabelSettings = {},
): { readonly lines: readonly string[]; readonly x: number; readonly y: number } {
  const { width, height } = chartSize(svg)
  const widthOf = (line: string) => textWidth(line, fontSize, textStyle)
  // The width available without moving the label. In a drawing 100 wide with x at 30 this is 70
  // for `start`, 30 for `end` and 60 for `middle`, where the shorter side limits both.
  const room = { start: width - x, end: x, middle: 2 * Math.min(x, width - x) }[anchor]
  const given = text.split('\n')
  // Text that already has line breaks keeps them. Other text is split only if it is too wide and
  // the separator holds more than white space.
  const parts = given.length === 1 && separator.trim() && widthOf(text) > room ? text.split(separator) : given
  // The separator is kept at the end of each line but the last: "Sales, 12" becomes "Sales," and
  // "12". The comparison is by identity, so lines that came with the text get no mark added.
  const mark = parts === given ? '' : separator.trimEnd()
  const lines = parts.map((part, index) => (index < parts.length - 1 ? part + mark : part))
  // Capped at the width of the drawing, so that the two limits for x below can always be met
  // together.
  const longest = Math.min(width, Math.max(...lines.map(widthOf)))
  const [before, after] = { start: [0, longest], end: [longest, 0], middle: [longest / 2, longest / 2] }[anchor] as [
    number,
    number,
  ]
  const place = Math.max(before, Math.min(width - after, x))
  // The distance from the first line to the last. The block is centered on y: three lines of size
  // 5 span 11, so the first stands 5.5 above y, unless that leaves the drawing. A single line
  // keeps its y.
  const depth = (lines.length - 1) * fontSize * 1.1
  const top = lines.length > 1 ? clamped(y - depth / 2, fontSize, Math.max(fontSize, height - depth - fontSize / 2)) : y
  return { lines, x: longest > room ? place : x, y: top }
}

export function appendChartDataLabel(
  context: ChartContext,
  svg: Element,
  { x: usualX, y: usualY, anchor = 'middle', baseline }: ChartLabelPlace,
  text: string,
  prefix: string,
  { settings: given, point, series, source, needsLine, size: own }: ChartLabelFacts = {},
): void {
  // Merges only if a series is passed. A caller that leaves it out has to hand over settings that
  // are already merged.
  const merged = series ? mergeChartDataLabels(given, series) : given
  const settings = applyDataLabelOverride(merged, point)
  const { offset = { x: 0, y: 0 } } = settings ?? {}
  // The offset is a fraction of the drawing, not a length: 0.1 in a drawing 200 wide moves the
  // label by 20. Line, box and text all start from the moved place.
  const [x, y] = [usualX + offset.x * chartSize(svg).width, usualY + offset.y * chartSize(svg).height]
  const isOverridden = point !== undefined && labelOverride(merged, point) !== undefined

  const isAway = source && Math.hypot(source.x - x, source.y - y) > LEADER
  // A line needs a source and a point, and then either the caller's demand or settings that allow
  // lines together with enough distance. The distance is measured after the offset, so a label
  // dragged away gains its line.
  if (source && (needsLine || (settings?.showLeaderLines && isAway)) && point !== undefined) {
    // The line stops 0.8 short of the side where the text begins or ends, so it does not run into
    // the letters; at a centered label it goes to x itself.
    const end = x + { start: -0.8, middle: 0, end: 0.8 }[anchor]
    const line = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-leader-line'),
      'data-chart-point-index': point,
      'data-label-position': settings?.position,
      'data-label-source-x': rounded(source.x),
      'data-label-source-y': rounded(source.y),
      'data-label-target-x': rounded(end),
      'data-label-target-y': rounded(y),
      d: `M${rounded(source.x)} ${rounded(source.y)}L${rounded(end)} ${rounded(y)}`,
      fill: 'none',
    })
    applyChartLineStyle(line, settings?.leaderLine, settings?.leaderLineColor ?? '#8c959f', 0.25)
  }
  if (settings?.fill || settings?.line) {
    const { textStyle } = settings
    // The text element does not exist yet, so its size is foreseen here in the order that holds
    // below: the caller's size, then the style's, then the default.
    const size = own ?? (textStyle?.fontSize ? drawnFontSize(svg, textStyle.fontSize) : LETTERS)
    const width = Math.max(4.8, textWidth(text, size, textStyle) + 2.4)
    const height = Math.max(HEIGHT, 1.4 * size)
    const shift = { start: 0, middle: width / 2, end: width }[anchor]
    // Where y is the foot of the letters, three quarters of the box lie above it: with y 20 and a
    // height of 4.8 its top is at 16.4. With a middle baseline the box is centered on y.
    const box = appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-data-label-box'),
      'data-label-point-index': point,
      'data-label-override': isOverridden || undefined,
      x: rounded(x - shift - 1.2),
      y: rounded(y - height * (baseline ? 0.5 : 0.75)),
      width: rounded(width),
      height: rounded(height),
      rx: 0.8,
      fill: settings.fill ?? 'none',
    })
    if (settings.line) applyChartLineStyle(box, settings.line, '#8c959f', 0.5)
  }

  const label = appendSvg(context, svg, 'text', {
    class: classes(prefix, 'chart-data-label'),
    'data-label-position': settings?.position ?? factOf(svg, 'dataLabelPosition'),
    'data-show-value': settings?.showValue,
    'data-show-category-name': settings?.showCategoryName,
    'data-show-series-name': settings?.showSeriesName,
    'data-show-percent': settings?.showPercent,
    'data-show-legend-key': settings?.showLegendKey ?? factOf(svg, 'dataLabelShowLegendKey'),
    'data-show-bubble-size': settings?.showBubbleSize,
    'data-label-deleted': settings?.deleted,
    'data-label-fill': settings?.fill,
    'data-label-line-color': settings?.line?.color,
    'data-label-line-width': settings?.line?.width,
    'data-label-line-dash': settings?.line?.dash,
    'data-number-format': settings?.numberFormat,
    'data-number-format-source-linked': settings?.numberFormatSourceLinked,
    'data-separator': settings?.separator,
    'data-label-custom-text': settings?.text === undefined ? undefined : true,
    'data-label-override': isOverridden || undefined,
    x: rounded(x),
    y: rounded(y),
    'text-anchor': anchor,
    'dominant-baseline': baseline,
    'font-size': LETTERS,
    fill: '#24292f',
  })
  // Runs after the default attributes so that the style can replace them, and before the caller's
  // size, which has the last word.
  applyChartSvgTextStyle(label, settings?.textStyle)
  if (own !== undefined) setAttributes(label, { 'font-size': own })
  // Read back from the element because the style may have changed it. It has to be a plain number
  // without a unit, or the measuring below gets NaN.
  const fontSize = Number(label.getAttribute('font-size'))
  const { lines, ...place } = withinDrawing(svg, { x, y, anchor }, text, fontSize, settings)
  setAttributes(label, { x: rounded(place.x), y: rounded(place.y) })
  if (lines.length === 1) {
    label.textContent = text
    return
  }
  for (const [index, line] of lines.entries()) {
    // Each line repeats x, since it would otherwise go on where the line before ended. `dy` counts
    // from the previous line, so the first gets 0 and the others 1.1 times the font size.
    const part = appendSvg(context, label, 'tspan', { x: rounded(place.x), dy: index ? rounded(fontSize * 1.1) : 0 })
    part.textContent = line
  }
}

/**
 * Offsets from the point by position code; y grows downwards. Below needs more distance than
 * above, because the letters rise from their baseline back towards the point.
 */
const BESIDE: Readonly<Record<string, { dx: number; dy: number } & Omit<ChartLabelPlace, 'x' | 'y'>>> = {
  l: { dx: -2.2, dy: 0, anchor: 'end', baseline: 'middle' },
  r: { dx: 2.2, dy: 0, anchor: 'start', baseline: 'middle' },
  b: { dx: 0, dy: 3.2, anchor: 'middle' },
  ctr: { dx: 0, dy: 0, anchor: 'middle', baseline: 'middle' },
  bestFit: { dx: 2.2, dy: -1, anchor: 'start' },
  t: { dx: 0, dy: -2.2, anchor: 'middle' },
}

/**
 * `point` is both what the label is placed beside and where a leader line begins.
 * `defaultPosition` counts only if the settings give none.
 */
export interface PointLabelRequest {
  readonly series: RenderSeries
  readonly pointIndex: number
  readonly value: number
  readonly point: ChartPlace
  readonly dataLabels: RenderDataLabels | undefined
  readonly className: string
  readonly defaultPosition: string
}

/** The label beside a point of a line, an area or a scatter chart. */
export function appendPointDataLabel(context: ChartContext, svg: Element, request: PointLabelRequest): void {
  const { series, pointIndex, value, point, className } = request
  const settings = mergeChartDataLabels(request.dataLabels, series)
  const text = chartDataLabelText(settings, series, pointIndex, value)
  if (text === undefined) return
  const position = chartDataLabelPosition(settings, pointIndex) ?? request.defaultPosition
  // A position without an entry in the table is treated like `t`, above the point.
  const { dx, dy, ...place } = BESIDE[position] ?? BESIDE.t!
  // The source is the point without the shift, so a leader line starts at the point itself. The
  // series is left out because the settings are merged already.
  const facts = { settings, point: pointIndex, source: point }
  appendChartDataLabel(context, svg, { x: point.x + dx, y: point.y + dy, ...place }, text, className, facts)
}

export interface BarLabelRequest {
  readonly series: RenderSeries
  readonly pointIndex: number
  readonly value: number
  readonly scale: ChartValueScale
  readonly plot: ChartBox
  readonly orientation: 'vertical' | 'horizontal'
  /** The middle of the bar across the value axis. */
  readonly center: number
  /** Of a stacked or floating bar. */
  readonly range?: { readonly start: number; readonly end: number }
  readonly dataLabels: RenderDataLabels | undefined
  readonly className: string
}

/** The label of a column or a bar: outside of its end unless the file says otherwise. */
export function appendBarDataLabel(context: ChartContext, svg: Element, request: BarLabelRequest): void {
  const { series, pointIndex, value, scale, plot, orientation, center, className } = request
  const settings = mergeChartDataLabels(request.dataLabels, series)
  const text = chartDataLabelText(settings, series, pointIndex, value)
  if (text === undefined) return
  const { start, end } = request.range ?? { start: 0, end: value }
  // Compares values, not coordinates. A value of 0 counts as growing, so its label goes where
  // those of positive values go.
  const grows = end >= start
  // Outside of a stacked bar stands the next one.
  const position = chartDataLabelPosition(settings, pointIndex) ?? (request.range ? 'ctr' : 'outEnd')
  const isVertical = orientation === 'vertical'
  const at = (one: number) =>
    isVertical ? scale.y(one, plot.y + plot.height, plot.height) : scale.x(one, plot.x, plot.width)
  // These are coordinates: in a vertical chart `low` is the upper edge of the bar, as y grows
  // downwards. Sorting them makes the rest independent of the bar's direction.
  const [low, high] = [Math.min(at(start), at(end)), Math.max(at(start), at(end))]
  const middle = rounded((low + high) / 2)
  const source = isVertical ? { x: center, y: middle } : { x: middle, y: center }

  let place: ChartLabelPlace
  if (position === 'ctr') place = { ...source, anchor: 'middle', baseline: 'middle' }
  else if (isVertical) {
    const isAtFoot = position === 'inBase'
    const isInside = isAtFoot || position === 'inEnd'
    // True for the end of a growing column and for the foot of a falling one, which are both at
    // the upper edge. The label then hangs 3.2 below that edge; otherwise it stands 1.2 above the
    // lower one.
    const isBelowTop = isInside && isAtFoot !== grows
    const inside = isBelowTop ? low + 3.2 : high - 1.2
    // The depth of the bar is added so that the label clears its top face. The minimum of 5 keeps
    // the label of a very tall column from leaving the drawing at the top.
    const outside = grows ? Math.max(5, low - 1.6 - (barDepth(svg)?.dy ?? 0)) : high + 3.2
    place = { x: center, y: isInside ? inside : outside, anchor: 'middle' }
  } else {
    const isAtFoot = position === 'inBase'
    const isInside = isAtFoot || position === 'inEnd'
    // The foot of a growing bar and the end of a falling one are both on the left.
    const isAtLeft = isAtFoot === grows
    const inside = isAtLeft ? low + 1.4 : high - 1.4
    const x = isInside ? inside : grows ? high + 1.4 : low - 1.4
    // The text always runs away from the edge it is set at: inwards if inside, outwards if
    // outside. A growing bar with an outside label thus gets `start`, a falling one `end`.
    const startsHere = isInside ? isAtLeft : grows
    place = { x, y: center, anchor: startsHere ? 'start' : 'end', baseline: 'middle' }
  }
  // A leader line begins in the middle of the bar, not at its end.
  const facts = { settings, point: pointIndex, source, series }
  appendChartDataLabel(context, svg, place, text, className, facts)
}
