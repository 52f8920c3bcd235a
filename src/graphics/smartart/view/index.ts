import { defineAsyncComponent } from 'vue'

/** Loaded when somebody works on a diagram. */
export const UiSmartArtPicker = /* @__PURE__ */ defineAsyncComponent(() => import('./UiSmartArtPicker.vue'))
export const UiSmartArtRibbonGroups = /* @__PURE__ */ defineAsyncComponent(() => import('./UiSmartArtRibbonGroups.vue'))
export const UiSmartArtShapeGroups = /* @__PURE__ */ defineAsyncComponent(() => import('./UiSmartArtShapeGroups.vue'))
export const UiSmartArtTextPane = /* @__PURE__ */ defineAsyncComponent(() => import('./UiSmartArtTextPane.vue'))
export const UiSmartArtEditorDialog = /* @__PURE__ */ defineAsyncComponent(() => import('./UiSmartArtEditorDialog.vue'))
