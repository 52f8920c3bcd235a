export { jmpContribution, workbookContribution } from './contribution'
export { default as XlsxViewer } from './XlsxViewer.vue'
