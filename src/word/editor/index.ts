export { docxContribution } from './contribution'
export { default as DocxEditor } from './DocxEditor.vue'
export { default as DocxViewer } from './viewer/DocxViewer.vue'
export type { ContentSelectorOptions } from './viewer/DocxViewer.vue'
