import { nextTick, onScopeDispose, type Ref, shallowRef, type ShallowRef, watch } from 'vue'
import type { WordDocument } from '@/word/model'
import { currentFontEpoch, type LayoutPage, type PaginationOptions, WordPaginator } from '@/word/layout'
import type { CanvasPorts } from '../canvas-props'

export interface Pagination {
  /** Replaced as a whole, never changed. Pages that stay as they are stay the same objects. */
  readonly bodyPages: Readonly<ShallowRef<readonly LayoutPage[]>>
  /** False until all pages of a long document were there for the first time. */
  readonly isComplete: Readonly<ShallowRef<boolean>>
  /** Whose pages they are: the document may have gone on since. */
  shownDocument(): WordDocument | undefined
  /** A page as it would be in another document: this one after some change. */
  previewPage(document: WordDocument, index: number): LayoutPage | undefined
  /** Whether all pages are those of the current document, as it is shown now. */
  isUpToDate(): boolean
  /** The same. Fails when layout did. */
  isSettled(): boolean
}

/** Milliseconds between the partial results of a long document. */
const PARTIAL_RESULTS = 100
/** What is laid out in so many milliseconds appears whole, with its true number of pages. */
const SHORT_DOCUMENT = 50

/** New pages, then those shown before that they don't reach yet. */
export const mergePartialPages = (
  partial: readonly LayoutPage[],
  shown: readonly LayoutPage[],
): readonly LayoutPage[] => (partial.length < shown.length ? [...partial, ...shown.slice(partial.length)] : partial)

/**
 * Keeps the pages of a canvas up to date with its document. A change is laid out at once as far as it goes within one
 * step of the paginator, which covers typing; the rest follows in slices that let other work through.
 */
export function usePagination(
  { props, emit }: Pick<CanvasPorts, 'props' | 'emit'>,
  /** Another record when layout must begin anew. */
  options: Readonly<Ref<PaginationOptions>>,
  /** The document as a view of its tracked changes has it. */
  seen: (document: WordDocument) => WordDocument,
): Pagination {
  const paginator = new WordPaginator()
  const bodyPages = shallowRef<readonly LayoutPage[]>([])
  const isComplete = shallowRef(false)
  let running: AbortController | undefined
  let settled: WordDocument | undefined
  let shown: WordDocument | undefined
  let failure: unknown
  /** What the last pages were measured with. */
  let fonts: symbol | undefined

  function settle(document: WordDocument, pages: readonly LayoutPage[]) {
    shown = document
    bodyPages.value = pages
    isComplete.value = true
    settled = document
    // Listeners may change properties, which must not happen while this component takes new ones.
    void nextTick(() => {
      if (props.document !== document) return
      emit('layoutChange', { document, pages })
      emit('paginationSettled', document.revision)
    })
  }

  async function run(document: WordDocument) {
    const control = new AbortController()
    running = control
    const before = bodyPages.value
    let showsAgainAt = -Infinity
    const showPart = (partial: readonly LayoutPage[]) => {
      const begun = performance.now()
      if (control.signal.aborted || partial.length === 0 || begun < showsAgainAt) return
      shown = document
      bodyPages.value = mergePartialPages(partial, before)
      // Thousands of pages take long to place: most of the time belongs to layout, and to people.
      showsAgainAt = begun + PARTIAL_RESULTS
      void nextTick(() => (showsAgainAt = begun + Math.max(PARTIAL_RESULTS, 20 * (performance.now() - begun))))
    }
    try {
      const pages = await paginator.paginateAsync(seen(document), options.value, {
        signal: control.signal,
        // Before the first pages, the page shows what stands around them.
        ...(before.length > 0 ? { immediate: true } : { firstSlice: SHORT_DOCUMENT }),
        onProgress: showPart,
      })
      if (!control.signal.aborted) settle(document, pages)
    } catch (error) {
      if (!control.signal.aborted) failure = error
      if (!control.signal.aborted && !(error instanceof DOMException && error.name === 'AbortError')) throw error
    } finally {
      if (running === control) running = undefined
    }
  }

  function paginate() {
    const { document } = props
    running?.abort()
    running = undefined
    failure = undefined
    fonts = currentFontEpoch()
    if (!document) {
      bodyPages.value = []
      return
    }
    void run(document)
  }

  watch([() => props.document, options], paginate, { immediate: true })
  // The paginator measures again by itself; somebody has to ask it to.
  const onFonts = () =>
    setTimeout(() => {
      if (fonts !== currentFontEpoch()) paginate()
    })
  document.fonts.addEventListener('loadingdone', onFonts)
  onScopeDispose(() => {
    document.fonts.removeEventListener('loadingdone', onFonts)
    running?.abort()
    paginator.dispose()
  })

  const isUpToDate = () => isComplete.value && !running && settled === props.document
  return {
    bodyPages,
    isComplete,
    shownDocument: () => shown,
    previewPage: (document, index) => paginator.preview(seen(document), options.value, index + 1)[index],
    isUpToDate,
    isSettled() {
      if (failure !== undefined) throw failure
      return isUpToDate()
    },
  }
}
