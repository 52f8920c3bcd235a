export {
  AiError,
  aiError,
  aiErrorFactoryOf,
  createAiErrorClass,
  type AiErrorClass,
  type AiErrorFactory,
  type AiErrorOptions,
} from './answers/error'
export {
  aiErrorPayload,
  boundAiErrorPayload,
  markUnchanged,
  projectAiError,
  type AiErrorPayload,
  type AiJsonStore,
  type ProjectAiErrorOptions,
} from './answers/error-projection'
export { redactAiDiagnostics, redactSecrets } from './answers/redaction'
export { aiResponseByteLength, shrinkAiResponsePage } from './answers/json-size'
export { sha256, sha256Sync } from './resources/sha256'

export {
  type AiSchema,
  type AiSchemaDefinitions,
  type AiSchemaDialect,
  type AiSchemaFault,
  type AiSchemaRecord,
  type AiSchemaType,
  type AiSchemaViolation,
  validateAiSchemaValue,
} from './commands/schema'
export { aiCommandSchema, describeAiFields, type AiFieldTexts } from './commands/command-schema'
export { renderAiSchemaSignature, renderAiSchemaType, type RenderAiSchemaOptions } from './commands/signature'
export {
  AI_HOST_COMMAND_EFFECT,
  aiManifestDigest,
  aiPagedCommand,
  type AiCommandDescriptor,
  type AiCommandEffect,
  type AiManifest,
  type AiManifestCommand,
} from './commands/manifest'
export { aiCommandTypeHint, suggestAiCommandTypes, suggestAiField } from './commands/suggestions'

export {
  PERSON_WRITING_PAUSE,
  personDecidingConflict,
  personStaysConflict,
  personWritingConflict,
} from './person-writing'
export {
  assertAiBaseRevision,
  assertAiBatchShape,
  isAiRetryableErrorCode,
  type AiBaseRevisionOptions,
  type AiBatchLimits,
} from './batch'
export {
  AI_SAVE_COMMAND_DESCRIPTION,
  AI_SAVE_COMMAND_TITLE,
  AI_SAVE_COMMAND_TYPE,
  aiSaveCommandDescriptor,
  aiSaveCommandSchema,
  createAiPersistenceGate,
  createAiSaveGate,
  type AiPersistenceGate,
  type AiPersistenceRequest,
  type AiPersistenceResult,
  type AiPersistHook,
  type AiSaveGate,
  type AiSaveResult,
} from './saving'

export {
  AI_DEFAULT_MAX_RESPONSE_BYTES,
  assertAiDeliveryBudget,
  deliverAiResponse,
  summarizeAiResponse,
  type DeliverAiResponseOptions,
} from './answers/delivery'
export { sanitizeAiBinaryResponse } from './answers/binary-content'
export type {
  AiPersistedResourceMetadata,
  AiResourceDescriptor,
  AiResourceHost,
  AiResourceMetadata,
  AiResourceOptions,
} from './resources/resource-host'
export {
  AiOutputResourceManager,
  createAiFileStore,
  deliverAiOutputResource,
  type AiOutputResourceOptions,
  type AiResourceContent,
  type CreateAiResourceOptions,
} from './resources/resources'

export { type AiResolvedResource, checkAiResolvedResource } from './resources/resolved-resource'

export {
  registerAiHostCommands,
  type AiHostCommand,
  type AiHostCommandRegistry,
  type AiHostCommandServices,
} from './commands/host-commands'
export {
  AI_DEFAULT_FIND_LIMIT,
  EDITOR_FIND_DEFAULT_LIMIT,
  EDITOR_FIND_MAX_LIMIT,
  aiFindCommandSchema,
  editorFindExpression,
  editorFindLimit,
  editorFindMatchSnippet,
  editorFindOffset,
  editorFindSnippet,
  type AiFindFeatures,
  type AiFindSchemaOptions,
  type EditorFindOptions,
  type EditorFindSnippet,
  type EditorTextRange,
} from './commands/find'
export {
  AI_TRANSFER_CAPTURE_COMMAND_TYPE,
  AI_TRANSFER_CAPTURE_DESCRIPTION,
  AI_TRANSFER_CAPTURE_TITLE,
  AI_TRANSFER_INSERT_COMMAND_TYPE,
  AI_TRANSFER_INSERT_DESCRIPTION,
  AI_TRANSFER_MAX_BYTES,
  aiTransferCaptureSchema,
  aiTransferInsertSchema,
  aiTransferPayloadSize,
  aiTransferPreferredRepresentation,
  aiTransferRepresentations,
  assertAiTransferPayloadSize,
  nothingToCapture,
  runAiTransferCapture,
  runAiTransferInsert,
  type AiContentTransferStore,
  type AiTransferAdapter,
  type AiTransferContext,
  type TransferCapture,
  type TransferCaptureResult,
  type TransferInsertResult,
  type TransferPayload,
  type TransferRecord,
} from './transfer'
export {
  createAiReadActivity,
  findAiResultLocator,
  hasAiReadCommand,
  type AiReadActivity,
  type AiReadIndicator,
  type AiReadState,
  type AiResultLocator,
} from './read-activity'
export { aiReadCommand, aiWriteCommand, type AiCommand, type AiReadCall } from './commands/command'
export type { AiCommandInput } from './commands/command-schema'
export { buildAiManifest, type AiFamilyDescription, type AiManifestRequest } from './commands/family-manifest'
export {
  AiCommandService,
  summarizeAiCommandResult,
  type AiCommandResult,
  type AiCommandServiceLimits,
  type AiCommandServiceOptions,
  type AiCommandServiceTexts,
  type AiExecuteOptions,
  type AiWriteReceipt,
} from './command-service'
export { createMemoryAiHost, type AiHostServices, type MemoryAiHostOptions } from './resources/memory-host'
