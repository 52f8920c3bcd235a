export { inspectDeckLayout, type InspectionOptions, inspectSlideLayout, type LayoutFinding } from './inspection'
export { type AiDeck, createPresentationAi, type PresentationAi, type PresentationAiOptions } from './service'
export type { PresentationAiContext } from './read-commands'
