export {} from './cells'
export { type SampleChart, sampleChart } from './sample'
export {
  chartRows,
  chartRowsHtml,
  hasOwnLetters,
  isChartMarkup,
  isExtendedChart,
  portableChartMarkup,
  rowsOfChartMarkup,
  seriesOfTable,
  withFormatsOfCells,
  withGroundOfTheme,
  withOwnValues,
  withoutHiddenSeries,
} from './portable'
export { addExtendedChart, CHART_CONTENT_TYPE, saveChartPart, withoutParts } from './save-part'
export { changeDescribed, type ChartDescription, describedKind, newChartOf } from './described'
export {
  type ChartDataChange,
  ChartEdit,
  type ChartFormatChange,
  type ChartSeriesFormatChange,
  type IsSeen,
  withExtendedFrame,
  withExtendedLetters,
} from './edit-chart'
export {
  ChartRefusal,
  checkSeriesCount,
  type NewChart,
  newChartMarkup,
  type NewChartSeries,
  type SeriesSources,
} from './new-chart'
export { newExtendedMarkup } from './new-extended'
