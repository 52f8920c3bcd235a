export type * from './model'
export { createWordEditorController, WordEditorController, type WordEditorOptions } from './controller'
export { docxConverters } from './converters'
export type { WordEditorListener } from './events'
export { parseCitationSources } from './citation-sources'
export type { ContentTarget } from './output/content-export'
export { createDocxFormatPlugin, DOCX_FORMAT, prepareDocxClone } from './format'
export type { CollaborationBase, WordCollaboration } from './collaboration/collaboration'
export {
  createEditLeaseGate,
  type EditLeaseGate,
  type EditLeaseOptions,
  type LeaseRollback,
  type ReadyTransaction,
} from './collaboration/edit-lease-gate'
export { commandAllowedByProtection } from './transactions/transaction-policy'
export { canWriteOn, survivingSelection } from './transactions/surviving-selection'
export { blocksOfBoth, linesOfBoth } from './history/text-of-both'
export { buildDocumentInsertionUpload } from './collaboration/insertion-payload'
export { docxReplayProtocols } from './collaboration/replay-protocols'
export type { TransactionImpact } from './collaboration/transaction-impact'
export type { RemoteTransaction } from './collaboration/remote-transactions'
export type { WriteGuard } from './collaboration/write-guard'
export type { Acknowledgement } from './collaboration/confirmation'
export type { CommentThreadSnapshot } from './comments/comment-threads'
export {
  applyContentControlBindings,
  type AppliedBindings,
  type ApplyBindingsOptions,
  type BindingDataProvider,
  type BindingDiagnostic,
} from './data-binding/apply-bindings'
export type { ProcessingOptions, ProcessingProgress } from './kernel/processing-progress'
export { type LoadedPackage, type LoadOptions, loadPackage, newPackage } from './load-package'
export type { AuxiliarySource } from './insertion/auxiliary-document'
export type { InsertDocumentOptions } from './insertion/document-insertion'
export { type ConcordanceEntry, loadIndexConcordance } from './insertion/index-concordance'
export type { EmbeddedObjectContent, InsertObjectOptions, ObjectPreview } from './media/document-objects'
export { unwrapPackageObject } from './media/embedded-package'
export type { WordMediaAsset } from './media/media-asset'
export type { MediaAssetSource } from './media/media-library'
export type { PictureReference } from './media/picture-sources'
export type { ComparedDocuments, CompareOptions } from './review/compare-documents'
export type { PreparedMerge } from './review/merge-documents'
export { DOCX_MIME_TYPE } from './output/word-output'
export type { OutputOptions, PackageSecurity, SaveOptions, WordExportFormat } from './output/word-output'
