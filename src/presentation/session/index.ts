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
export { INSETS, measureText } from './text-layout'
export { validateEditorSessionSnapshot } from './snapshot'
export type { EditorSessionSnapshot } from './saved-session'
export { EditorSyncLink, type EditorSyncPort } from './sync'
export type { EditorSyncPresence } from './saved-session'
export { findText, type SearchOptions, type TextHit } from './text-search'
