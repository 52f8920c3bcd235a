export {
  AiError,
  aiError,
  aiErrorFactoryOf,
  createAiErrorClass,
  type AiErrorClass,
  type AiErrorFactory,
  type AiErrorOptions,
} from './error'
export type { AiSchema, AiSchemaDefinitions, AiSchemaRecord, AiSchemaType } from './schema'
export {
  AI_HOST_COMMAND_EFFECT,
  type AiCommandDescriptor,
  type AiCommandEffect,
  type AiManifest,
  type AiManifestCommand,
} from './manifest'
export type {
  AiPersistedResourceMetadata,
  AiPersistenceRequest,
  AiPersistenceResult,
  AiPersistHook,
  AiResourceDescriptor,
  AiResourceHost,
  AiResourceMetadata,
  AiResourceOptions,
} from './resource-host'
export type {
  AiContentTransferStore,
  AiTransferAdapter,
  TransferInsertResult,
  TransferPayload,
  TransferRecord,
} from './transfer'
export {
  aiErrorPayload,
  boundAiErrorPayload,
  projectAiError,
  type AiErrorPayload,
  type AiJsonStore,
  type ProjectAiErrorOptions,
} from './error-projection'
export { redactAiDiagnostics, redactSecrets } from './redaction'
export { aiResponseByteLength } from './json-size'
export { sha256, sha256Sync } from './sha256'
