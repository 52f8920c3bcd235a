import type { ChartCanvasRecord, RenderChart } from '@/graphics/charts'
import type { ChartData, ChartRecord } from '../../session'

const DRAWN = new Set(['column', 'bar', 'line', 'pie', 'doughnut', 'scatter'])

export const isDrawnChart = ({ type, drawing }: ChartRecord): boolean => DRAWN.has(type) || drawing !== undefined

/** A sheet's chart with its values, as the chart canvas takes it. */
export function chartCanvasRecord(chart: ChartRecord, data: ChartData['series']): ChartCanvasRecord {
  const { type, title, categoryAxisTitle, valueAxisTitle, legend, showDataLabels, stacked, smooth, style } = chart
  return {
    kind: type,
    title,
    categoryAxisTitle,
    valueAxisTitle,
    series: data.map(({ id, name, categories, values, xValues, color }, index) => {
      const own = chart.series[index]
      return {
        id,
        name,
        categories: categories.map((category) => String(category ?? '')),
        values: values.map((value) => (Number.isFinite(value) ? value : 0)),
        ...(xValues ? { xValues: xValues.map((value, place) => (Number.isFinite(value) ? value : place + 1)) } : {}),
        color: color ?? own?.color,
        pointColors: own?.pointColors,
        axis: own?.axis,
        trendline: own?.trendline,
        errorBars: own?.errorBars,
      }
    }),
    legend: { visible: legend?.visible !== false, position: legend?.position ?? 'right' },
    ...(showDataLabels ? { dataLabels: { visible: true, showValue: true } } : {}),
    valueAxis: { showTickLabels: true, showMajorGridlines: true },
    stacked,
    smooth,
    appearance: style,
    ...(chart.drawing && { drawing: withValues(chart.drawing, title, data) }),
  }
}

/** The chart as its file describes it, with the values of the cells as they are now. */
function withValues(drawing: RenderChart, title: string | undefined, data: ChartData['series']): RenderChart {
  const isSame = data.length === drawing.series.length
  const series = drawing.series.map((one, index) => {
    const now = isSame ? data[index]! : undefined
    if (!now) return one
    const { name, values, xValues, categories } = now
    return {
      ...one,
      name,
      values,
      ...(xValues ? { xValues } : { categories: categories.map((text) => `${text ?? ''}`) }),
    }
  })
  return { ...drawing, ...(title && { title }), series }
}
