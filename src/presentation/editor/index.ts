export { pptxContribution } from './contribution'
export { default as PptxEditor } from './PptxEditor.vue'
export { default as PptxViewer } from './PptxViewer.vue'
