import { readSourceBytes } from '@/core/host'
import { createPersistenceWorkspace, type PersistenceWorkspace } from '@/ui/versions'
import { createNotebook, readNotebookArchive } from '../model'
import { NotesKernelSession } from '../session'
import type { OpenNotebook } from './use-notebook'

interface RecoveryOptions {
  fileName(): string
  /** What the notebook was opened from. */
  source(): unknown
  isEnabled(): boolean
  /** Resolves when nothing is being drawn: copying a full notebook takes longer than a frame. */
  whenPenRests(): Promise<void>
  /** How long ago somebody made the change that comes now, in milliseconds. */
  changeAge(): number
  report(error: unknown): void
}

/**
 * Keeps unsaved ink in this browser, for the next time after a crash. What comes back is one change that can be undone.
 */
export function useNotebookRecovery(
  notebook: OpenNotebook,
  { fileName, source, isEnabled, whenPenRests, changeAge, report }: RecoveryOptions,
): PersistenceWorkspace {
  const { session } = notebook
  const workspace = createPersistenceWorkspace({
    artifact: {
      format: 'notes',
      get documentId() {
        return fileName()
      },
      get revision() {
        return session.value?.getRevision() ?? 0
      },
      get dirty() {
        return session.value?.isDirty() ?? false
      },
      async exportSnapshot({ signal } = {}) {
        await whenPenRests()
        return session.value!.exportNotebook(signal)
      },
      async openSnapshot(file) {
        const { pages, title } = readNotebookArchive(await readSourceBytes(file)).document
        // The file itself may be unreadable by now.
        if (!session.value) notebook.use(await NotesKernelSession.create(createNotebook(title, true)))
        session.value!.commit((document) => ({ ...document, title, pages }))
      },
    },
    versionAdapter: () => undefined,
    recoveryStore: () => undefined,
    recoveryEnabled: isEnabled,
    fileName,
    source,
    onError: report,
    onOpenCopy: () => undefined,
  })
  notebook.subscribe(() => {
    if (session.value?.isDirty()) workspace.documentChanged(changeAge())
    else workspace.confirmSaved().catch(report)
  })
  return workspace
}
