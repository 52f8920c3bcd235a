export { VsdxAiError } from './error'
export { createVsdxAiApi, type VsdxAiApi } from './service'
export type { VsdxAiSelection } from './read-commands'
export type { VsdxAiContext, VsdxAiOptions } from './read-commands'
