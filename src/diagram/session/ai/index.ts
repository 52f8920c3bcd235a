export { VsdxAiError } from './error'
export {
  createVsdxAiApi,
  type VsdxAiApi,
  type VsdxAiContext,
  type VsdxAiOptions,
  type VsdxAiSelection,
} from './service'
