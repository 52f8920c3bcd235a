export { type ChartDataChange, ChartEdit, type ChartFormatChange, type ChartSeriesFormatChange } from './edit-chart'
export {
  ChartRefusal,
  chartSheet,
  type NewChart,
  newChartMarkup,
  type NewChartSeries,
  type SeriesSources,
} from './new-chart'
export { type CellChange, type CellRange, changeWorkbook, createWorkbook, formulaOf, parseRange } from './workbook'
