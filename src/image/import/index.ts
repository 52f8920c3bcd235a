export {
  IMAGE_IMPORT_CONVERTERS,
  importedPicture,
  METAFILE_TO_IMAGE_CONVERTER,
  rasterizeMetafileBlob,
  type RasterizeMetafileOptions,
} from './converters'
