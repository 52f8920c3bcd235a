export type * from './canvas-props'
export { default as WordCanvas } from './WordCanvas.vue'
