export {
  type BlankDrawingOptions,
  createVssx,
  createVsdx,
  type ExportedDrawing,
  exportVsdxSession,
  loadVssx,
  openVsdxEditing,
  type OpenVsdxOptions,
  type VsdxEditing,
} from './opening'
export { VSDX_MIME_TYPE, VsdxDocument } from './document'
export {
  type TransactionNormalizer,
  type TransactionOptions,
  type VsdxEditHook,
  VsdxKernelEditorSession,
  type VsdxPackageMutation,
  type VsdxProbe,
  type VsdxSessionChange,
  type VsdxSnapshot as VsdxSessionSnapshot,
} from './session'
export { portablePicture, withPortablePictures } from './held-pictures'
export { type CopyIdentity, type CopyOptions, prepareVsdxCopiedElements } from './copying'
export { normalizeVsdxConnectionPoints } from './connection-points'
export {
  createVsdxDataBindingActions,
  type DataBindingOptions,
  dataFieldName,
  dataKeyOf,
  type DataTable,
} from './data-binding'
export { inFlowOrder } from './flow-layout'
export { laidOutIds, withWhatTheyHold } from './laid-out'
export { addressOf, isOpenable } from './link-address'
export { proposeVsdxLayout, type VsdxLayoutKind, type VsdxLayoutProposal } from './layout'
export {
  checkVsdxAccessibility,
  isFlowStep,
  validateVsdxDiagram,
  type VsdxCheckOptions,
  type VsdxIssue,
  type VsdxIssueRule,
  walkVsdxPages,
} from './checks'
export {
  createVsdxAiApi,
  type VsdxAiApi,
  type VsdxAiContext,
  VsdxAiError,
  type VsdxAiOptions,
  type VsdxAiSelection,
} from './ai'
export { createVsdxArtifactSession, createVsdxFormatProvider, VSDX_FORMAT_MANIFEST } from './format'
