export {
  drawingmlChartLegendPositionFromOoxml,
  drawingmlChartLegendPositionToOoxml,
  type LegendPosition,
} from './chart-xml'
export type {
  DrawingmlChartAxis,
  DrawingmlChartDataLabels,
  DrawingmlChartModel,
  DrawingmlChartPatch,
  DrawingmlChartSeries,
} from './drawingml-chart'
export { accentsOf, colorInTurn, isAccentOf, type SchemeColors } from './drawing-colors'
export { parseDrawingmlChart, seriesAnalysis } from './parse-drawingml-chart'
export { extendedLeaves, type Leaves, seriesOfLeaves } from './read-extended-chart'
export { readRenderChart } from './read-render-chart'
export { isStackedChart } from './render-chart'
export type * from './render-chart'
export { type ThemeFonts, withThemeFonts } from './theme-fonts'
