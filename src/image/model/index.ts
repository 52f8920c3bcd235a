export { applyImageCommand, checkImageBatch, type CheckedImageBatch, type ImageWriteCommand } from './batch'
export {
  findImageCommand,
  imageCommands,
  imageManifest,
  type ImageCommandDescriptor,
  type ImageManifest,
  type ImageManifestRequest,
} from './commands'
export { ImageError } from './error'
export {
  detectImageMimeType,
  exportedName,
  type EditableImageType,
  fileExtension,
  isAnimation,
  isCutOff,
  isVectorImageType,
  ownOutputFormat,
  parseImageMetafile,
  readImageSize,
  resolveImageOutputFormat,
  sniffEditableImageType,
} from './picture-file'
export {
  adjustmentRanges,
  defaultImageAdjustments,
  defaultImageState,
  imageOutputSize,
  imageStateHasEdits,
  imageStateKey,
  noCrop,
  normalizeImageCrop,
  normalizeImageRotation,
  normalizeImageState,
  rotationDelta,
  smallestCropWindow,
  type ImageAdjustments,
  type ImageCrop,
  type ImageEditState,
  type ImageOutputFormat,
  type ImageSize,
  type PartialImageState,
} from './state'
