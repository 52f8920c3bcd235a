import { readSourceBytes } from '@/core/host'
import type { RecoveryControllerOptions } from '@/core/recovery'
import { createPersistenceWorkspace, type PersistenceWorkspace, type RecoveryUse } from '@/ui/versions'
import { createNotebook, readNotebookArchive } from '../model'
import { NotesKernelSession } from '../session'
import { elementIdsOf, withWritten } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface RecoveryOptions {
  fileName(): string
  /** What the notebook was opened from. */
  source(): unknown
  use(): RecoveryUse
  /** The workspace's; the browser's own without it. */
  store(): RecoveryControllerOptions['store'] | undefined
  /** Resolves when nothing is being drawn: copying a full notebook takes longer than a frame. */
  whenPenRests(): Promise<void>
  /** How long ago somebody made the change that comes now, in milliseconds. */
  changeAge(): number
  report(error: unknown): void
}

/** Keeps unsaved ink in this browser, for the next time after a crash. What can be undone begins with what comes back. */
export function useNotebookRecovery(
  notebook: OpenNotebook,
  { fileName, source, use, store, whenPenRests, changeAge, report }: RecoveryOptions,
): PersistenceWorkspace {
  const { session } = notebook
  let opened: { readonly session: NotesKernelSession; readonly elementIds: ReadonlySet<string> } | undefined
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
      whenCalm: whenPenRests,
      // The undo states don't come back.
      exportSnapshot: ({ signal } = {}) => session.value!.exportNotebook(signal, 0),
      async openSnapshot(file) {
        const { pages, title } = readNotebookArchive(await readSourceBytes(file)).document
        // The file itself may be unreadable by now.
        if (!session.value) notebook.use(await NotesKernelSession.create(createNotebook(title, true)))
        const index = notebook.pageIndex.value
        session.value!.commit((document) => ({
          ...document,
          title,
          // The question may come late, and somebody has begun to write.
          pages: withWritten(pages, document.pages, opened!.elementIds),
        }))
        session.value!.forgetSteps()
        // What comes back is seen.
        if (notebook.pageIndex.value >= pages.length) notebook.goTo(Math.min(index, pages.length - 1))
      },
    },
    versionAdapter: () => undefined,
    recoveryStore: store,
    recoveryEnabled: use,
    fileName,
    source,
    onError: report,
    onOpenCopy: () => undefined,
  })
  let wasDirty = false
  notebook.subscribe(() => {
    const { value: live } = session
    if (live && live !== opened?.session) {
      opened = { session: live, elementIds: new Set(live.document.pages.flatMap(elementIdsOf)) }
    }
    const isDirty = session.value?.isDirty() ?? false
    if (isDirty) workspace.documentChanged(changeAge())
    // A failure has been reported by then.
    else if (wasDirty) workspace.confirmSaved().catch(() => {})
    wasDirty = isDirty
  })
  return workspace
}
