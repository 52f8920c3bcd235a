export {
  DRAWINGML_CHART_MAIN_NS,
  DRAWINGML_CHART_NS,
  DRAWINGML_CHART_REL_NS,
  drawingmlChartLegendPositionFromOoxml,
  drawingmlChartLegendPositionToOoxml,
} from './chart-xml'
export type {
  DrawingmlChartAxis,
  DrawingmlChartDataLabels,
  DrawingmlChartModel,
  DrawingmlChartPatch,
  DrawingmlChartPointCache,
  DrawingmlChartSeries,
  DrawingmlChartTitleFormat,
} from './drawingml-chart'
export { parseDrawingmlChart, type SchemeColors } from './parse-drawingml-chart'
export { type DrawingmlChartChange, synchronizeDrawingmlChart } from './synchronize-drawingml-chart'
