export { createWordAi, type WordAi, type WordAiOptions } from './service'
