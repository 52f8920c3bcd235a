export { default as UiDrawingCanvas } from './drawing/UiDrawingCanvas.vue'
export type { DrawingCanvasEvents, DrawingCanvasProps, NewBox, NewConnector } from './drawing/canvas-events'
export type { QuickConnectDirection } from './drawing/box-styles'
export { default as UiSelectionOverlay } from './UiSelectionOverlay.vue'
export { default as UiCanvasGuides } from './drawing/CanvasGuides.vue'
export { prepareMoveSnapping, resizeGuides, snapMoveTo, snapResize, type SnapGuides } from './drawing/snapping'
export { reconcileUiSlideSelectionHistory } from './slide-selection'
export { replaceRunsText } from './drawing/run-text'
export type { SlideSelection } from './slide-selection'

export { default as UiCommentsEditor } from './comments/UiCommentsEditor.vue'
export { default as UiCommentMarker } from './comments/UiCommentMarker.vue'
export type { CommentItem, ComposerField, SuggestionAction } from './comments/comment'
export { buildCommentSubmission } from './comments/comment-submission'
export type { CommentHost, SubmittedComment } from './comments/comment-submission'
export { createCommentThreadOperations } from './comments/thread-operations'
export type { CommentPort, CommentWrite } from './comments/thread-operations'
export { normalizeMentionRanges } from './comments/mentions'
export type { MentionCandidate, MentionProvider, MentionRange } from './comments/mentions'
export { htmlToRichRuns, richRunsToHtml, richTextToPlain } from './comments/rich-text'
export type { CommentParagraph, CommentRun } from './comments/rich-text'

export { hasPasteableContent, mergeClipboardContent } from './clipboard/clipboard-content'
export type { ClipboardContent, ClipboardReadResult } from './clipboard/clipboard-content'
export { dataTransferImages, readDataTransfer, writeClipboardContentToTransfer } from './clipboard/event-data'
export { readSystemClipboard, writeSystemClipboard } from './clipboard/system-clipboard'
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
