export { type ChartTableData, chartTableOf, standsByValue } from './chart-table'
export { useChartKinds } from './kind-choices'
export { default as UiChart } from './UiChart.vue'
export { default as UiChartTable } from './UiChartTable.vue'
