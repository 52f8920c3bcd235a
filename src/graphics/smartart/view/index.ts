import { fetchedAhead, lazyPart } from '@/ui/base'
import { lazyDialog } from '@/ui/controls'

/** Loaded when somebody works on a diagram. */
export const UiSmartArtPicker = /* @__PURE__ */ lazyPart(() => import('./UiSmartArtPicker.vue'))
export const UiSmartArtRibbonGroups = /* @__PURE__ */ lazyPart(() => import('./UiSmartArtRibbonGroups.vue'))
export const UiSmartArtShapeGroups = /* @__PURE__ */ lazyPart(() => import('./UiSmartArtShapeGroups.vue'))
export const UiSmartArtTextPane = /* @__PURE__ */ lazyDialog(() => import('./UiSmartArtTextPane.vue'))
export const UiSmartArtEditorDialog = /* @__PURE__ */ lazyDialog(() => import('./UiSmartArtEditorDialog.vue'))

const loadNodePicture = /* @__PURE__ */ fetchedAhead(() => import('./node-picture'))
/** A photo as a shape of a diagram shows it. */
export const nodePicture: typeof import('./node-picture').nodePicture = async (...given) =>
  (await loadNodePicture()).nodePicture(...given)
