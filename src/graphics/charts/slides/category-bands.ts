import {
  combinedRole,
  isCombinationChart,
  isDeepBarChart,
  isHorizontalBarChart,
  isStackedChart,
  type RenderChart,
  type RenderSeries,
} from '../model/render-chart'
import { type ChartBox, rounded } from './svg'
import { chartCategoryCount } from './value-scale'

export interface ChartCategoryBandLayout {
  readonly barSize: number
  readonly gapWidth: number
  readonly overlap: number
  /** From the edge of the plot to the first bar of a band. */
  categoryStart(plotIndex: number): number
  /** From there to a bar of the band. */
  seriesOffset(slot: number): number
  categoryCenter(plotIndex: number, origin: number): number
  categoryCenters(origin: number): number[]
}

/** Bands of equal width with their bars. Gap and overlap are percentages of a bar's thickness. */
export function chartCategoryBandLayout(
  length: number,
  categoryCount: number,
  slotCount: number,
  gapWidth = 150,
  overlap = 0,
): ChartCategoryBandLayout {
  const band = length / categoryCount
  const step = 1 - overlap / 100
  const bar = band / (1 + (slotCount - 1) * step + gapWidth / 100)
  const categoryCenter = (plotIndex: number, origin: number) => rounded(origin + (plotIndex + 0.5) * band)
  return {
    barSize: rounded(bar),
    gapWidth,
    overlap,
    categoryStart: (plotIndex) => plotIndex * band + (bar * gapWidth) / 200,
    seriesOffset: (slot) => slot * bar * step,
    categoryCenter,
    categoryCenters: (origin) => Array.from({ length: categoryCount }, (_, index) => categoryCenter(index, origin)),
  }
}

/** Where a category stands among the others. Bars that lie on their side begin at the bottom. */
export function chartCategoryPlotIndex(index: number, count: number, chart: RenderChart): number {
  const axis = chart.axes?.category ?? chart.axes?.date
  const isReversed = (axis?.orientation === 'maxMin') !== isHorizontalBarChart(chart)
  return isReversed ? count - 1 - index : index
}

/** The series that are drawn as bars, and how many stand side by side. */
export function barSlots(series: readonly RenderSeries[], chart: RenderChart): { bars: RenderSeries[]; count: number } {
  const isCombination = isCombinationChart({ series })
  const bars = series.filter((one) => !isCombination || combinedRole(one) === 'bar')
  return { bars, count: isStackedChart(chart) || isDeepBarChart(chart) ? 1 : Math.max(1, bars.length) }
}

export function barBands(length: number, series: readonly RenderSeries[], chart: RenderChart): ChartCategoryBandLayout {
  const { count } = barSlots(series, chart)
  return chartCategoryBandLayout(length, chartCategoryCount(series), count, chart.gapWidth, chart.overlap)
}

/** How far the points of a line or an area stand from each other. */
export const linePointStep = (plot: ChartBox, count: number, chart: RenderChart): number =>
  standsBetween(chart) ? plot.width / count : count > 1 ? plot.width / (count - 1) : 0

/** Whether points stand in the middle of their category, not on its edge. */
export const standsBetween = ({ axes }: RenderChart): boolean => axes?.value?.crossBetween === 'between'

/** The x of a point of a line or an area: from edge to edge, or in the middle of its category if the axis says so. */
export function linePointX(plot: ChartBox, plotIndex: number, count: number, chart: RenderChart): number {
  if (count === 1) return rounded(plot.x + plot.width / 2)
  return rounded(plot.x + (plotIndex + (standsBetween(chart) ? 0.5 : 0)) * linePointStep(plot, count, chart))
}
