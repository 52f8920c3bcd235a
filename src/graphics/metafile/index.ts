export { BinaryReader, toUint8Array } from './binary-reader'
export type { ColorText } from './color'
export type { MetafileCommand } from './command'
export { decodeDib } from './dib/decode-dib'
export type { PixelImage } from './dib/rgba-dib'
export type { MetafileDocument, MetafileParseOptions, MetafileRecord, MetafileWarning } from './document'
export { DEFAULT_METAFILE_FONT, type MetafileObject, metafileStockObject } from './drawing-objects'
export { EMF_SIGNATURE, parseEmf } from './emf/parse-emf'
export { detectMetafileFormat, isMetafileFileName, isMetafileMimeType, parseMetafile } from './format'
export { IDENTITY_MATRIX } from './geometry'
export { DEFAULT_LIMITS, type MetafileLimits } from './limits'
export {
  applyMetafileMappingCommand,
  createMetafileMappingState,
  mapMetafilePoint,
  metafileDeviceProjection,
  metafileIntrinsicSize,
  type MetafileMappingState,
  metafileOutputSize,
  metafileRestoreCount,
  type MetafileSizeOptions,
  withMetafileGraphicsMapping,
} from './mapping'
export { MetafileParseError } from './parse-error'
export { evaluateRop3Byte } from './raster-operation'
export { parseWmf, PLACEABLE_WMF_KEY } from './wmf/parse-wmf'
