export { decodeHeic, decodeHeicSoon } from './heic'
export {
  IMAGE_IMPORT_CONVERTERS,
  importedPicture,
  METAFILE_TO_IMAGE_CONVERTER,
  rasterizeMetafileBlob,
  type RasterizeMetafileOptions,
  shownPicture,
} from './converters'
