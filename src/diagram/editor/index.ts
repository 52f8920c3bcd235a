export { vsdxContribution } from './contribution'
export { default as VsdxEditor } from './VsdxEditor.vue'
