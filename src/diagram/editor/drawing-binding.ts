import { computed, type ComputedRef, ref, type Ref, type ShallowRef, shallowRef } from 'vue'
import type { DocumentSource, DownloadProgress } from '@/core/host'
import { usesLetterPaper } from '@/text/numbers'
import { type OpenDocument, useOpenDocument } from '@/ui/document'
import type { VsdxAction, VsdxPage, VsdxTransactionResult } from '../model'
import {
  createVsdx,
  openVsdxEditing,
  type TransactionOptions,
  type VsdxDocument,
  type VsdxEditing,
  type VsdxKernelEditorSession,
  type VsdxSessionChange,
} from '../session'

export type DrawingSource = DocumentSource

/** The drawing that the editor shows, and the only way in which it is changed. */
export interface DrawingBinding extends Omit<OpenDocument<DrawingSource>, 'attempt'> {
  readonly session: Readonly<ShallowRef<VsdxKernelEditorSession | undefined>>
  /** The file as it was opened. */
  readonly document: Readonly<ShallowRef<VsdxDocument | undefined>>
  /** Plain records that nobody changes, backgrounds among them; none until a drawing is open. */
  readonly pages: Readonly<ShallowRef<readonly VsdxPage[]>>
  /** Rises with every change. */
  readonly revision: Readonly<Ref<number>>
  readonly canUndo: ComputedRef<boolean>
  readonly canRedo: ComputedRef<boolean>
  /** One step to undo. Nothing when it was refused: the reason is then in `message`. */
  run(
    actions: readonly VsdxAction[],
    options?: Pick<TransactionOptions, 'continuesStep' | 'isLate'>,
  ): VsdxTransactionResult | undefined
  undo(): void
  redo(): void
  /** Rises with each of these. */
  ownSteps(): number
}

export interface DrawingBindingOptions {
  readonly isReadOnly: () => boolean
  readonly kernelModuleUrl: () => string | undefined
  /** Of a shared drawing, for the first one that is opened. */
  readonly collaborationState: () => Uint8Array | undefined
  readonly actorId: () => string | undefined
  readonly describeFailure: (error: unknown) => string
  /** Of the person: new drawings have the paper that is usual there. */
  readonly locale?: () => string
  /** Before anything else is done with the drawing: what is being typed belongs into it. */
  readonly beforeChange: () => void
  readonly onLoaded: (session: VsdxKernelEditorSession) => void
  readonly onChange: (change: VsdxSessionChange | undefined) => void
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
}

/** As pages get it that are set to it later. */
const A4 = { widthInches: 8.27, heightInches: 11.69 }

/** For texts in this language, on the paper that is usual in the region of the person's device. */
function firstPage(locale = '') {
  const isChinese = locale.startsWith('zh')
  const takesA4 = isChinese || !usesLetterPaper(new Intl.NumberFormat().resolvedOptions().locale)
  return { pageName: isChinese ? '页 1' : 'Page 1', ...(takesA4 && A4) }
}

export function useDrawingBinding(options: DrawingBindingOptions): DrawingBinding {
  const session = shallowRef<VsdxKernelEditorSession>()
  const document = shallowRef<VsdxDocument>()
  const pages = shallowRef<readonly VsdxPage[]>([])
  const revision = ref(0)
  let release = () => {}
  let ownSteps = 0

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

  const { attempt, ...opening } = useOpenDocument<DrawingSource, VsdxEditing>({
    ...options,
    isOpen: () => session.value !== undefined,
    async load(source, { signal }) {
      const kernelModuleUrl = options.kernelModuleUrl()
      const state = session.value ? undefined : options.collaborationState()
      return openVsdxEditing(source ?? (await createVsdx(firstPage(options.locale?.()))), {
        signal,
        ...(kernelModuleUrl && { kernelModuleUrl }),
        ...(state && { state }),
      })
    },
    discard: (opened) => opened.session.dispose(),
    close() {
      release()
      release = () => {}
      session.value = document.value = undefined
      pages.value = []
    },
    show: bind,
    onLoaded: () => options.onLoaded(session.value!),
  })

  /** What has to be written before a step belongs to the one before. What is refused is no step. */
  const count = <Done>(change: () => Done) =>
    attempt(() => {
      ownSteps++
      try {
        return change()
      } catch (error) {
        ownSteps--
        throw error
      }
    })

  return {
    ...opening,
    session,
    document,
    pages,
    revision,
    canUndo: computed(() => history.value.canUndo),
    canRedo: computed(() => history.value.canRedo),
    run(actions, step) {
      const actorId = options.actorId()
      if (!actions.length) return undefined
      return count(() => session.value!.transact(actions, { ...step, source: 'user', ...(actorId && { actorId }) }))
    },
    undo: () => void count(() => session.value!.undo()),
    redo: () => void count(() => session.value!.redo()),
    ownSteps: () => ownSteps,
  }
}
