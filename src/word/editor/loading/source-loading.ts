import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { type DownloadProgress, resolveDocumentSource } from '@/core/host'
import type { LoadOptions, WordEditorSnapshot } from '@/word/session'
import type { DocxSource } from '../editor-props'
import { asError } from '../writing/write-dispatch'

export interface LoadFlags {
  /** Hidden text stays as visible as it was. */
  readonly preserveHiddenText?: boolean
  /** The open document stays when this one can't be opened. The caller handles the failure. */
  readonly isBeside?: boolean
}

/** One load at a time: a further one takes its place, and whatever the earlier one still brings is dropped. */
export interface SourceLoading {
  /** True from the start until the first load ended. */
  readonly loading: Readonly<Ref<boolean>>
  /** The pages stay on screen while another source loads. */
  readonly retainingView: Readonly<Ref<boolean>>
  readonly preservingHiddenText: Readonly<Ref<boolean>>
  /** How much of an address has come, then how much was read, in percent. */
  readonly loadingProgress: Readonly<Ref<number>>
  readonly loadError: Readonly<ShallowRef<Error | undefined>>
  /** Null for a new document. */
  loadSource(source: DocxSource | null, options?: LoadOptions, flags?: LoadFlags): Promise<void>
  retryLoad(): Promise<void>
  /** The document as it is in its file; what was changed since is lost. */
  reload(): Promise<void>
  /** Gives up the load that runs. */
  retireLoad(): void
  /** Counts loads. */
  loadSequence(): number
  /** What the open document came from. */
  currentSource(): DocxSource | null | undefined
}

export interface SourceLoadingPorts {
  readonly loadView: (source: Exclude<DocxSource, string> | null, options: LoadOptions) => Promise<WordEditorSnapshot>
  readonly beforeLoad: () => void
  readonly commitLoaded: (snapshot: WordEditorSnapshot) => void
  readonly finishLoaded: (snapshot: WordEditorSnapshot) => void
  readonly preservesView: () => boolean
  /** Goes into every load; a caller's own options win. */
  readonly loadOptions: () => LoadOptions
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
}

const percent = (value: number) => Math.min(100, Math.max(0, value))

export function useDocxSourceLoading(ports: SourceLoadingPorts): SourceLoading {
  const loading = ref(true)
  const retainingView = ref(false)
  const preservingHiddenText = ref(false)
  const loadingProgress = ref(0)
  const loadError = shallowRef<Error>()
  let sequence = 0
  let running: AbortController | undefined
  let current: DocxSource | null | undefined
  let retry: (() => Promise<void>) | undefined

  async function loadSource(
    source: DocxSource | null,
    options: LoadOptions = {},
    flags: LoadFlags = {},
  ): Promise<void> {
    const { preserveHiddenText = false, isBeside = false } = flags
    const keepsOpen = isBeside && current !== undefined
    if (!keepsOpen) retry = () => loadSource(source, options, { preserveHiddenText })
    const request = ++sequence
    const isCurrent = () => request === sequence
    running?.abort()
    const abort = new AbortController()
    running = abort
    const signal = options.signal ? AbortSignal.any([abort.signal, options.signal]) : abort.signal
    retainingView.value = current !== undefined && (isBeside || ports.preservesView())
    preservingHiddenText.value = current !== undefined && preserveHiddenText
    loading.value = true
    loadingProgress.value = 0
    ports.beforeLoad()
    loadError.value = undefined
    try {
      const file = await resolveDocumentSource(source, {
        signal,
        onProgress(progress) {
          const { loaded, total } = progress
          if (isCurrent() && total) loadingProgress.value = percent((loaded / total) * 100)
          ports.onProgress(progress)
        },
      })
      const snapshot = await ports.loadView(file, {
        ...ports.loadOptions(),
        ...options,
        signal,
        onProcessingProgress(progress) {
          const { completed, total } = progress
          if (isCurrent() && total) loadingProgress.value = percent((completed / total) * 100)
          options.onProcessingProgress?.(progress)
        },
      })
      if (!isCurrent()) return
      current = source
      ports.commitLoaded(snapshot)
      ports.finishLoaded(snapshot)
    } catch (reason) {
      if (!isCurrent()) return
      const error = asError(reason)
      if (keepsOpen) throw error
      loadError.value = error
      ports.onError(error)
      if (isBeside) throw error
    } finally {
      if (running === abort) running = undefined
      if (isCurrent()) loading.value = false
    }
  }

  return {
    loading,
    retainingView,
    preservingHiddenText,
    loadingProgress,
    loadError,
    loadSource,
    retryLoad: async () => retry?.(),
    reload: async () => retry?.(),
    retireLoad() {
      sequence++
      running?.abort()
      running = undefined
    },
    loadSequence: () => sequence,
    currentSource: () => current,
  }
}
