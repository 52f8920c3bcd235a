export type * from './canvas-props'
export { pageNumberLabels } from './pages/page-numbers'
export { tableRangeCellIds } from './selection/table-range'
export { checkBoxTargetFromElement } from './pointer/check-boxes'
export { default as WordCanvas } from './WordCanvas.vue'
export type { PaginationReader, PrintCanvasSurface } from './print-canvas'
/** Loads when something is printed. */
export const WordPrintCanvas = () => import('./WordPrintCanvas.vue')
