export { jmpContribution, workbookContribution } from './contribution'
export { default as XlsxEditor } from './XlsxEditor.vue'
export { default as XlsxViewer } from './XlsxViewer.vue'
