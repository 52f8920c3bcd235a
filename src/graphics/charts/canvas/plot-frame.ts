/*
 * Maps values and categories to places in the view and draws the axes there. scalesOf picks a
 * scale for each axis in use; a PlotFrame joins these with the margins into the box of the plot,
 * and drawAxes reads grid lines and labels off that frame. The series of charts with axes are
 * placed by the same frame, which keeps them in line with the labels. Crowded category labels are
 * thinned out, wrapped or cut short, depending on the kind of chart.
 */
import { formatChartAxisValue, formatChartCategoryAxisValue } from '../value-formats'
import type { ChartBox, ChartLine, ChartText } from './chart-drawing'
import type { ChartCanvasRecord } from './chart-record'
import { axisFontSize, type ChartMargins, type ChartSize, hasSecondaryAxis, showsLabels } from './margins'
import {
  chartCanvasBandCenter,
  chartCanvasMap,
  chartCanvasScatterXScale,
  chartCanvasValueRange,
  chartCanvasValueScale,
  type ChartScale,
  roundTicks,
  xValuesOf,
} from './scales'
import { chartCanvasCategoryLabels, chartCanvasPointCount, type ValueAxisId } from './series-values'
import { fittedText, type TextMeasure, toPixels, toPoints, widthOfTexts } from './text-measure'

/** The scales of a chart, with round ticks in any case. */
export interface ChartScales {
  readonly value: ChartScale
  readonly secondary?: ChartScale
  /** Of scatter charts. */
  readonly x?: ChartScale
}

/**
 * When chartCanvasValueScale gives nothing, the value axis falls back to the bare range with round
 * ticks; the secondary axis goes that way in any case.
 */
export function scalesOf(chart: ChartCanvasRecord, size: ChartSize): ChartScales {
  const withTicks = (range: Omit<ChartScale, 'ticks'>): ChartScale => ({ ...range, ticks: roundTicks(range) })
  const xScale = () => {
    const values = chart.series.flatMap(xValuesOf)
    const min = values.reduce((low, value) => Math.min(low, value), Infinity)
    const max = values.reduce((high, value) => Math.max(high, value), -Infinity)
    // No values leave min at Infinity and max at -Infinity, which gives 0 to 1. A single value of
    // 5 gives 5 to 6, since a scale needs a span above zero.
    const range = min <= max ? { min, max: max > min ? max : min + 1 } : { min: 0, max: 1 }
    return withTicks({ ...range, span: range.max - range.min })
  }
  return {
    value: chartCanvasValueScale(chart, toPoints(size.height)) ?? withTicks(chartCanvasValueRange(chart)),
    ...(hasSecondaryAxis(chart) && { secondary: withTicks(chartCanvasValueRange(chart, 'secondary')) }),
    ...(chart.kind === 'scatter' && { x: chartCanvasScatterXScale(chart) ?? xScale() }),
  }
}

/** Where values and categories lie in the plot. Bar charts lie on their side. */
export class PlotFrame {
  readonly box: ChartBox
  readonly count: number
  readonly isBar: boolean

  constructor(
    readonly chart: ChartCanvasRecord,
    readonly scales: ChartScales,
    readonly size: ChartSize,
    readonly margins: ChartMargins,
  ) {
    const { left, right, top, bottom } = margins
    // Margins larger than the view still leave a plot of 1, so the box has no negative size.
    const width = Math.max(1, size.viewWidth - left - right)
    this.box = { x: left, y: top, width, height: Math.max(1, size.viewHeight - top - bottom) }
    this.count = chartCanvasPointCount(chart)
    this.isBar = chart.kind === 'bar'
  }

  /** Along the value axis: up, or to the right in bar charts. */
  value(value: number, axis: ValueAxisId = 'primary', clamp = true): number {
    const { x, y, width, height } = this.box
    const { min, max } = (axis === 'secondary' && this.scales.secondary) || this.scales.value
    // y grows downwards on the screen, so outside bar charts the range runs from the bottom edge
    // to the top.
    return this.isBar
      ? chartCanvasMap(value, min, max, x, x + width, clamp)
      : chartCanvasMap(value, min, max, y + height, y, clamp)
  }

  /** The middle of a category's band; bar charts begin at the bottom. */
  category(index: number): number {
    const { x, y, width, height } = this.box
    return this.isBar
      ? chartCanvasBandCenter(index, this.count, y + height, -height)
      : chartCanvasBandCenter(index, this.count, x, width)
  }

  get band(): number {
    return (this.isBar ? this.box.height : this.box.width) / this.count
  }

  /**
   * Takes places on the screen, as value() and category() return them, and not values of the
   * chart.
   */
  at(category: number, value: number): { x: number; y: number } {
    return this.isBar ? { x: value, y: category } : { x: category, y: value }
  }
}

interface AxisDrawing {
  readonly gridlines: ChartLine[]
  readonly axisLines: ChartLine[]
  readonly texts: ChartText[]
}

/**
 * The tolerance keeps a last tick that rounding has pushed past the end, such as 0.1 * 3 =
 * 0.30000000000000004 on a scale up to 0.3.
 */
const isInside = (value: number, { min, max }: ChartScale): boolean => value >= min - 1e-9 && value <= max + 1e-9

/** Grid lines, axis lines and the labels along them. */
export function drawAxes(frame: PlotFrame, measure: TextMeasure): AxisDrawing {
  const { chart, scales, box, isBar, margins } = frame
  const right = box.x + box.width
  const bottom = box.y + box.height
  const across = (at: number): ChartLine =>
    isBar ? { x1: at, x2: at, y1: box.y, y2: bottom } : { x1: box.x, x2: right, y1: at, y2: at }
  const ticks = scales.value.ticks.filter((tick) => isInside(tick, scales.value))
  const texts: ChartText[] = []

  const valueFont = { size: toPixels(axisFontSize(chart, 'valueAxis')), ...familyOf(chart, 'valueAxis') }
  const valueLabel = (tick: number) => formatChartAxisValue(tick, chart.valueAxis?.numberFormat)
  const under = (size: number) => margins.xLabelOffset ?? size * 1.3
  if (showsLabels(chart, 'valueAxis')) {
    // The smallest distance between two neighbours; index counts from the sliced list, so
    // ticks[index] is the tick before. With fewer than two ticks this is Infinity, and the step
    // below becomes 1.
    const room = Math.min(
      ...ticks.slice(1).map((tick, index) => Math.abs(frame.value(tick) - frame.value(ticks[index]!))),
    )
    const width = isBar ? widthOfTexts(measure, ticks.map(valueLabel), valueFont) + 6 : valueFont.size
    // Labels in a row need their width, those in a column just the height of the font. A width of
    // 50 with ticks 20 apart gives a step of 3.
    const step = room > 0 && Number.isFinite(room) ? Math.max(1, Math.ceil(width / room)) : 1
    for (const [index, tick] of ticks.entries()) {
      if (index % step !== 0) continue
      const at = frame.value(tick)
      texts.push({
        text: valueLabel(tick),
        kind: 'value',
        ...valueFont,
        ...(isBar
          ? { x: at, y: bottom + under(valueFont.size), anchor: 'middle' }
          : { x: box.x - (margins.yTickGap ?? 6), y: at + valueFont.size * 0.35, anchor: 'end' }),
      })
    }
  }
  // These stand in the room that defaultMargins adds at the right for a secondary axis.
  for (const tick of scales.secondary?.ticks ?? []) {
    const y = frame.value(tick, 'secondary') + valueFont.size * 0.35
    texts.push({ text: formatChartAxisValue(tick), kind: 'value', ...valueFont, x: right + 6, y, anchor: 'start' })
  }
  if (showsLabels(chart, 'categoryAxis')) texts.push(...categoryLabels(frame, measure))

  const { min, max } = scales.value
  // The axis line lies at zero, or at the nearest end of the scale when zero is outside: at 20 for
  // 20 to 80, at -10 for -50 to -10.
  const origin = across(frame.value(Math.min(Math.max(0, min), max)))
  const isScatter = chart.kind === 'scatter'
  const xTicks = chart.categoryAxis?.showMajorGridlines && scales.x ? scales.x.ticks : []
  return {
    gridlines: [
      ...((chart.valueAxis?.showMajorGridlines ?? true) ? ticks.map((tick) => across(frame.value(tick))) : []),
      ...xTicks.map((tick) => {
        const x = chartCanvasMap(tick, scales.x!.min, scales.x!.max, box.x, right)
        return { x1: x, x2: x, y1: box.y, y2: bottom }
      }),
    ],
    axisLines: [origin, ...(isScatter ? [{ x1: box.x, x2: box.x, y1: box.y, y2: bottom }] : [])],
    texts,
  }
}

const familyOf = (chart: ChartCanvasRecord, axis: 'categoryAxis' | 'valueAxis'): { family?: string } => {
  const family = chart[axis]?.fontFamily ?? chart.fontFamily
  return family ? { family } : {}
}

/** All labels when they fit, on two lines if need be, else every second, third… */
function categoryLabels(frame: PlotFrame, measure: TextMeasure): ChartText[] {
  const { chart, scales, box, isBar, margins } = frame
  const points = axisFontSize(chart, 'categoryAxis')
  const size = toPixels(points)
  const font = { size, kind: 'category' as const, ...familyOf(chart, 'categoryAxis') }
  const widthOf = (texts: readonly string[]) => widthOfTexts(measure, texts, font)
  const y = box.y + box.height + (margins.xLabelOffset ?? size * 1.3)
  if (scales.x) {
    const { min, max, ticks } = scales.x
    const labels = ticks.map((tick) => formatChartAxisValue(tick, chart.categoryAxis?.numberFormat))
    // The width needed over the width there is: ten ticks at 46 + 4 on a plot of 200 give 2.5, so
    // every third is labelled.
    const step = Math.max(1, Math.ceil(((widthOf(labels) + 4) * ticks.length) / box.width))
    return ticks.flatMap((tick, index) =>
      index % step === 0
        ? [
            {
              ...font,
              text: labels[index]!,
              x: chartCanvasMap(tick, min, max, box.x, box.x + box.width),
              y,
              anchor: 'middle' as const,
            },
          ]
        : [],
    )
  }

  const labels = chartCanvasCategoryLabels(chart).map((label) =>
    String(formatChartCategoryAxisValue(label, chart.categoryAxis?.numberFormat)),
  )
  if (isBar) {
    // Labels of bars stand above each other, so the height of the font decides and not the length
    // of the text.
    const step = Math.max(1, Math.ceil((size * 1.1) / frame.band))
    // defaultMargins sets aside the same 8, and 20 for a title, next to the widest label.
    const room = box.x - 8 - (chart.categoryAxisTitle ? 20 : 0)
    return labels.flatMap((label, index) =>
      index % step === 0
        ? [
            {
              ...font,
              text: fittedText(measure, label, room, font),
              x: box.x - 6,
              y: frame.category(index) + size * 0.35,
              anchor: 'end' as const,
            },
          ]
        : [],
    )
  }
  const widest = widthOf(labels) + 4
  // Two lines are tried just on bands of at least 4.5 font sizes, 54 for a font of 12; on narrower
  // ones labels are left out instead.
  const wraps = widest > frame.band && frame.band >= 4.5 * size
  const step = wraps ? 1 : Math.max(1, Math.ceil(widest / frame.band))
  // A centred label may reach as far as the nearer edge of the view: at x = 30 that is 2 * 30 - 4
  // = 56.
  const roomAround = (x: number) => 2 * Math.min(x, frame.size.viewWidth - x) - 4
  return labels.flatMap((label, index) => {
    if (index % step !== 0) return []
    const lines = wraps ? inTwoLines(label, (line) => widthOf([line]) + 4 <= frame.band) : [label]
    return lines.map((line, row) => ({
      ...font,
      text: fittedText(measure, line, Math.min(step * frame.band - 4, roomAround(frame.category(index))), font),
      x: frame.category(index),
      y: y + row * size * 1.15,
      anchor: 'middle' as const,
    }))
  })
}

/** The first line takes as many words as fit. */
function inTwoLines(label: string, fits: (line: string) => boolean): string[] {
  if (fits(label)) return [label]
  const words = label.split(' ')
  let count = words.length - 1
  // With room for ten characters, 'North and South America' is split into 'North and' and 'South
  // America', as the second line takes the rest whatever its width. One word stays on the first
  // line even when it doesn't fit; categoryLabels cuts both lines afterwards.
  while (count > 1 && !fits(words.slice(0, count).join(' '))) count--
  // A single word has no place to break and stays whole.
  return count < 1 ? [label] : [words.slice(0, count).join(' '), words.slice(count).join(' ')]
}
