export {
  aiSourcesOf,
  createPptxArtifact,
  createPptxArtifactPlugin,
  pptxBlob,
  PPTX_FORMAT,
  PPTX_MIME_TYPE,
} from './format'
export { type GiantDeck, LARGEST_HELD, openGiantDeck } from './giant/giant-deck'
export { type KernelChoice, loadPptxKernel } from './kernel'
export type { TextMeasurement, TextMeasurer } from './measuring'
export { createPptx, openPptxEditing, type OpenPptxOptions } from './opening'
export {
  applyEditorActions,
  type ApplyOptions,
  type PlanOptions,
  type PptxEditHook,
  PptxKernelSession,
  type PptxSessionChange,
  type SaveDiagnostic,
} from './session'
export { documentText } from './document-text'
export { type EditorSessionSnapshot, validateEditorSessionSnapshot } from './snapshot'
export { EditorSyncLink, type EditorSyncPort, type EditorSyncPresence } from './sync'
export { findText, type SearchOptions, type TextHit } from './text-search'
