export { applySlideDataset } from './slide-facts'
export { autoNumberLabels, formatAutoNumber, nextAutoNumberLabel, showsBullet } from './text/numbering'
export {
  type LinkTarget,
  resolveLinkTarget,
  type ShownSlide,
  slideJumpOf,
  slideShowSlides,
  type SlideJump,
  type SlideTarget,
} from './links'
export { RenderedSlide, type SlideOptions } from './slide'
export { createPartSource, PartCache, type PartResource, type PartSource, type SlideSource } from './source'
export { recoloringSteps } from './paint/picture-effects'
export { connectorWay } from './elements/connector'
export { outlineOf } from './paint/outline'
export { croppedBox } from './paint/picture-fill'
export { type Warp, warpOf } from './text/warp-shapes'
export { symbolFamilyOf, wholeFamilyOf, withSharedCut, withWrittenSymbols, writtenFamily } from './text/fonts'
export { growColumns, settleTexts } from './text/settling'
export { placeTabs, resolveTabStop } from './text/tabs'
export { deckSlideOptions, placeholderPrompt, slideTargetsOf } from './deck-slides'
export { default as SlideView } from './SlideView.vue'

/** Pictures of slides. */
export const loadSlideCapture = () => import('./capture')
export type { SlideCaptureOptions } from './capture'
