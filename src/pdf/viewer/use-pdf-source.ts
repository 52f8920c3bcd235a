import { ref, shallowRef } from 'vue'
import type { PdfOutlineEntry } from '../document/outline'
import { openPdfDocument, type PdfSource, type PdfViewerDocument } from '../document/open-document'
import type { PageSize } from './page-size'

export interface PdfSourceOptions {
  readonly workerSrc?: () => string | undefined
  onLoaded(document: PdfViewerDocument): void
  onError(error: unknown): void
}

/** The open document of a viewer. The latest load wins. */
export function usePdfSource({ workerSrc, onLoaded, onError }: PdfSourceOptions) {
  const pdf = shallowRef<PdfViewerDocument>()
  const outline = shallowRef<readonly PdfOutlineEntry[]>([])
  /** Points of each page; pages not measured yet count as the first. */
  const sizes = shallowRef<readonly PageSize[]>([])
  const loading = ref(true)
  const progress = ref<number>()
  const error = shallowRef<unknown>()
  /** The file wants a password; "wrong" after one that didn't help. */
  const passwordWanted = ref<'first' | 'wrong'>()
  let running: AbortController | undefined
  let isDisposed = false

  async function load(source: PdfSource, password?: string): Promise<void> {
    if (isDisposed) return
    running?.abort()
    const run = new AbortController()
    running = run
    loading.value = true
    progress.value = undefined
    error.value = undefined
    const isCurrent = () => running === run && !isDisposed
    try {
      const opened = await openPdfDocument(source, {
        signal: run.signal,
        ...(workerSrc?.() && { workerSrc: workerSrc()! }),
        ...(password !== undefined && { password }),
        onProgress(loaded, total) {
          if (isCurrent()) progress.value = total ? Math.round((loaded / total) * 100) : undefined
        },
      })
      if (!isCurrent()) return void opened.destroy()
      const first = await opened.getPageProxy(1)
      const { width, height } = first.getViewport({ scale: 1 })
      if (!isCurrent()) return void opened.destroy()
      const before = pdf.value
      sizes.value = Array.from({ length: opened.pageCount }, () => ({ width, height }))
      outline.value = []
      passwordWanted.value = undefined
      pdf.value = opened
      loading.value = false
      void before?.destroy()
      void measure(opened)
      opened.getOutline().then(
        (entries) => pdf.value === opened && (outline.value = entries),
        () => {},
      )
      onLoaded(opened)
    } catch (failure) {
      if (!isCurrent()) return
      loading.value = false
      if ((failure as Error).name === 'PasswordException') {
        passwordWanted.value = password === undefined ? 'first' : 'wrong'
        return
      }
      error.value = failure
      onError(failure)
    }
  }

  async function measure(opened: PdfViewerDocument): Promise<void> {
    const measured = [...sizes.value]
    for (let page = 2; page <= opened.pageCount; page++) {
      const proxy = await opened.getPageProxy(page).catch(() => undefined)
      if (pdf.value !== opened) return
      if (proxy) {
        const { width, height } = proxy.getViewport({ scale: 1 })
        measured[page - 1] = { width, height }
      }
      if (page === opened.pageCount || page % 200 === 0) sizes.value = [...measured]
    }
  }

  return {
    pdf,
    outline,
    sizes,
    loading,
    progress,
    error,
    passwordWanted,
    load,
    dispose() {
      isDisposed = true
      running?.abort()
      void pdf.value?.destroy()
      pdf.value = undefined
    },
  }
}
