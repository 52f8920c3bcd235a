export { default as UiChartCanvas } from './UiChartCanvas.vue'
