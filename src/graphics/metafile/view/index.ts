export type { MetafileRenderOptions } from './render-options'
export {
  createMetafileCanvas,
  createMetafileCanvasAsync,
  type MetafilePng,
  type MetafileRenderResult,
  renderMetafile,
  renderMetafileAsync,
  renderMetafileBlobToPng,
  renderMetafileDocument,
  renderMetafileDocumentAsync,
  renderMetafileToDataUrl,
  renderMetafileToPng,
  resolveMetafileImages,
} from './render'
