import { computed, type ComputedRef, onScopeDispose, ref, type Ref, type ShallowRef, shallowRef } from 'vue'
import { createEditorTaskScope, editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import type { EditorAction, PptxDocument } from '../model'
import { createPartSource, PartCache } from '../render'
import {
  announceStage,
  applyEditorActions,
  createPptx,
  type DownloadProgress,
  type GiantDeck,
  type KernelChoice,
  LARGEST_HELD,
  openGiantDeck,
  type OpeningStage,
  type OpeningWatch,
  openPptxEditing,
  type PptxKernelSession,
  type PptxSessionChange,
  type PptxSource,
  resolvePptxSource,
} from '../session'

/** A text is the address of a file. */
export type DeckSource = PptxSource

/** Files from this size on are tried as giants when they can't be opened whole. */
const LARGE = 2 ** 28

/** For editing, or only for reading where a file is too large for that. */
async function openFitting(source: Exclude<DeckSource, string>, id: string, choice: KernelChoice & OpeningWatch) {
  const isBlob = source instanceof Blob
  if (isBlob && source.size > LARGEST_HELD) return openGiantDeck(source, id, choice)
  try {
    return await openPptxEditing(source, { ...choice, id })
  } catch (error) {
    if (!isBlob || source.size < LARGE || choice.signal?.aborted) throw error
    return openGiantDeck(source, id, choice).catch(() => {
      throw error
    })
  }
}

/** The presentation that the editor shows, and the only way in which it is changed. */
export interface DeckBinding {
  readonly session: Readonly<ShallowRef<PptxKernelSession | undefined>>
  /** Plain records that nobody changes; nothing until a presentation is open. */
  readonly document: Readonly<ShallowRef<PptxDocument | undefined>>
  /** The pictures and films of the package. */
  readonly parts: Readonly<ShallowRef<PartCache | undefined>>
  /** Rises with every change. */
  readonly revision: Readonly<Ref<number>>
  readonly loading: Readonly<Ref<boolean>>
  /** What is done while it loads, and how much of the file has come, in percent. */
  readonly opening: Readonly<ShallowRef<{ readonly stage: OpeningStage; readonly percent?: number } | undefined>>
  readonly openError: Readonly<ShallowRef<unknown>>
  /** Why the last change was refused; empty when there is nothing to say. */
  readonly message: Ref<string>
  /** False for readers and while nothing is open. */
  readonly isEditable: ComputedRef<boolean>
  /** The file of a presentation that is too large to be changed. */
  readonly giantFile: Readonly<ShallowRef<Blob | undefined>>
  /** Fails with the reason when the signal aborts; other failures are shown in the editor. Nothing opens a new deck. */
  open(source: DeckSource | undefined, options?: { readonly signal?: AbortSignal }): Promise<void>
  retryOpen(): Promise<void>
  /**
   * One step to undo, or together with the one before it when it continues that. Nothing when it was refused: the reason
   * is then in `message`.
   */
  run(actions: readonly EditorAction[], options?: { readonly continuesLast?: boolean }): PptxSessionChange | undefined
  /** Media that slides only name have come. */
  showMedia(): void
  undo(): PptxSessionChange | undefined
  redo(): PptxSessionChange | undefined
}

export interface DeckBindingOptions {
  readonly isReadOnly: () => boolean
  readonly fileName: () => string
  readonly kernelModuleUrl: () => string | undefined
  readonly actorId: () => string | undefined
  readonly describeFailure: (error: unknown) => string
  /** Before anything else is done with the deck: what is being typed belongs into it. */
  readonly beforeChange: () => void
  readonly onLoaded: (deck: PptxDocument) => void
  readonly onChange: (change: PptxSessionChange) => void
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
}

/** The name of steps that are undone together with the one before them. */
const CONTINUED = 'continued'

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))

export function useDeckBinding(options: DeckBindingOptions): DeckBinding {
  const session = shallowRef<PptxKernelSession>()
  const document = shallowRef<PptxDocument>()
  const parts = shallowRef<PartCache>()
  const revision = ref(0)
  const loading = ref(false)
  const opening = shallowRef<{ readonly stage: OpeningStage; readonly percent?: number }>()
  const openError = shallowRef<unknown>()
  const message = ref('')
  const tasks = createEditorTaskScope()
  let retry: (() => Promise<void>) | undefined
  const giantFile = shallowRef<Blob>()
  let release = () => {}
  /** How many steps each undoing took back, so that doing it again brings as many. */
  let undone: number[] = []

  const isEditable = computed(() => session.value !== undefined && !options.isReadOnly())

  /** A presentation that stays in its file, and can only be read. */
  function bindGiant(next: GiantDeck) {
    release()
    const source = createPartSource((request) => next.readResource(request), next.file)
    release = () => {
      source.dispose()
      next.dispose()
    }
    parts.value = new PartCache(source)
    document.value = next.document
    revision.value = 0
    session.value = undefined
    giantFile.value = next.file
  }

  function bind(next: PptxKernelSession) {
    release()
    undone = []
    giantFile.value = undefined
    const source = createPartSource((request) => next.readResource(request))
    const unsubscribe = next.subscribe((change) => {
      document.value = change.document
      revision.value = next.getRevision()
      options.onChange(change)
    })
    release = () => {
      unsubscribe()
      source.dispose()
      next.dispose()
    }
    parts.value = new PartCache(source)
    document.value = next.peekDocument()
    revision.value = next.getRevision()
    session.value = next
  }

  async function open(source: DeckSource | undefined, { signal }: { readonly signal?: AbortSignal } = {}) {
    throwIfEditorTaskAborted(signal)
    const task = tasks.begin()
    retry = () => open(source)
    loading.value = true
    message.value = ''
    openError.value = undefined
    const either = signal ? AbortSignal.any([task, signal]) : task
    const kernelModuleUrl = options.kernelModuleUrl()
    const choice = { signal: either, ...(kernelModuleUrl && { kernelModuleUrl }) }
    const onStage = (stage: OpeningStage) => void (task.aborted || (opening.value = { stage }))
    const onProgress = (progress: DownloadProgress) => {
      if (task.aborted) return
      const { loaded, total } = progress
      const percent = total ? Math.min(100, Math.round((100 * loaded) / total)) : undefined
      opening.value = { stage: 'downloading', ...(percent !== undefined && { percent }) }
      options.onProgress(progress)
    }
    try {
      const file = await resolvePptxSource(source ?? (await createPptx(choice)), { ...choice, onStage, onProgress })
      const opened = await openFitting(file, options.fileName(), { ...choice, onStage })
      if (either.aborted) {
        opened.dispose()
        throw editorTaskAbortError(either)
      }
      await announceStage('rendering', onStage)
      if ('file' in opened) bindGiant(opened)
      else bind(opened)
      options.onLoaded(document.value!)
    } catch (error) {
      if (signal?.aborted) throw error
      // A newer presentation is on its way.
      if (task.aborted) return
      openError.value = error
      options.onError(asError(error))
    } finally {
      if (tasks.signal === task) {
        loading.value = false
        opening.value = undefined
      }
    }
  }

  function attempt(change: (live: PptxKernelSession) => PptxSessionChange | undefined) {
    if (!isEditable.value) return undefined
    options.beforeChange()
    try {
      const done = change(session.value!)
      message.value = ''
      return done
    } catch (error) {
      message.value = options.describeFailure(error)
      options.onError(asError(error))
      return undefined
    }
  }

  onScopeDispose(() => {
    tasks.dispose()
    release()
  })

  return {
    session,
    document,
    parts,
    revision,
    loading,
    opening,
    openError,
    message,
    isEditable,
    giantFile,
    open,
    retryOpen: async () => retry?.(),
    showMedia: () => void (parts.value &&= new PartCache(parts.value.source)),
    run(actions, { continuesLast = false } = {}) {
      const actorId = options.actorId()
      if (!actions.length) return undefined
      undone = []
      const facts = { ...(actorId && { actorId }), ...(continuesLast && { id: CONTINUED }) }
      return attempt((live) => applyEditorActions(live, actions, facts))
    },
    undo: () =>
      attempt((live) => {
        let done = live.undo(options.actorId())
        let count = 1
        while (done?.transaction.id === CONTINUED && live.canUndo) {
          done = live.undo(options.actorId())
          count++
        }
        if (done) undone.push(count)
        return done
      }),
    redo: () =>
      attempt((live) => {
        let done: PptxSessionChange | undefined
        for (let count = undone.pop() ?? 1; count > 0; count--) done = live.redo(options.actorId()) ?? done
        return done
      }),
  }
}
