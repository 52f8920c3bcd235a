/*
 * Writes the labels of data points: beside or inside columns and bars, at the points of lines, and
 * around or on a pie. Both exported functions get their wording from labelOf and their font from
 * fontOf, then drop labels for which there is no room. Columns, bars and lines are labelled from
 * marks that must be drawn first, since a mark's value gives the place. The pie has no marks as
 * input and works from its slices.
 */
import { formatChartPercent, formatChartValue } from '../value-formats'
import type { ChartMark, ChartText } from './chart-drawing'
import type { ChartCanvasRecord } from './chart-record'
import { legendLabels } from './legend'
import type { PieFrame } from './marks'
import { chartCanvasPieSlices } from './paths'
import type { PlotFrame } from './plot-frame'
import { chartCanvasCategoryLabels, chartCanvasStackBase, isFiniteNumber, isRound } from './series-values'
import { type TextMeasure, toPixels, widthOfTexts } from './text-measure'

/** What is written beside a point, or nothing. */
function labelOf(chart: ChartCanvasRecord, series: number, point: number, value: number, total?: number): string {
  const { dataLabels = {} } = chart
  // Only an explicit false hides the labels; a missing flag leaves the choice to the show flags
  // below. The percent part needs a total, which only the pie passes.
  if (dataLabels.visible === false) return ''
  const categories = chartCanvasCategoryLabels(chart)
  return [
    dataLabels.showSeriesName && !isRound(chart) ? legendLabels(chart)[series] : undefined,
    dataLabels.showCategoryName ? categories[point] : undefined,
    dataLabels.showValue ? formatChartValue(value, chart.valueAxis?.numberFormat) : undefined,
    dataLabels.showPercent && total ? formatChartPercent((value / total) * 100) : undefined,
  ]
    .filter((part) => part !== undefined)
    .join(', ')
}

const fontOf = (chart: ChartCanvasRecord) => ({
  size: toPixels(chart.fontSizePt ?? 9),
  kind: 'data' as const,
  ...(chart.fontFamily && { family: chart.fontFamily }),
})

/** Labels of columns, bars and lines. One that would lie over its neighbour is left out. */
export function dataLabelTexts(
  frame: PlotFrame,
  marks: readonly ChartMark[],
  measure: TextMeasure,
  /** With the values themselves where shares are drawn. */
  source: ChartCanvasRecord,
): ChartText[] {
  const { chart, isBar, band } = frame
  if (!chart.dataLabels) return []
  const font = fontOf(chart)
  const isColumn = chart.kind === 'column' || isBar
  const beside = isColumn && !chart.stacked ? chart.series.length : 1
  // Repeats the width of one column: two series with a gap of 150 share a band of 70 as 70 / (2 +
  // 1.5) = 20. Stacks and lines have the whole band.
  const thickness = isColumn ? band / (beside + (chart.stacked ? 0 : (chart.gapWidth ?? 150) / 100)) : band
  return marks.flatMap(({ series, point, value }): ChartText[] => {
    // The wording comes from the source and the place from the mark: 30 in a category of 40 is
    // drawn at 0.75 but labelled 30. A mark without a point finds nothing at -1 and gets no label.
    const given = source.series[series]?.values[point ?? -1]
    const text = isFiniteNumber(given) ? labelOf(source, series, point!, given) : ''
    if (!text || point === undefined || value === undefined) return []
    const width = widthOfTexts(measure, [text], font)
    // Labels of bars lie above one another, so their height decides; elsewhere it is their width.
    // Some overhang is allowed: a thickness of 20 takes up to 32 pixels.
    if ((isBar ? font.size : width) > thickness * 1.6) return []
    const { axis } = chart.series[series]!
    const base = chartCanvasStackBase(chart, series, point)
    const isCentred = isColumn && chart.stacked
    // In a stack, a label stands in its own part.
    const length = Math.abs(frame.value(base + value, axis) - frame.value(base, axis))
    if (isCentred && (isBar ? width : font.size * 0.9) > length) return []
    const end = frame.value(isCentred ? base + value / 2 : base + value, axis)
    // Steps from the middle of the band: three series stand at -1, 0 and 1. The sign turns for
    // bars, which puts the first series lowest.
    const place = isColumn && !chart.stacked ? series - (beside - 1) / 2 : 0
    const side = frame.category(point) + (isBar ? -1 : 1) * place * thickness
    const away = value < 0 ? -1 : 1
    if (isBar) {
      const x = isCentred ? end : end + away * 4
      return [
        { ...font, text, x, y: side + font.size * 0.35, anchor: isCentred ? 'middle' : away > 0 ? 'start' : 'end' },
      ]
    }
    // y is a baseline, so a label under a negative value has to go down by its own height as well.
    // A value of 0 is treated as positive.
    const offset = isCentred ? font.size * 0.35 : away > 0 ? -5 : font.size + 2
    return [{ ...font, text, x: side, y: end + offset, anchor: 'middle' }]
  })
}

/** Labels around a pie. */
export function pieLabelTexts(
  chart: ChartCanvasRecord,
  { center, radius, labelRoom }: PieFrame,
  measure: TextMeasure,
): ChartText[] {
  const [series] = chart.series
  if (!series || !chart.dataLabels) return []
  const font = fontOf(chart)
  const slices = chartCanvasPieSlices(series)
  const total = slices.reduce((sum, { value }) => sum + value, 0)
  const isInside = chart.kind === 'doughnut'
  // On a doughnut the labels lie on the ring; around a pie they stand outside, in the room kept
  // for them.
  const distance = isInside ? radius * 0.775 : radius + labelRoom * 0.6
  const texts: ChartText[] = []
  const taken: { left: number; right: number; y: number }[] = []
  for (const { index, value, start, end } of slices) {
    const text = value > 0 ? labelOf(chart, 0, index, value, total) : ''
    if (!text) continue
    const angle = (start + end) / 2
    const side = Math.cos(angle)
    // Near the top and the bottom of the pie a label is centred; elsewhere it grows away from the
    // pie so as not to cover it.
    const anchor = isInside || Math.abs(side) < 0.3 ? 'middle' : side > 0 ? 'start' : 'end'
    const x = center.x + distance * side
    const y = center.y + distance * Math.sin(angle) + font.size * 0.35
    const width = widthOfTexts(measure, [text], font)
    const left = anchor === 'start' ? x : anchor === 'end' ? x - width : x - width / 2
    // Thin slices stand close together: the first of them is named.
    const isFree = taken.every(
      (other) => left > other.right + 2 || left + width < other.left - 2 || Math.abs(y - other.y) > font.size * 1.05,
    )
    // A label that is left out takes no room, so it can't push out later ones.
    if (!isFree) continue
    taken.push({ left, right: left + width, y })
    texts.push({ ...font, text, x, y, anchor })
  }
  return texts
}
