export { docxContribution } from './contribution'
export { default as DocxEditor } from './DocxEditor.vue'
