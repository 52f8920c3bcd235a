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
