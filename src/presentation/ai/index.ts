export { inspectDeckLayout, type InspectionOptions, inspectSlideLayout, type LayoutFinding } from './inspection'
export {
  type AiDeck,
  createPresentationAi,
  type PresentationAi,
  type PresentationAiContext,
  type PresentationAiOptions,
} from './service'
