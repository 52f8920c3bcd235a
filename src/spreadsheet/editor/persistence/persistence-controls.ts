/*
 * Keeps the state of the right dock and hands the version commands to the persistence workspace.
 * Adapter and label come as functions and are read at each use, so the tabs can follow a host that
 * changes them. The commands return nothing: their promises run on in the background, and a
 * rejection is swallowed here.
 */
import { computed, ref, type ComputedRef, type Ref } from 'vue'
import type { DocumentVersion, VersionAdapter } from '@/core/recovery'
import type { DockTabItem } from '@/ui/shell'
import type { PersistenceWorkspace } from '@/ui/versions'

/** The dock at the right, with the versions that a host keeps. Closed at the start. */
export interface XlsxPersistenceControls {
  readonly versionHistoryOpen: Ref<boolean>
  /** Id of the dock's tab. */
  readonly activeRightDock: Ref<string>
  /**
   * Empty while there is no version adapter.
   */
  readonly rightDockTabs: ComputedRef<readonly DockTabItem[]>
  selectRightDock(id: string): void
  /**
   * Clears only the open flag; the active tab stays as it was.
   */
  closeRightDock(): void
  openVersionHistory(): void
  refreshVersionHistoryFromUi(): void
  saveVersionFromUi(label?: string): void
  restoreVersionFromUi(version: DocumentVersion): void
  openVersionCopyFromUi(version: DocumentVersion): void
}

/** Failures have reached the editor's error event by then, and the panel shows them. */
export const ignorePersistenceFailure = (work: Promise<unknown>): void => void work.catch(() => {})

export function createXlsxPersistenceControls(
  workspace: PersistenceWorkspace,
  versionAdapter: () => VersionAdapter | undefined,
  label: () => string,
): XlsxPersistenceControls {
  const versionHistoryOpen = ref(false)
  const activeRightDock = ref('ai')

  function openVersionHistory() {
    // Without an adapter the dock stays as it is. Otherwise it opens at once, and the list is
    // fetched anew each time while it already shows.
    if (!versionAdapter()) return
    activeRightDock.value = 'versions'
    versionHistoryOpen.value = true
    ignorePersistenceFailure(workspace.refreshVersions())
  }

  return {
    versionHistoryOpen,
    activeRightDock,
    rightDockTabs: computed(() => (versionAdapter() ? [{ id: 'versions', label: label(), icon: 'history' }] : [])),
    // Ids other than “versions” are ignored.
    selectRightDock: (id) => id === 'versions' && openVersionHistory(),
    closeRightDock: () => (versionHistoryOpen.value = false),
    openVersionHistory,
    refreshVersionHistoryFromUi: () => ignorePersistenceFailure(workspace.refreshVersions()),
    saveVersionFromUi: (name) => ignorePersistenceFailure(workspace.saveVersion(name)),
    restoreVersionFromUi: (version) => ignorePersistenceFailure(workspace.restoreVersion(version)),
    openVersionCopyFromUi: (version) => ignorePersistenceFailure(workspace.openVersionCopy(version)),
  }
}
