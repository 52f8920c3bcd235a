export {
  createEditorTaskScope,
  editorTaskAbortError,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  keepingSlice,
  SLICE_MS,
  workInSlices,
  yieldToPage,
  type EditorTaskScope,
} from './task-scope'
export { StateTrail } from './state-trail'
export type {
  ArtifactCapabilities,
  ArtifactCapability,
  ArtifactCommand,
  ArtifactExportOptions,
  ArtifactRevision,
  ArtifactSaveOptions,
  ArtifactSession,
  ArtifactState,
  EditorAdapter,
  ExecuteOptions,
  ExecuteRequest,
  ExecuteResult,
  ExecutionIdentity,
  OpenArtifact,
} from './session'
export {
  ArtifactFormatError,
  ArtifactFormatRegistry,
  type ArtifactCreateRequest,
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
} from './format-registry'
export {
  ArtifactConversionError,
  ConverterRegistry,
  toBytesConversionInput,
  type ArtifactConverter,
  type BytesConversionInput,
  type ConversionInput,
  type ConversionOptions,
  type ConverterEndpoint,
  type ConverterEnvironment,
  type ConverterManifest,
  type ImportRequest,
  type SessionConversionInput,
} from './converter-registry'
export type {
  ArtifactCheckpoint,
  ArtifactEngineContext,
  ArtifactIoPort,
  ArtifactRecoveryStore,
  ArtifactServices,
  ArtifactVersionAdapter,
} from './host-services'
export { ArtifactEngine, type ArtifactEngineOptions } from './engine'
export { ArtifactValueError, assertArtifactJsonValue } from './json-value'
export { createEditorAdapter, createSurfaceAdapter, type EditorAdapterOptions } from './editor-adapter'
export { executeWithoutScreen } from './headless'
export { probeEditorRevision } from './exposed-editor'
export { classifyCommandBatch } from './command-effects'
export {
  ArtifactOperationError,
  type OperationErrorCode,
  type OperationFailure,
  type OperationRecord,
  type OperationRequest,
  type OperationStatus,
  type SavedOperation,
} from './operations'
export { ArtifactHarness, type ArtifactDescription, type ExecutionIdentityProvider } from './harness'
export type {
  AgentContext,
  EditorBinding,
  EditorBindingContext,
  EditorServices,
  FormatContribution,
  SurfaceStatus,
} from './contributions'
export { UiArtifactFormatRegistry } from './ui-format-registry'
export { AgentLink, type AgentAnswer, type AgentRequest } from './agent-link'
export { createLocalIdentityProvider } from './execution-identity'
