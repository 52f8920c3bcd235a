export { default as EquationForm } from './EquationForm.vue'
export { default as EquationPreview } from './EquationPreview.vue'
export { type EquationDraft, useEquationDraft } from './equation-draft'
export { equationFormTexts } from './texts'
