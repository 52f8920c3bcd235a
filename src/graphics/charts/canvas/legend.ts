import type { ChartCanvasRecord } from './chart-record'
import { chartCanvasCategoryLabels, chartCanvasPointColor, chartCanvasSeriesColor, isRound } from './series-values'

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
