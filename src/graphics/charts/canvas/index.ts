export type { ChartDrawing, ChartMark, ChartText } from './chart-drawing'
export type {
  ChartAxis,
  ChartCanvasRecord,
  ChartCanvasSeries,
  ChartTextRun,
  ChartTitleFormat,
  LegendPosition,
} from './chart-record'
export { drawChart } from './draw-chart'
export type { ChartSize } from './margins'
export type { TextMeasure } from './text-measure'
export { type ThemeFonts, withThemeFonts } from './theme-fonts'
