export { renderChartNode } from './render-chart-node'
export { renderDrawingmlChartSvg } from './render-chart-svg'
export type { ChartContext } from './svg'
export { chartTitleLines } from './title-lines'
