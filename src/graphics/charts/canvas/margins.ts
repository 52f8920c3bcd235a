/*
 * Works out how much room the title, legend, axis titles and tick labels take from each side of a
 * chart, so that the rest is the plot. Three layouts are tried in turn: one for scatter charts,
 * one for plain columns and pies with a legend at their side, and one for whatever is left. The
 * first two return undefined when they don't apply, and the last answers in every case. Font sizes
 * are in points while the margins returned are in view units, so each layout converts on the way.
 */
import { formatChartAxisValue } from '../value-formats'
import type { ChartCanvasRecord } from './chart-record'
import { legendFont, legendLabels, legendRows } from './legend'
import { chartCanvasScatterXScale, chartCanvasValueScale } from './scales'
import { chartCanvasCategoryLabels, isOnAxis, isRound } from './series-values'
import { estimateText, type TextMeasure, toPixels, toPoints } from './text-measure'

export interface ChartSize {
  /** On the screen, in pixels. */
  readonly width: number
  readonly height: number
  /** The units in which everything is laid out. */
  readonly viewWidth: number
  readonly viewHeight: number
}

/**
 * The optional lengths depend on the layout: the scatter one sets yTickGap and xLabelOffset, the
 * compact one legendWidth, and the default one legendRoom when the legend is at the right.
 * drawAxes falls back to distances of its own for the first two.
 */
export interface ChartMargins {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  /** Between the labels of the value axis and the plot. */
  readonly yTickGap?: number
  /** From the plot to the baseline of the labels under it. */
  readonly xLabelOffset?: number
  /** Width of a legend that has just the room it needs. */
  readonly legendWidth?: number
  /** Width of any other legend at the right. */
  readonly legendRoom?: number
}

/** Office programs leave 11 points around a plot. */
const EDGE = toPixels(11)
const LEGEND_GAP = 21

export const axisFontSize = (chart: ChartCanvasRecord, axis: 'categoryAxis' | 'valueAxis'): number =>
  chart[axis]?.fontSizePt ?? chart.fontSizePt ?? 10
export const hasSecondaryAxis = ({ series }: ChartCanvasRecord): boolean =>
  series.some((one) => isOnAxis(one, 'secondary'))
export const showsLabels = (chart: ChartCanvasRecord, axis: 'categoryAxis' | 'valueAxis'): boolean =>
  !isRound(chart) && (chart[axis]?.showTickLabels ?? true)

/** The margin constants suit a chart of 480 by 288; small charts keep legible ones. */
export const marginFactors = ({ viewWidth, viewHeight }: ChartSize): { h: number; v: number } => ({
  h: Math.max(0.6, viewWidth / 480),
  v: Math.max(0.6, Math.min(viewHeight / 288, 1.25)),
})

/**
 * The order counts, since defaultMargins would accept a chart meant for either of the others. The
 * ticks are labels already formatted; scatterMargins ignores them and formats the ticks of its own
 * scales.
 */
export function chartCanvasMargins(
  chart: ChartCanvasRecord,
  size: ChartSize,
  ticks: readonly string[],
  measure: TextMeasure = estimateText,
): ChartMargins {
  return (
    scatterMargins(chart, size, measure) ??
    compactMargins(chart, size, ticks, measure) ??
    defaultMargins(chart, size, ticks, measure)
  )
}

function scatterMargins(chart: ChartCanvasRecord, size: ChartSize, measure: TextMeasure): ChartMargins | undefined {
  const { legend, categoryAxis: xAxis, valueAxis: yAxis, fontFamily } = chart
  const xScale = chartCanvasScatterXScale(chart)
  const yScale = chart.kind === 'scatter' ? chartCanvasValueScale(chart, toPoints(size.height)) : undefined
  // Without both scales, or when one starts below zero, the chart is left to the later layouts.
  if (!xScale || !yScale || xScale.min < 0 || yScale.min < 0) return undefined
  const hasBand = legend?.visible === true && !legend.overlay
  const legendSize = legend?.fontSizePt ?? chart.fontSizePt ?? 11
  if (hasBand) {
    const isAbove = legend.position === 'top' || legend.position === 'bottom'
    const family = legend.fontFamily ?? fontFamily
    // The legend must fit in one row above or under the plot: each entry takes its text and 29
    // points, and 22 points of the width stay free. Three labels of 40 points need 207, so the
    // chart must be at least 229 points wide.
    const width = legendLabels(chart).reduce((sum, label) => sum + measure([label], legendSize, family).width + 29, 0)
    if (!isAbove || width > toPoints(size.width) - 22) return undefined
  }

  // View units per point, separately for each direction because the two may be scaled differently.
  // The lower bound of 1 keeps a chart without size from dividing by zero.
  const unitsX = size.viewWidth / Math.max(1, toPoints(size.width))
  const unitsY = size.viewHeight / Math.max(1, toPoints(size.height))
  const labelsOf = (ticks: readonly number[], format?: string) =>
    ticks.map((tick) => formatChartAxisValue(tick, format))
  const xSize = axisFontSize(chart, 'categoryAxis')
  const ySize = axisFontSize(chart, 'valueAxis')
  const xFont = xAxis?.fontFamily ?? fontFamily
  const yFont = yAxis?.fontFamily ?? fontFamily
  const xLabels = showsLabels(chart, 'categoryAxis') ? labelsOf(xScale.ticks, xAxis?.numberFormat) : []
  const yLabels = showsLabels(chart, 'valueAxis') ? labelsOf(yScale.ticks, yAxis?.numberFormat) : []
  const xInk = measure(xLabels, xSize, xFont).inkHeight

  // In a number format an underscore leaves a space as wide as the character after it. Only the
  // first section counts: '#,##0_);(#,##0)' gives ')', whose width is added to the gap below.
  const padding = [...(yAxis?.numberFormat ?? '').split(';')[0]!.matchAll(/_(.)/g)].map(([, sign]) => sign!).join('')
  const yTickGap =
    measure(['0'], ySize, yFont).width + 0.3 * ySize + ((padding && measure([padding], ySize, yFont).width) || 0)
  const titleRoom = (title: string | undefined, format = xAxis?.titleFormat) =>
    title ? 9 + measure([title], format?.fontSizePt ?? 8.25, format?.fontFamily ?? fontFamily).lineHeight : 0
  // The outer labels are centred on the ends of the axis, so half of each one sticks out past the
  // plot.
  const halfWidth = (label: string | undefined) => (label === undefined ? 0 : measure([label], xSize, xFont).width / 2)

  const band = hasBand ? 12 + 1.11 * legendSize : 0
  const titleSize = chart.appearance?.titleSize
    ? toPoints(chart.appearance.titleSize)
    : (chart.titleFormat?.fontSizePt ?? 12)
  const left =
    Math.max(
      11 + halfWidth(xLabels[0]),
      yLabels.length > 0 ? 6.5 + measure(yLabels, ySize, yFont).width + yTickGap : 0,
    ) + titleRoom(chart.valueAxisTitle, yAxis?.titleFormat)
  const right = 11 + halfWidth(xLabels.at(-1))
  const top =
    (yLabels.length > 0 ? Math.max(11, 5 + measure(yLabels, ySize, yFont).lineHeight / 2) : 11) +
    (chart.title ? 9 + 1.15 * titleSize : 0) +
    (legend?.position === 'top' ? band : 0)
  const bottom =
    (xLabels.length > 0 ? Math.max(11, 6.5 + xSize + xInk) : 11) +
    titleRoom(chart.categoryAxisTitle) +
    (legend?.position === 'bottom' ? band : 0)
  // Margins that would use up the whole view are refused, so the plot keeps a width and a height
  // above zero.
  if (unitsX * (left + right) >= size.viewWidth || unitsY * (top + bottom) >= size.viewHeight) return undefined
  return {
    left: left * unitsX,
    right: right * unitsX,
    top: top * unitsY,
    bottom: bottom * unitsY,
    yTickGap: yTickGap * unitsX,
    xLabelOffset: 2 * xInk * unitsY,
  }
}

/** What the entries of a legend need, with the margin behind them. */
function legendContent(chart: ChartCanvasRecord, measure: TextMeasure): number {
  const { fontSizePt, fontFamily } = chart.legend ?? {}
  const size = fontSizePt ?? chart.fontSizePt ?? 10
  const widest = toPixels(measure(legendLabels(chart), size, fontFamily ?? chart.fontFamily).width)
  return widest + toPixels(size) * 1.2 + 40 / 3
}

/** Charts with nothing but a legend at their side use the room up to it. */
function compactMargins(
  chart: ChartCanvasRecord,
  { viewWidth }: ChartSize,
  ticks: readonly string[],
  measure: TextMeasure,
): ChartMargins | undefined {
  const { legend, title, categoryAxisTitle, valueAxisTitle, kind } = chart
  // A visible legend without a position counts as one at the side.
  const isAtSide = !!legend?.visible && legend.position !== 'top' && legend.position !== 'bottom'
  const isPlain = !title && !categoryAxisTitle && !valueAxisTitle && (kind === 'column' || isRound(chart))
  if (!isAtSide || !isPlain || hasSecondaryAxis(chart)) return undefined
  const legendWidth = Math.min(viewWidth * 0.4, legendContent(chart, measure))

  const valueSize = axisFontSize(chart, 'valueAxis')
  const widestTick = toPixels(measure(ticks, valueSize, chart.valueAxis?.fontFamily ?? chart.fontFamily).width)
  const tick = showsLabels(chart, 'valueAxis') ? widestTick + 0.42 * toPixels(valueSize) : 0
  const category = showsLabels(chart, 'categoryAxis') ? 1.3 * toPixels(axisFontSize(chart, 'categoryAxis')) : 0
  // A legend laid over the plot takes no room of its own, so that side keeps just the edge.
  const side = legend.overlay ? EDGE : legendWidth + LEGEND_GAP
  const isLeft = legend.position === 'left'
  return {
    left: (isLeft ? side : EDGE) + tick,
    right: isLeft ? EDGE : side,
    top: EDGE,
    bottom: EDGE + category,
    legendWidth,
  }
}

function defaultMargins(
  chart: ChartCanvasRecord,
  size: ChartSize,
  ticks: readonly string[],
  measure: TextMeasure,
): ChartMargins {
  const { kind, title, categoryAxisTitle, valueAxisTitle } = chart
  const { h, v } = marginFactors(size)
  const legend = chart.legend?.visible && !chart.legend.overlay ? (chart.legend.position ?? 'right') : undefined
  const isBar = kind === 'bar'
  const isWidened = hasSecondaryAxis(chart)
  // Bar charts lie on their side, which puts the value axis and its title at the bottom.
  const hasTitleBelow = isBar ? valueAxisTitle : categoryAxisTitle
  const isRight = legend === 'right' || legend === 'topRight'

  const left = (isBar ? (categoryAxisTitle ? 92 : 76) : legend === 'left' ? 112 : valueAxisTitle ? 68 : 52) * h
  const legendRoom = Math.max(102 * h, isRight ? Math.min(size.viewWidth * 0.4, legendContent(chart, measure)) : 0)
  const right = isRight ? legendRoom + (isWidened ? 58 : 10) * h : (isWidened ? 72 : 24) * h
  // A legend stands under the title.
  const top = (title ? 46 : 24) + (legend === 'top' ? 20 : 0)
  const bottom = 44 + (legend === 'bottom' ? 22 : 0) + (hasTitleBelow ? 16 : 0)

  // No label may be cut at the edge of the chart.
  const axis = isBar ? 'categoryAxis' : 'valueAxis'
  const labels = showsLabels(chart, axis) ? (isBar ? chartCanvasCategoryLabels(chart) : ticks) : []
  const widest = toPixels(measure(labels, axisFontSize(chart, axis), chart[axis]?.fontFamily ?? chart.fontFamily).width)
  const beside = (isBar ? categoryAxisTitle : valueAxisTitle) ? 20 : 4
  // The labels get at most 35 percent of the view, 168 of 480, so that a long one can't squeeze
  // out the plot; categoryLabels cuts bar labels that need more.
  const needed = Math.min(size.viewWidth * 0.35, widest + 8 + beside) + (legend === 'left' ? 60 * h : 0)
  const start = Math.max(left, needed)
  const isRow = legend === 'top' || legend === 'bottom'
  // Needs the final left margin, since the entries wrap within what remains to the right of it.
  const rows = isRow ? legendRows(chart, size.viewWidth - start - 8, measure).length : 1
  // The base margin already holds one row. Three rows in a font of 12 add 2 * 12 * 1.5 = 36, which
  // isn't scaled by v because the font isn't either.
  const more = (side: 'top' | 'bottom') => (legend === side ? (rows - 1) * legendFont(chart).size * 1.5 : 0)
  return {
    left: start,
    right,
    top: top * v + more('top'),
    bottom: bottom * v + more('bottom'),
    ...(isRight && { legendRoom }),
  }
}
