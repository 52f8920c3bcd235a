export { EditorI18n, fill } from './i18n/editor-i18n'
export type { CatalogSet, EditorI18nOptions, MessageCatalog, MessageParameters } from './i18n/editor-i18n'
export { defineTexts } from './i18n/texts'
export type { AreaTexts, TextIn, TextKey, TextsOf } from './i18n/texts'
export { fileSizeText } from './i18n/file-size'
export { failureText, isMissingPart, noteSaveFailure } from './i18n/failure-text'
export { createEditorI18n, provideEditorI18n, provideEditorTexts, useEditorI18n } from './i18n/injection'
export type { EditorI18nHolder, EditorLocaleProps } from './i18n/injection'
export { default as UiEditorI18nScope } from './i18n/UiEditorI18nScope.vue'
export { ensureOverlayRoot, openDialogs } from './overlay/overlay-root'
export type { OverlayHandle } from './overlay/overlay-root'
export { layerAbove } from './overlay/top-layer'
export { collectThemeVariables, colorSchemeOf, watchTheme } from './overlay/theme-variables'
export { default as UiOverlay } from './overlay/UiOverlay.vue'
export { keepDoubleClick } from './overlay/double-click'
export { useOpenings } from './overlay/openings'
export { vSheetGrip } from './overlay/sheet-grip'
export { useStoppedPresses } from './overlay/stopped-press'
export { holdNoticesAbove, useNoticePlace } from './overlay/notice-places'
export { loadIcons } from './icons/find-drawing'
export { fileFormatIconName } from './icons/file-format-icon'
export { fileTypeDrawings } from './icons/file-type-drawings'
export type { FileType } from './icons/file-type-drawings'
export type { IconName } from './icons/icon-name'
export { UiIcon } from './icons/UiIcon'
export { vTooltip } from './tooltip/tooltip'
export type { TooltipOptions } from './tooltip/tooltip'
export { UiTooltip } from './tooltip/UiTooltip'
export { useMediaQuery, usePhone, phoneLayouts, useStandsIn } from './phone'
export { hexToHsv, normalizeHexColor } from './color'
export type { HsvColor } from './color'
export { personColor, personColors, personInitials, personSlot } from './person'
export { useRibbonMode } from './ribbon-mode'
export { provideDocumentId, provideShownDocument, useDocumentId, useShownDocument } from './shown-document'
export type { RibbonMode } from './ribbon-mode'
export { announce } from './announcement'
export { inOrderOf } from './kept-order'
export { until } from './until'
export { whenShown } from './when-shown'
export { fetchedAhead, fetchPartsAhead, isPartComing, lazyPart } from './lazy-part'
export {
  focusWhenThere,
  holdComposed,
  holdHands,
  holdKey,
  holdKeys,
  holdText,
  holdTyping,
  keepPasted,
  pasteEvent,
  pasteInto,
  putKeysAside,
  withHandsHeld,
} from './held-keys'
export { isForDocument } from './document-keys'
export { hasOptionKey } from './option-key'
export { leaveNextLine, selectAlongLine, selectAnew, textPlaceAt } from './text-place'
export { textForField, typedText } from './typed-text'
export { followSelection } from './followed-selection'
export { keepSelectionInside, nearestShown } from './kept-selection'
export { keepDragStart } from './drag-start'
export { PointedPlace } from './pointed-place'
export { vLineEnd } from './line-end'
export { default as UiAttachSlot } from './UiAttachSlot.vue'
export { useRegionAttachments } from './region-attachments'
export type { RegionAttach } from './region-attachments'
