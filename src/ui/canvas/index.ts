export { default as UiDrawingCanvas } from './drawing/UiDrawingCanvas.vue'
export type { DrawingCanvasEvents, DrawingCanvasProps, NewBox, NewConnector } from './drawing/canvas-events'
export type { QuickConnectDirection } from './drawing/box-styles'
export { default as UiSelectionOverlay } from './UiSelectionOverlay.vue'
export { default as UiCanvasGuides } from './drawing/CanvasGuides.vue'
export { isAlongLine, prepareMoveSnapping, resizeGuides, snapMoveTo, snapResize } from './drawing/snapping'
export type { JoiningLine, SnapGuides, SnapReferences } from './drawing/snapping'
export { useFirstLetters } from './first-letters'
export { endOfBrokenLine } from './broken-line'
export { followPointer, screenDistance } from './pointer-gesture'
export { isOnLetters } from './pressed-letter'
export { selectOnceAdded } from './select-once-added'
export { zoomAnchor } from './zoom-anchor'
export { reconcileUiSlideSelectionHistory } from './slide-selection'
export type { SlideSelection } from './slide-selection'
export { default as UiCommentsEditor } from './comments/UiCommentsEditor.vue'
export { default as UiCommentMarker } from './comments/UiCommentMarker.vue'
export type { CommentItem, ComposerField, SuggestionAction } from './comments/comment'
export {
  type CommentDrafts,
  provideCommentDrafts,
  type UnsentComment,
  useCommentDrafts,
} from './comments/comment-drafts'
export { providePresentColors } from './comments/present-colors'
export { buildCommentSubmission } from './comments/comment-submission'
export type { CommentHost, SubmittedComment } from './comments/comment-submission'
export { createCommentThreadOperations } from './comments/thread-operations'
export type { CommentPort, CommentWrite } from './comments/thread-operations'
export { normalizeMentionRanges } from './comments/mentions'
export type { MentionCandidate, MentionProvider } from './comments/mentions'
export type { MentionRange } from './comments/rich-text'
export { htmlToRichRuns, richRunsToHtml, richTextToPlain } from './comments/rich-text'
export type { CommentParagraph, CommentRun } from './comments/rich-text'
export { emptyReadResult, hasPasteableContent, mergeClipboardContent } from './clipboard/clipboard-content'
export type { ClipboardContent, ClipboardReadResult } from './clipboard/clipboard-content'
export {
  carriesPictures,
  dataTransferImages,
  readDataTransfer,
  toDataTransfer,
  writeClipboardContentToTransfer,
} from './clipboard/event-data'
export { offerToSystem, readSystemClipboard, writeSystemClipboard } from './clipboard/system-clipboard'
export { withPicturedCharts } from './clipboard/chart-picture'
export { copiedPicture } from './clipboard/copied-picture'
export { type DrawnObjects, offerPictures } from './clipboard/offered-pictures'
export { useWholeCopy } from './clipboard/whole-copy'
export { withLostFormats } from './clipboard/written-copy'
export {
  colorOfWords,
  darkenLetters,
  hasLightLetters,
  isTurnedTable,
  pageFont,
  unwrapPlain,
  writeOutCaptions,
  writeOutColors,
  writeOutLines,
  writeOutPage,
  writeOutSlant,
  writeOutPlaces,
} from './clipboard/copied-page'
export { takePicturesOut } from './clipboard/cell-pictures'
export { equationOf, isDisplayedEquation, writeOutEquations } from './clipboard/pasted-equations'
export {
  createWrittenLists,
  isWrittenMarker,
  listOf,
  makeWrittenLists,
  markOfItem,
  type PastedList,
  writtenListOf,
} from './clipboard/pasted-lists'
export { copiedPage, wordsOfPage } from './clipboard/shown-page'
export { textWithObjects } from './clipboard/text-objects'
export { type CopiedLine, lineWith } from './clipboard/copied-line'
export { copyRunningText, runningText } from './clipboard/running-text'
export { createClipboardRegistry } from './clipboard/registry'
export type { ClipboardAdapter, ClipboardAdapterRegistry, ClipboardContext } from './clipboard/registry'
export {
  clipboardContentFromTransfer,
  createElementTransferAdapter,
  createRegistryTransferAdapter,
  transferPayloadFromClipboardContent,
} from './clipboard/transfer-adapters'
export type { ElementTransferOptions, RegistryTransferOptions } from './clipboard/transfer-adapters'
export { collectOfficeImages, convertMetafileImages } from './clipboard/payload-images'
export { askedSize, type PictureSides, shownSize } from './clipboard/picture-size'
export { writeCellStyles } from './clipboard/style-sheets'
export { drawnPicture, hasVectorPictures, withDrawnPictures, withSeenPictures } from './clipboard/vector-pictures'
