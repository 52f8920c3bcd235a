export type * from './gestures/requests'
export { cssText, type Declarations } from './declarations'
export { wordAttributes, wordClasses, wordProperties } from './marks'
export { fieldPageTexts, type PagesOfFields, type TocPageNumber, tocPageNumbers } from './paragraph/field-page-texts'
export {
  type NonPrintingCharacters,
  type NonPrintingKind,
  readNonPrintingCharacters,
  setNonPrintingOption,
  summarizeNonPrinting,
} from './paragraph/non-printing'
export {
  createWordRendering,
  provideWordRendering,
  showDocument,
  type TableSelection,
  useWordRendering,
  type WordRendering,
} from './rendering'
export * from './review'
export { documentProperties, textEffectStyle } from './runs/text-effects'
export { default as WordBlocks } from './WordBlocks.vue'
