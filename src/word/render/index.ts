export { followDrag, pageScale } from './gestures/drag'
export * from './gestures/requests'
export { arrowStep } from './gestures/resize-by-handle'
export {
  type ContentControlPresentation,
  type ContentControlPresentationProvider,
  contentControlFrameStyle,
  type ContentControlState,
} from './controls/control-presentation'
export { contentControlLabel, groupContentControlBlocks } from './controls/control-groups'
export { canvasElements, scaledBox } from './objects/drawing-elements'
export type { ExtendedChartLayout } from './objects/extended-chart'
export { extendedChartPicture } from './objects/extended-chart-picture'
export type { CellPaint, CellPaintProvider, PaintedCell } from './table/cell-paint'
export { cssText, type Declarations, shapeTextStyle, textRoomStyle } from './declarations'
export { withLayoutRules } from './layout-step'
export { wordAttributes, wordClasses, wordProperties } from './marks'
export {
  fieldPageTexts,
  type PagesOfFields,
  pagesOfFields,
  referencePageNumbers,
  type TocPageNumber,
  tocPageNumbers,
} from './paragraph/field-page-texts'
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
export { provideVerticalText } from './text-direction'
export * from './review'
export { documentProperties, textEffectStyle } from './runs/text-effects'
export { default as WordBlocks } from './WordBlocks.vue'
