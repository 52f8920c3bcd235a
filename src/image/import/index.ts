export {
  IMAGE_IMPORT_CONVERTERS,
  METAFILE_TO_IMAGE_CONVERTER,
  rasterizeMetafileBlob,
  type RasterizeMetafileOptions,
} from './converters'
