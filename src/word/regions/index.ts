/** The dialog for headers and footers. It loads when it is first opened. */
export const DocxHeaderFooterToolbar = () => import('./DocxHeaderFooterToolbar.vue')

/** The editor that stands in the place of a note on the page. */
export const DocxNoteEditor = () => import('./DocxNoteEditor.vue')

/** The editor that stands in the place of a shape's text. */
export const DocxTextBoxEditor = () => import('./DocxTextBoxEditor.vue')
export { blocksOfShape, blocksWithoutFill } from './text-box-content'
export { textFrame } from './text-frame'
export type { TextRegion } from './text-region'
export { anchoredTexts, type DrawnPage, isShownOn, runningTexts, textBoxChanges, type TextBeside } from './texts-beside'
