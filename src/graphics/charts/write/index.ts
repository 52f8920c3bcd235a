export { stretchedFormulas } from './cells'
export { type SampleChart, sampleChart } from './sample'
export { CHART_CONTENT_TYPE, saveChartPart } from './save-part'
export { type ChartDescription, describedKind, newChartOf } from './described'
export { type ChartDataChange, ChartEdit, type ChartFormatChange, type ChartSeriesFormatChange } from './edit-chart'
export {
  ChartRefusal,
  chartSheet,
  type NewChart,
  newChartMarkup,
  type NewChartSeries,
  type SeriesSources,
} from './new-chart'
