import { computed, onBeforeUnmount, ref, shallowRef } from 'vue'
import { type NotebookDocument, type NotebookPage, type PageDraft, rerouteConnectors } from '../model'
import { NotesKernelSession } from '../session'
import { keepOnSheet } from './page-commands'

interface NotebookOptions {
  isReadonly(): boolean
  report(error: unknown): void
}

/** The open notebook as components see it: the session's state, the page in view and what is selected there. */
export function useNotebook({ isReadonly, report }: NotebookOptions) {
  const session = shallowRef<NotesKernelSession>()
  const notebook = shallowRef<NotebookDocument>()
  const history = shallowRef({ canUndo: false, canRedo: false })
  const pageIndex = ref(0)
  const selected = ref<readonly string[]>([])
  const listeners = new Set<() => void>()

  const page = computed(() => notebook.value?.pages[Math.min(pageIndex.value, notebook.value.pages.length - 1)])

  function follow() {
    const { value: live } = session
    if (!live) return
    const shown = page.value?.id
    const { pages } = live.document
    notebook.value = live.document
    // The page that is written on stays, also when others before it come, go or change places.
    const index = pages.findIndex(({ id }) => id === shown)
    pageIndex.value = index < 0 ? Math.min(pageIndex.value, pages.length - 1) : index
    history.value = { canUndo: live.canUndo(), canRedo: live.canRedo() }
    for (const listener of listeners) listener()
  }

  function use(next: NotesKernelSession) {
    session.value?.close()
    session.value = next
    next.subscribe(follow)
    notebook.value = undefined
    pageIndex.value = 0
    selected.value = []
    follow()
  }

  const attempt = (work: (live: NotesKernelSession) => boolean): boolean => {
    const { value: live } = session
    if (!live || isReadonly()) return false
    try {
      return work(live)
    } catch (error) {
      report(error)
      return false
    }
  }

  /** Changes a page in one step; arrows, tapes and areas follow. */
  const commitPage = (change: (draft: PageDraft) => void, target: NotebookPage | undefined = page.value): boolean =>
    !!target &&
    attempt((live) =>
      live.commitPage(target.id, (draft) => {
        change(draft)
        rerouteConnectors(draft)
        keepOnSheet(draft)
      }),
    )

  const commitPages = (change: (pages: readonly NotebookPage[]) => readonly NotebookPage[]): boolean =>
    attempt((live) => live.commit((document) => ({ ...document, pages: change(document.pages) })))

  const step = (direction: 'undo' | 'redo') => {
    const before = new Set(notebook.value?.pages)
    const { id } = page.value ?? {}
    const { value: index } = pageIndex
    attempt((live) => live[direction]())
    // An added page that goes again leaves people on the one before, where they had added it.
    const isGone = direction === 'undo' && !notebook.value?.pages.some((one) => one.id === id)
    if (isGone) pageIndex.value = Math.max(0, index - 1)
    // What comes back or goes away is seen: pages that stayed are the same records.
    const changed = notebook.value?.pages.findIndex((one) => !before.has(one)) ?? -1
    if (changed >= 0 && before.has(page.value!)) pageIndex.value = changed
    const ids = new Set(page.value?.layers.flatMap(({ elements }) => elements.map(({ id }) => id)))
    selected.value = selected.value.filter((id) => ids.has(id))
  }

  onBeforeUnmount(() => {
    listeners.clear()
    session.value?.close()
  })

  return {
    session,
    notebook,
    history,
    page,
    pageIndex,
    selected,
    use,
    commitPage,
    commitPages,
    step,
    goTo(index: number) {
      if (!notebook.value?.pages[index] || index === pageIndex.value) return
      pageIndex.value = index
      selected.value = []
    },
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export type OpenNotebook = ReturnType<typeof useNotebook>
