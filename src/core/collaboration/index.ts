export type {
  AssetPort,
  BaseVersionMessage,
  CollaborationAdapter,
  EndReason,
  Holder,
  IdSegment,
  LeaseDenial,
  LeaseGrant,
  LeasePort,
  LeaseRequest,
  ParticipantPresence,
  PresenceSelection,
  ServiceMessage,
  SharedTransaction,
  Submission,
  SubmissionReply,
} from './adapter'
export { negotiateReplayProtocol } from './adapter'
export { AssetChannel, type AssetStore, type AssetUpload } from './asset-channel'
export { createDrawingAssetHolder, type DrawingAssetHolder, sharedAssets } from './asset-holder'
export { type BaseVersion, type BaseVersionCursor, createBaseVersionCursor } from './base-version'
export {
  CoauthoringClient,
  type CoauthoredDocument,
  type CoauthoringOptions,
  type EditOutcome,
  type Rejection,
  type ReplayTransaction,
  type SharedEdit,
  type SharedMedia,
} from './coauthoring-client'
export { IdPool, IdSpaceExhaustedError } from './id-pool'
export { CoauthoringRefusedError, isKeptOut, refusalOf } from './refused-error'
export { Interruption } from './interruption'
export { type Arbitration, type Lease, LeaseTable } from './lease-table'
export {
  expandAssetReferences,
  extractInlineMedia,
  hasInlineMedia,
  listAssetReferences,
  referToAssets,
} from './media-references'
export { namePlacesMoved } from './moved-together'
export { persisting } from './persisting'
export {
  DOCUMENT_SCOPE,
  normalizeScopes,
  parseScopeId,
  scopeCovers,
  scopeId,
  ScopeIdError,
  scopesOverlap,
  uncoveredScopes,
} from './scope-id'
export { type LocalChange, type PlannedChange, type ReplayableDocument, SharedDocument } from './shared-document'
