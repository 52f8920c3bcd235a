export { type CaptureOptions, capturePages } from './capture-pages'
export { drawTextAsImage } from './draw-text'
export { drawPlanPage } from './draw-plan'
