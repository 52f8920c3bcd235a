export { createWordAi, DocxAiAdapter, type DocxAiAdapterOptions, type DocxAiState, type WordAiContext } from './service'
export type { WordAiHostOptions } from './host/host-options'
export { createDocumentIdContentControlIdentity } from './identities/identity-store'
