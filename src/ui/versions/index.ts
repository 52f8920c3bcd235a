export { default as RecoveryDialog } from './RecoveryDialog.vue'
export { default as VersionConflictDialog } from './VersionConflictDialog.vue'
export { default as VersionHistoryPanel } from './VersionHistoryPanel.vue'
