export { createWordAi, DocxAiAdapter, type DocxAiAdapterOptions, type DocxAiState, type WordAiContext } from './service'
