export { kernelAssets, type KernelAssetName } from './asset-table'
export { changePdf } from './changed-pdf'
export { carryOn, type CarryOnOptions } from './carry-on'
export {
  compileCompactSourceKernel,
  compileKernelModule,
  compileLegacyKernel,
  loadKernel,
  loadKernelBesideScript,
  type KernelCompiler,
  type KernelLocation,
} from './compile'
export { OfficeKernelError } from './error'
export { evaluatedKernel, evaluateKernelModule } from './evaluate'
export {
  FormatsKernelDocument,
  loadFormatsKernel,
  searchFormatsText,
  type FormatsColorProvider,
  type FormatsColorRequest,
  type FormatsTextMatch,
} from './formats-document'
export { imagesToPdf, type ImagePage } from './image-pages'
export {
  OfficeKernelInstance,
  type KernelInstanceHook,
  type OfficeKernelExports,
  type OfficeKernelRequest,
} from './instance'
export {
  assetDataUrl,
  type AssetReference,
  collaborationAssetId,
  isCollaborationAssetId,
  KernelAssetUnavailableError,
  parseAssetDataUrl,
  replayProtocolVersion,
} from './media-asset'
export {
  convertLegacyImport,
  createLegacyImportConverter,
  type LegacyConversionOptions,
  openLegacyKernel,
  sniffLegacyImport,
} from './legacy-conversion'
export type { KernelModule, KernelModuleFactory, KernelModuleImports } from './module'
export { runOffPage, workOffPage } from './off-page'
export { checkSavedPackage, fetchSavedPackageCheck } from './saved-package'
export { decodeTiffPage, type TiffPagePicture } from './tiff-page'
