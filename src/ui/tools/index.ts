export { EditorCommandPalette, EditorCommandRegistry } from '@/ui/commands'
export type {
  CommandAvailability,
  CommandFilter,
  CommandRegistration,
  EditorCommand,
  EditorCommandContext,
} from '@/ui/commands'
export { PICTURE_PLACEHOLDER_DATA_URL } from './pictures/picture-placeholder'
export { default as UiImageFormatRibbonGroups } from './pictures/UiImageFormatRibbonGroups.vue'
export { outlineAncestors } from './outline-ancestors'
export { writtenAddress } from './written-address'
export { useFindReplace } from './find-replace'
export type { EditorFindSource, FindLabels, FindMatch, FindOptions, FindReplaceOptions } from './find-replace'
export { handleCommandPaletteShortcut, handleFindShortcut, handleUndoRedoShortcut } from './shortcuts'
export { useFindShortcut } from './use-find-shortcut'
export { historyMenuItems, runHistoryMenuItem, useHistoryMenu } from './history-menu'
export type { HistoryLabels, HistoryMenuOptions, HistoryTarget } from './history-menu'
export { default as UiEmptyState } from './UiEmptyState.vue'
export { default as UiSlideRail } from './UiSlideRail.vue'
export { default as UiSlideThumbnail } from './UiSlideThumbnail.vue'
export { cropInsetsForAspectRatio, transformImage } from './pictures/transform-image'
export type { CropInsets, PictureAdjustments, TransformOptions, TransformResult } from './pictures/transform-image'
export { optimizeImage, planImageOptimization } from './pictures/optimize-image'
export type { OptimizationOptions, OptimizationResult } from './pictures/optimize-image'
export { removeImageBackground } from './pictures/remove-background'
export type { BackgroundRemovalProvider } from './pictures/remove-background'
export { decodeImageForCanvas, loadImageBlob } from './pictures/picture-canvas'
export type { PictureSource } from './pictures/picture-canvas'
export { normalizeImageCapabilities } from './pictures/image-capabilities'
export type { ImageCapabilities } from './pictures/image-capabilities'
export { default as UiImageFormatSection } from './pictures/UiImageFormatSection.vue'
export { default as UiImageOptimizeDialog } from './pictures/UiImageOptimizeDialog.vue'
export type { NamedPicture, OptimizedPicture } from './pictures/UiImageOptimizeDialog.vue'
export type { OtherPicture } from './pictures/UiImageTransformDialog.vue'
export { default as UiImageTransformDialog } from './pictures/UiImageTransformDialog.vue'
export { presenceColor, presenceInitials, withDistinctColors } from './presence'
export type { PresenceFace, PresenceParticipant } from './presence'
export { default as UiPresenceAvatars } from './UiPresenceAvatars.vue'
export { default as UiPresenceFaces } from './UiPresenceFaces.vue'
export { default as UiDocumentOutline } from './UiDocumentOutline.vue'
export type { OutlineItem } from './outline'
export { tableBorderMenuItems, tableBorderStyleItems, tableBorderWidthItems } from './table-borders'
export type { TableBorderId } from './table-borders'
export { toolTexts } from './texts'
export { pageSteps, usePageView } from './pages/page-view'
export type { PageLayout, PageSize } from './pages/page-view'
export { default as UiPageOutlineMenu } from './pages/UiPageOutlineMenu.vue'
export { default as UiPageRail } from './pages/UiPageRail.vue'
export type { PageOutlineEntry } from './pages/UiPageRail.vue'
export {
  HIGHLIGHT_FIND_CURRENT,
  HIGHLIGHT_MARK_CURRENT,
  HIGHLIGHT_FIND_MATCH,
  HIGHLIGHT_DIFF_INSERT,
  HIGHLIGHT_DIFF_DELETE,
  HIGHLIGHT_MARK,
  createHighlightPainter,
  findTextRanges,
} from './highlight-painter'
export type { HighlightPainter } from './highlight-painter'
export { default as UiSelectionMenu } from './UiSelectionMenu.vue'
export type { SelectionMenuItem } from './UiSelectionMenu.vue'
