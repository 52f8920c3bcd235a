import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { ComputedRef, Ref, ShallowRef } from 'vue'
import { createEditorTaskScope, editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import {
  announceStage,
  type DownloadProgress,
  type OpeningStage,
  type OpeningWatch,
  resolveDocumentSource,
} from '@/core/host'
import type { DocumentProps } from './document-props'

export interface OpenOptions {
  readonly signal?: AbortSignal
  /** Opened beside the document, which stays as it is when that fails. The caller then hears of the failure. */
  readonly isBeside?: boolean
  /** What was opened last is opened once more. */
  readonly isAgain?: boolean
  /** It is in no file yet, and counts as unsaved work. */
  readonly isUnsaved?: boolean
}

/** What is done while a document loads, and how much of that, in percent. */
interface Opening {
  readonly stage: OpeningStage
  readonly percent?: number
}

/** How the document of an editor opens, and what becomes of the changes that people make. */
export interface OpenDocument<Source, Options extends OpenOptions = OpenOptions> {
  isOpen(): boolean
  /** Whether what is open came as unsaved work. */
  cameUnsaved(): boolean
  readonly loading: Readonly<Ref<boolean>>
  readonly opening: Readonly<ShallowRef<Opening | undefined>>
  readonly openError: Readonly<ShallowRef<unknown>>
  /** Why the last change was refused; empty when there is nothing to say. */
  readonly message: Ref<string>
  /** False for readers and while nothing is open. */
  readonly isEditable: ComputedRef<boolean>
  /** Fails with the reason when the signal aborts; other failures are shown in the editor. Nothing opens a new document. */
  open(source: Source | undefined, options?: Options): Promise<void>
  retryOpen(): Promise<void>
  /** What was opened last, once more as it is in its file. */
  reload(): Promise<void>
  /** The file that the document was opened from; nothing for a new one. */
  openedFile(): Blob | undefined
  /** Lets go of the document: nothing is open any more. */
  destroy(): void
  /** Runs a change. Nothing when it was refused: the reason is then in `message`. */
  attempt<Done>(change: () => Done): Done | undefined
  /** Aborts when another document is opened. */
  signal(): AbortSignal | undefined
}

export interface OpenDocumentPorts<Source, Opened, Options extends OpenOptions = OpenOptions> {
  readonly isOpen: () => boolean
  readonly isReadOnly: () => boolean
  /** A document is wanted in place of what is open. */
  readonly onOpening?: (options: OpenOptions) => void
  /** Reads the file, or makes a new document. */
  readonly load: (
    source: Exclude<Source, string> | Blob | undefined,
    options: Options & OpeningWatch & { readonly signal: AbortSignal },
  ) => Promise<Opened>
  /** Nobody wants it any more. */
  readonly discard: (opened: Opened) => void
  /** Lets go of what is open. */
  readonly close: () => void
  /** Takes the place of what was open. */
  readonly show: (opened: Opened) => void
  readonly onLoaded: (options: OpenOptions) => void
  readonly describeFailure: (error: unknown) => string
  /** Before anything else is done with the document: what is being typed belongs into it. */
  readonly beforeChange?: () => void
  readonly onError: (error: Error) => void
  readonly onProgress?: (progress: DownloadProgress) => void
}

export const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))

const shownFailures = new WeakSet<Error>()

/** An editor tells the person of this failure. */
export const noteShown = (failure: Error): void => void shownFailures.add(failure)
export const wasShown = (failure: unknown): boolean => failure instanceof Error && shownFailures.has(failure)

/** Opens what the host gives, now and whenever it gives something else. Nothing opens a new document. */
export function openWhatIsGiven<Source>(
  document: Pick<OpenDocument<Source>, 'open'>,
  props: { readonly source?: Source | null | undefined } & Pick<DocumentProps, 'isUnsaved'>,
): void {
  const open = (given: Source | null | undefined) =>
    document.open(given ?? undefined, { isUnsaved: !!given && props.isUnsaved === true })
  watch(() => props.source, open, { immediate: true })
}

export function useOpenDocument<Source, Opened, Options extends OpenOptions = OpenOptions>(
  ports: OpenDocumentPorts<Source, Opened, Options>,
): OpenDocument<Source, Options> {
  const loading = ref(false)
  const opening = shallowRef<Opening>()
  const openError = shallowRef<unknown>()
  const message = ref('')
  const tasks = createEditorTaskScope()
  let openedFile: Blob | undefined
  let cameUnsaved = false
  let last: { readonly source: Source | undefined; readonly options: Options } | undefined

  async function open(source: Source | undefined, options = {} as Options) {
    const { signal, isBeside = false } = options
    throwIfEditorTaskAborted(signal)
    const task = tasks.begin()
    const keepsOpen = isBeside && ports.isOpen()
    if (!keepsOpen) last = { source, options }
    ports.onOpening?.(options)
    loading.value = true
    message.value = ''
    if (!keepsOpen) openError.value = undefined
    const either = signal ? AbortSignal.any([task, signal]) : task
    const show = (now: Opening) => void (task.aborted || (opening.value = now))
    const onStage: OpeningWatch['onStage'] = (stage, percent) =>
      show({ stage, ...(percent !== undefined && { percent: Math.round(percent) }) })
    const onProgress = (progress: DownloadProgress) => {
      if (task.aborted) return
      const { loaded, total } = progress
      const percent = total ? Math.min(100, Math.round((100 * loaded) / total)) : undefined
      show({ stage: 'downloading', ...(percent !== undefined && { percent }) })
      ports.onProgress?.(progress)
    }
    try {
      const watch = { ...options, signal: either, onStage, onProgress }
      const file = source === undefined ? undefined : await resolveDocumentSource(source, watch)
      // Whoever reads bytes may take them away.
      const kept = file instanceof ArrayBuffer || ArrayBuffer.isView(file) ? new Blob([file as BlobPart]) : file
      const opened = await ports.load(file as Exclude<Source, string> | Blob | undefined, watch)
      if (!either.aborted && opening.value) await announceStage('rendering', onStage)
      if (either.aborted) {
        ports.discard(opened)
        throw editorTaskAbortError(either)
      }
      openError.value = undefined
      openedFile = kept instanceof Blob ? kept : undefined
      cameUnsaved = options.isUnsaved === true
      ports.show(opened)
      ports.onLoaded(options)
    } catch (error) {
      if (signal?.aborted) throw error
      // A newer document is on its way.
      if (task.aborted) return
      if (keepsOpen) throw error
      openError.value = error
      ports.onError(asError(error))
      if (isBeside) throw error
    } finally {
      if (tasks.signal === task) {
        loading.value = false
        opening.value = undefined
      }
    }
  }
  const destroy = () => {
    tasks.dispose()
    loading.value = false
    openedFile = undefined
    ports.close()
  }
  onScopeDispose(destroy)

  const again = async () => {
    if (!last) return
    const { signal: _, isBeside: __, ...options } = last.options
    await open(last.source, { ...(options as Options), isAgain: true })
  }
  return {
    isOpen: ports.isOpen,
    cameUnsaved: () => cameUnsaved,
    loading,
    opening,
    openError,
    message,
    isEditable: computed(() => ports.isOpen() && !ports.isReadOnly()),
    open,
    retryOpen: again,
    reload: again,
    openedFile: () => openedFile,
    destroy,
    attempt(change) {
      if (!ports.isOpen() || ports.isReadOnly()) return undefined
      ports.beforeChange?.()
      try {
        const done = change()
        message.value = ''
        return done
      } catch (error) {
        const failure = asError(error)
        message.value = ports.describeFailure(error)
        if (message.value) noteShown(failure)
        ports.onError(failure)
        return undefined
      }
    },
    signal: () => tasks.signal,
  }
}
