export { default as RecoveryDialog } from './RecoveryDialog.vue'
export { default as VersionConflictDialog } from './VersionConflictDialog.vue'
export { default as WorkspaceVersions } from './WorkspaceVersions.vue'
export { default as VersionHistoryPanel } from './VersionHistoryPanel.vue'
export { default as EditorPersistenceDialogs } from './EditorPersistenceDialogs.vue'
export { createPersistenceWorkspace, recoveryUseOf } from './persistence-workspace'
export type {
  NewerVersion,
  PersistenceWorkspace,
  PersistenceWorkspaceOptions,
  RecoveryUse,
} from './persistence-workspace'
export { useTextRecovery } from './text-recovery'
