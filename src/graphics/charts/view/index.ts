export { type ChartTableData, chartTableOf, standsByValue } from './chart-table'
export { useChartKinds } from './kind-choices'
export { default as UiChartCanvas } from './UiChartCanvas.vue'
export { default as UiChartTable } from './UiChartTable.vue'
