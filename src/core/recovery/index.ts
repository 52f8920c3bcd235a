export { answerOf, BrowserDatabase } from './browser-database'
export { chooseKeptWork, takeChosenWork } from './chosen-work'
export { contentTag, NEW_DOCUMENT } from './content-tag'
export { holdName } from './hold-name'
export {
  type PersistenceArtifact,
  RecoveryController,
  type RecoveryControllerOptions,
  type RecoveryState,
} from './recovery-controller'
export { RecoveryError, type RecoveryErrorCode } from './recovery-error'
export { type RecoveryRecord, RecoveryStore, type RecoveryStoreOptions } from './recovery-store'
export {
  type DocumentVersion,
  type SaveVersionOptions,
  type VersionAdapter,
  VersionConflictError,
  VersionHistoryController,
  VersionHistoryError,
  type VersionHistoryErrorCode,
  type VersionHistoryOptions,
} from './version-history'
export { holdSnapshot, snapshotPlaces } from './snapshot-places'
export { restoreFiles, storeFiles } from './stored-files'
