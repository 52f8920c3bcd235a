export {
  nativeHost,
  type Answer,
  type DocumentSourceRef,
  type NativeHost,
  type NativeNoteContent,
  type NativeNoteEntry,
  type NativeNotesResult,
  type NativeTabState,
} from './native-host'
export { readSlices, sendSlices, SLICE_SIZE } from './slices'
export { decodeImageNatively } from './image-decoding'
export { downloadFile, OBJECT_URL_LIFETIME } from './download'
export {
  canOpenBeside,
  registerFileDelivery,
  requestFileDelivery,
  runningSaves,
  whileSaving,
  type FileDeliveryHandler,
  type FileDeliveryIntent,
  type FileDeliveryRequest,
} from './file-delivery'
export { handleBackInside, registerBackHandler, type BackHandler } from './back-gesture'
export { drawnTexts, previewMarks } from './preview-marks'
export { bookPreviewOf, registerEpubPreview, type BookPreview } from './book-preview'
export { allowOutsidePictures, mayLoadPicture } from './outside-pictures'
export { lendRandomIds } from './random-ids'
export { hearEventsAfterClockIsSetBack } from './clock-set-back'
export { readSourceBytes } from './source-bytes'
export { stepsAfter, typedAt, writeAsTypedAt } from './typed-at'
export { announceStage, resolveDocumentSource } from './document-source'
export type { DocumentSource, DownloadProgress, OpeningStage, OpeningWatch } from './document-source'
