export type * from './canvas-props'
export { tableRangeCellIds } from './selection/table-range'
export { default as WordCanvas } from './WordCanvas.vue'
