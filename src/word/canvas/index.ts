export type * from './canvas-props'
/** Goes with a paste that is to look like the text around it. */
export { MATCHING_PASTE_MIME } from './clipboard/clipboard-controller'
export { WORD_FRAGMENT_MIME } from './clipboard/clipboard-payload'
export { withPicturesWithin } from './clipboard/foreign-fragment'
export { parseCssColorHex } from './clipboard/css-values'
export { renderTextAsPicture, TEXT_PICTURE_DENSITY } from './clipboard/text-picture'
export { formatPageNumber, pageNumberLabels } from './pages/page-numbers'
export { runningFieldText } from './pages/page-surroundings'
export { caretRectInHost } from './mapping/caret-geometry'
export { positionToDomRange } from './mapping/dom-positions'
export { pressedText, type PressedText } from './mapping/pressed-text'
export { tableRangeCellIds } from './selection/table-range'
export { pressedWordAt } from './selection/word-range'
export { checkBoxTargetFromElement } from './pointer/check-boxes'
export { default as WordCanvas } from './WordCanvas.vue'
export type { PaginationReader, PrintCanvasSurface } from './print-canvas'
/** Loads when something is printed. */
export const WordPrintCanvas = () => import('./WordPrintCanvas.vue')
