export { default as UiRibbonPopover } from './UiRibbonPopover.vue'
export { loadRibbonPopover } from './load-popover'
export { default as UiRibbonSplitButton } from './UiRibbonSplitButton.vue'
export { default as UiRibbonCommandCluster } from './UiRibbonCommandCluster.vue'
export { default as UiRibbonField } from './UiRibbonField.vue'
export { default as UiMenuList } from './UiMenuList.vue'
export { default as UiFileButton } from './UiFileButton.vue'
export { default as UiEditorFileSection } from './UiEditorFileSection.vue'
export type { ExportEntry } from './UiEditorFileSection.vue'
export { provideEditorFileActions, useEditorFileActions } from './file-actions'
export type { EditorFileActions } from './file-actions'
export { default as UiColorPicker } from './UiColorPicker.vue'
export {
  offerPlainColors,
  provideThemeColors,
  themePalette,
  themeRow,
  tint,
  tintShares,
  useSchemeColors,
} from './color-palette'
export type { OfferedColor } from './color-palette'
export { default as UiFontPicker } from './UiFontPicker.vue'
export { default as UiFontRibbonControls } from './UiFontRibbonControls.vue'
export { default as UiParagraphRibbonControls } from './UiParagraphRibbonControls.vue'
export type { ParagraphAlignment } from './UiParagraphRibbonControls.vue'
export { default as UiTextAlignmentRibbonControls } from './UiTextAlignmentRibbonControls.vue'
export type { HorizontalAlignment, VerticalAlignment } from './UiTextAlignmentRibbonControls.vue'
export { default as UiShapeColors } from './UiShapeColors.vue'
export { default as UiShapeGallery } from './UiShapeGallery.vue'
export { default as UiSmartArtPagedGallery } from './UiSmartArtPagedGallery.vue'
export type { PagedGalleryEntry } from './UiSmartArtPagedGallery.vue'
export { default as UiTableSizePicker } from './UiTableSizePicker.vue'
export type { TableSize } from './UiTableSizePicker.vue'
export { default as UiSelectionPane } from './UiSelectionPane.vue'
export type { SelectionPaneRow } from './UiSelectionPane.vue'
export { ribbonTexts } from './texts'
export { default as UiOverflowToolbar } from './UiOverflowToolbar.vue'
export { default as UiRibbonSurface } from './UiRibbonSurface.vue'
export { default as UiRibbonTabs } from './UiRibbonTabs.vue'
export { default as UiRibbonGroup } from './UiRibbonGroup.vue'
/** Every group folds. */
export { fitRibbonTabs } from './fit-ribbon-tabs'
export type { MeasuredTab, RibbonTabItem } from './fit-ribbon-tabs'
export { type EditorTabs, type HostRibbon, useEditorTabs } from './editor-tabs'
export { default as UiRibbonGallery } from './UiRibbonGallery.vue'
export type { RibbonGalleryItem } from './UiRibbonGallery.vue'
