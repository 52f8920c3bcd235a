export { type CaptureOptions, capturePages, type PageSource, type TextCopy } from './capture-pages'
export { exportPages, type PagesExportOptions } from './export-pages'
export { drawTextAsImage } from './draw-text'
export { drawPlanPage } from './draw-plan'
