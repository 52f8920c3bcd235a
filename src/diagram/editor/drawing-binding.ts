import { computed, type ComputedRef, onScopeDispose, ref, type Ref, type ShallowRef, shallowRef } from 'vue'
import { createEditorTaskScope, editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import type { VsdxAction, VsdxPage, VsdxTransactionResult } from '../model'
import {
  createVsdx,
  openVsdxEditing,
  type VsdxDocument,
  type VsdxEditing,
  type VsdxKernelEditorSession,
  type VsdxSessionChange,
} from '../session'

export type DrawingSource = Blob | ArrayBuffer | Uint8Array

/** The drawing that the editor shows, and the only way in which it is changed. */
export interface DrawingBinding {
  readonly session: Readonly<ShallowRef<VsdxKernelEditorSession | undefined>>
  /** The file as it was opened. */
  readonly document: Readonly<ShallowRef<VsdxDocument | undefined>>
  /** Plain records that nobody changes, backgrounds among them; none until a drawing is open. */
  readonly pages: Readonly<ShallowRef<readonly VsdxPage[]>>
  /** Rises with every change. */
  readonly revision: Readonly<Ref<number>>
  readonly loading: Readonly<Ref<boolean>>
  readonly openError: Readonly<ShallowRef<unknown>>
  /** Why the last change was refused; empty when there is nothing to say. */
  readonly message: Ref<string>
  /** False for readers and while nothing is open. */
  readonly isEditable: ComputedRef<boolean>
  readonly canUndo: ComputedRef<boolean>
  readonly canRedo: ComputedRef<boolean>
  /** Fails with the reason when the signal aborts; other failures are shown in the editor. Nothing opens a new drawing. */
  open(source: DrawingSource | undefined, options?: { readonly signal?: AbortSignal }): Promise<void>
  retryOpen(): Promise<void>
  /** One step to undo. Nothing when it was refused: the reason is then in `message`. */
  run(actions: readonly VsdxAction[]): VsdxTransactionResult | undefined
  undo(): void
  redo(): void
}

export interface DrawingBindingOptions {
  readonly isReadOnly: () => boolean
  readonly kernelModuleUrl: () => string | undefined
  readonly actorId: () => string | undefined
  readonly describeFailure: (error: unknown) => string
  /** Before anything else is done with the drawing: what is being typed belongs into it. */
  readonly beforeChange: () => void
  readonly onLoaded: (session: VsdxKernelEditorSession) => void
  readonly onChange: (change: VsdxSessionChange | undefined) => void
  readonly onError: (error: Error) => void
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))

export function useDrawingBinding(options: DrawingBindingOptions): DrawingBinding {
  const session = shallowRef<VsdxKernelEditorSession>()
  const document = shallowRef<VsdxDocument>()
  const pages = shallowRef<readonly VsdxPage[]>([])
  const revision = ref(0)
  const loading = ref(false)
  const openError = shallowRef<unknown>()
  const message = ref('')
  const tasks = createEditorTaskScope()
  let retry: (() => Promise<void>) | undefined
  let release = () => {}

  const isEditable = computed(() => session.value !== undefined && !options.isReadOnly())
  const history = computed(() => {
    void revision.value
    const { value } = session
    return { canUndo: value?.canUndo === true, canRedo: value?.canRedo === true }
  })

  function bind({ session: next, document: opened }: VsdxEditing) {
    release()
    const unsubscribe = next.subscribe((snapshot, change) => {
      pages.value = snapshot.pages
      revision.value = snapshot.revision
      options.onChange(change)
    })
    release = () => {
      unsubscribe()
      next.dispose()
    }
    document.value = opened
    pages.value = next.peekPages()
    revision.value = next.getRevision()
    session.value = next
  }

  async function open(source: DrawingSource | undefined, { signal }: { readonly signal?: AbortSignal } = {}) {
    throwIfEditorTaskAborted(signal)
    const task = tasks.begin()
    retry = () => open(source)
    loading.value = true
    message.value = ''
    openError.value = undefined
    const either = signal ? AbortSignal.any([task, signal]) : task
    const kernelModuleUrl = options.kernelModuleUrl()
    try {
      const opened = await openVsdxEditing(source ?? (await createVsdx()), {
        signal: either,
        ...(kernelModuleUrl && { kernelModuleUrl }),
      })
      if (either.aborted) {
        opened.session.dispose()
        throw editorTaskAbortError(either)
      }
      bind(opened)
      options.onLoaded(opened.session)
    } catch (error) {
      if (signal?.aborted) throw error
      // A newer drawing is on its way.
      if (task.aborted) return
      openError.value = error
      options.onError(asError(error))
    } finally {
      if (tasks.signal === task) loading.value = false
    }
  }

  function attempt<Done>(change: (live: VsdxKernelEditorSession) => Done): Done | undefined {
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
    pages,
    revision,
    loading,
    openError,
    message,
    isEditable,
    canUndo: computed(() => history.value.canUndo),
    canRedo: computed(() => history.value.canRedo),
    open,
    retryOpen: async () => retry?.(),
    run(actions) {
      const actorId = options.actorId()
      return actions.length
        ? attempt((live) => live.transact(actions, { source: 'user', ...(actorId && { actorId }) }))
        : undefined
    },
    undo: () => void attempt((live) => live.undo()),
    redo: () => void attempt((live) => live.redo()),
  }
}
