import type { ChartCanvasRecord } from './chart-record'
import { chartCanvasCategoryLabels, chartCanvasPointColor, chartCanvasSeriesColor, isRound } from './series-values'
import { fittedText, type TextMeasure, toPixels, widthOfTexts } from './text-measure'

/** Pies name their slices, other charts their series. */
export function legendLabels(chart: ChartCanvasRecord): string[] {
  if (isRound(chart)) {
    return chartCanvasCategoryLabels({ ...chart, series: chart.series.slice(0, 1) })
  }
  return chart.series.map(({ name }, index) => name || String(index + 1))
}

export function legendColors(chart: ChartCanvasRecord): string[] {
  return legendLabels(chart).map((_, index) =>
    isRound(chart) ? chartCanvasPointColor(chart, 0, index, index) : chartCanvasSeriesColor(chart, index),
  )
}

/** Between a swatch and its label, and between two entries in a row. */
export const SWATCH = 16
const BETWEEN = 14
const MOST_ROWS = 4

export function legendFont(chart: ChartCanvasRecord): { size: number; family?: string } {
  const family = chart.legend?.fontFamily ?? chart.fontFamily
  return { size: toPixels(chart.legend?.fontSizePt ?? chart.fontSizePt ?? 10), ...(family && { family }) }
}

/** The entries of a legend above or under the plot, in as many rows as they need. */
export function legendRows(
  chart: ChartCanvasRecord,
  room: number,
  measure: TextMeasure,
): { index: number; label: string; x: number }[][] {
  const font = legendFont(chart)
  const rows: { index: number; label: string; x: number }[][] = [[]]
  let x = 0
  for (const [index, full] of legendLabels(chart).entries()) {
    const label = fittedText(measure, full, room - SWATCH, font)
    const width = SWATCH + widthOfTexts(measure, [label], font)
    if (x > 0 && x + width > room) {
      if (rows.length === MOST_ROWS) break
      rows.push([])
      x = 0
    }
    rows.at(-1)!.push({ index, label, x })
    x += width + BETWEEN
  }
  return rows
}
