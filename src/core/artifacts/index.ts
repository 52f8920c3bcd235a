export {
  createEditorTaskScope,
  editorTaskAbortError,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type EditorTaskScope,
} from './task-scope'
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
export type {
  ArtifactCreateRequest,
  ArtifactFormatManifest,
  ArtifactOpenRequest,
  ArtifactPlugin,
} from './format-registry'
export type {
  ArtifactConverter,
  BytesConversionInput,
  ConversionInput,
  ConversionOptions,
  ConverterEndpoint,
  ConverterEnvironment,
  ConverterManifest,
  SessionConversionInput,
} from './converter-registry'
export type {
  ArtifactCheckpoint,
  ArtifactEngineContext,
  ArtifactIoPort,
  ArtifactRecoveryStore,
  ArtifactServices,
  ArtifactVersionAdapter,
} from './host-services'
export type {
  AgentContext,
  EditorBinding,
  EditorBindingContext,
  EditorServices,
  FormatContribution,
  SurfaceStatus,
} from './contributions'
export type { OperationFailure, OperationRecord, OperationRequest, OperationStatus } from './operations'
