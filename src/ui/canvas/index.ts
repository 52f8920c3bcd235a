export { default as UiDrawingCanvas } from './drawing/UiDrawingCanvas.vue'
export type { DrawingCanvasEvents, DrawingCanvasProps, NewBox, NewConnector } from './drawing/canvas-events'
export type { QuickConnectDirection } from './drawing/box-styles'
export { default as UiSelectionOverlay } from './UiSelectionOverlay.vue'
export { reconcileUiSlideSelectionHistory } from './slide-selection'
export type { SlideSelection } from './slide-selection'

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
export { collectOfficeImages, convertMetafileImages, provideMetafileRasterizer } from './clipboard/payload-images'
export type { MetafileRasterizer } from './clipboard/payload-images'
