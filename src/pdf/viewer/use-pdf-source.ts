import { ref, shallowRef } from 'vue'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { FontResolver } from '@/text/fonts'
import type { PdfOutlineEntry } from '../document/outline'
import { openPdfDocument, type PdfSource, type PdfViewerDocument } from '../document/open-document'
import { createPdfScriptExecutor } from '../scripts/executor'
import type { PageSize } from './page-size'

/** So many pages before and behind the one that is read are followed through an edit. */
const FOLLOWED = 40

export interface PdfSourceOptions {
  readonly workerSrc?: () => string | undefined
  /** Whether new bytes may take the place of the document. */
  readonly editable?: () => boolean
  /** For text that scripts write into forms, and fonts that files only name. */
  readonly fontResolver?: () => FontResolver | undefined
  /** The page that is read, from 1. */
  readonly activePage?: () => number
  /** What an edited document needs to be shown. Until then the one before stays on the screen. */
  readonly prepare?: (document: PdfViewerDocument) => Promise<unknown>
  onLoaded(document: PdfViewerDocument, isEdit: boolean): void
  onError(error: unknown): void
}

const executeScripts = createPdfScriptExecutor()

const pdfEditError = (code: string, message: string) => Object.assign(new Error(message), { name: 'PdfAiError', code })

/** The open document of a viewer. The latest load wins. */
export function usePdfSource({
  workerSrc,
  editable,
  fontResolver,
  activePage = () => 1,
  prepare,
  onLoaded,
  onError,
}: PdfSourceOptions) {
  const pdf = shallowRef<PdfViewerDocument>()
  const outline = shallowRef<readonly PdfOutlineEntry[]>([])
  /** Points of each page; pages not measured yet count as the first. */
  const sizes = shallowRef<readonly PageSize[]>([])
  /** Of each page, its own through all edits, wherever it moves; other files have others. */
  const pageKeys = shallowRef<readonly number[]>([])
  let lastKey = 0
  const loading = ref(true)
  const progress = ref<number>()
  const error = shallowRef<unknown>()
  /** How many bytes the file had before all edits. */
  let firstSize = 0
  /** Rises by one with each edit; 0 for a file as it was opened. */
  const revision = ref(0)
  const dirty = ref(false)
  /** The file wants a password; "wrong" after one that didn't help. */
  const passwordWanted = ref<'first' | 'wrong'>()
  let running: AbortController | undefined
  let isDisposed = false

  async function load(source: PdfSource, password?: string): Promise<void> {
    try {
      await open(source, password)
    } catch (failure) {
      if ((failure as Error).name === 'AbortError') return
      if ((failure as Error).name === 'PasswordException') {
        passwordWanted.value = password === undefined ? 'first' : 'wrong'
        return
      }
      error.value = failure
      onError(failure)
    }
  }

  /** Shows the edited file. The document stays as it is when anything is wrong with the new bytes. */
  async function applyPdfBytes(
    bytes: Uint8Array,
    { baseRevision, signal }: { readonly baseRevision: number; readonly signal?: AbortSignal },
  ): Promise<PdfViewerDocument> {
    throwIfEditorTaskAborted(signal)
    const before = pdf.value
    const check = () => {
      if (!editable?.()) throw pdfEditError('ReadOnly', 'PDF editing is disabled.')
      if (pdf.value !== before || revision.value !== baseRevision) {
        throw pdfEditError('RevisionConflict', 'PDF changed while preparing the edit.')
      }
    }
    check()
    return open(bytes, before?.password, { check, revision: baseRevision + 1, ...(signal && { signal }) })
  }

  async function open(
    source: PdfSource,
    password?: string,
    edit?: { readonly check: () => void; readonly revision: number; readonly signal?: AbortSignal },
  ): Promise<PdfViewerDocument> {
    if (isDisposed) throw new DOMException('PDF viewer is disposed', 'AbortError')
    running?.abort()
    const run = new AbortController()
    running = run
    loading.value = true
    progress.value = undefined
    error.value = undefined
    const isCurrent = () => running === run && !isDisposed
    const superseded = () => new DOMException('PDF load was superseded by a newer document.', 'AbortError')
    let opened: PdfViewerDocument | undefined
    try {
      opened = await openPdfDocument(source, {
        signal: edit?.signal ? AbortSignal.any([run.signal, edit.signal]) : run.signal,
        ...(workerSrc?.() && { workerSrc: workerSrc()! }),
        ...(password !== undefined && { password }),
        ...(fontResolver?.() && { fontResolver: fontResolver()! }),
        onProgress(loaded, total) {
          if (isCurrent()) progress.value = total ? Math.round((loaded / total) * 100) : undefined
        },
      })
      if (!isCurrent()) throw superseded()
      const first = await opened.getPageProxy(1)
      const { width, height } = first.getViewport({ scale: 1 })
      const current = opened
      current.runScripts = async () => {
        const { prepareScriptedPdfPreview } = await import('../scripts/preview')
        const { proxy, password: known } = current
        const resolver = fontResolver?.()
        return prepareScriptedPdfPreview(proxy, executeScripts, {
          ...(known !== undefined && { password: known }),
          ...(resolver && { fontResolver: resolver }),
        })
      }
      const keys = await keysFor(opened, edit && pdf.value)
      const size = edit ? firstSize : (await opened.proxy.getDownloadInfo()).length
      if (edit) await prepare?.(opened)
      if (!isCurrent()) throw superseded()
      edit?.check()
      const before = pdf.value
      // After an edit most pages are as large as they were.
      const known = edit ? sizes.value.slice(1) : []
      const others = Array.from({ length: opened.pageCount - 1 }, (_, index) => known[index] ?? { width, height })
      sizes.value = [{ width, height }, ...others]
      pageKeys.value = keys
      // After an edit nearly all bookmarks are as they were.
      if (!edit) outline.value = []
      passwordWanted.value = undefined
      revision.value = edit?.revision ?? 0
      dirty.value = edit !== undefined
      firstSize = size
      pdf.value = current
      void before?.destroy()
      void measure(current)
      current.getOutline().then(
        (entries) => pdf.value === current && (outline.value = entries),
        () => pdf.value === current && (outline.value = []),
      )
      onLoaded(current, edit !== undefined)
      return current
    } catch (failure) {
      if (opened && pdf.value !== opened) void opened.destroy()
      throw failure
    } finally {
      if (isCurrent()) loading.value = false
    }
  }

  /** An edit leaves pages their objects in the file, also where it moves them. */
  async function keysFor(opened: PdfViewerDocument, before: PdfViewerDocument | undefined): Promise<number[]> {
    const keys = Array.from({ length: opened.pageCount }, (_, index) => (before && pageKeys.value[index]) ?? ++lastKey)
    if (!before) return keys
    const first = Math.max(1, activePage() - FOLLOWED)
    const objectsOf = (pdf: PdfViewerDocument) => {
      const count = Math.max(0, Math.min(pdf.pageCount, first + 2 * FOLLOWED) - first + 1)
      const objectOf = async (page: number) => (await pdf.getPageProxy(page).catch(() => undefined))?.ref?.num
      return Promise.all(Array.from({ length: count }, (_, index) => objectOf(first + index)))
    }
    const [objects, objectsBefore] = await Promise.all([objectsOf(opened), objectsOf(before)])
    const known = new Map(objectsBefore.map((object, index) => [object, pageKeys.value[first - 1 + index]]))
    known.delete(undefined)
    for (const [index, object] of objects.entries()) {
      keys[first - 1 + index] = known.get(object) ?? ++lastKey
      known.delete(object)
    }
    return keys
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

  /** The file as others get it: what was written and taken back since it was opened isn't in it. */
  async function forOthers(bytes: Uint8Array): Promise<Uint8Array> {
    if (revision.value === 0 || bytes.length <= firstSize) return bytes
    const { joinPdfRevisions } = await import('../editing/operations')
    const { password } = pdf.value ?? {}
    return joinPdfRevisions(bytes, firstSize, password === undefined ? {} : { password })
  }

  return {
    forOthers,
    pdf,
    outline,
    sizes,
    pageKeys,
    loading,
    progress,
    error,
    passwordWanted,
    revision,
    dirty,
    load,
    applyPdfBytes,
    /** The file was saved as it is now. */
    markSaved: () => (dirty.value = false),
    dispose() {
      isDisposed = true
      running?.abort()
      void pdf.value?.destroy()
      pdf.value = undefined
    },
  }
}
