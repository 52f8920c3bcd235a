import { ref, shallowReactive, shallowRef } from 'vue'
import { assertOfdPermission } from '../actions/policy'
import { OFD_EXPORT_MIME_TYPES } from '../export/export'
import { loadOfdSource, type OfdSource } from '../package/source'
import type { OfdDocument, OfdPage, OfdPageInfo } from '../render/document'
import { OfdRendering } from '../render/rendering'

type OpenPages = Pick<OfdRendering, 'overview' | 'page' | 'pageText' | 'whole' | 'close'>
/** Draws a whole document at once. */
export type OfdPreview = (source: Blob, options: { signal: AbortSignal }) => OfdDocument | Promise<OfdDocument>

const drawnPages = (document: OfdDocument): OpenPages => ({
  overview: () => document,
  page: (index) => document.pages[index]!,
  pageText: (index) => document.pages[index]!,
  whole: () => Promise.resolve(document),
  close() {},
})

export interface OfdSourceOptions {
  /** The host's own way to draw documents. */
  preview(): OfdPreview | undefined
  respectsPermissions(): boolean
  onLoaded(document: OfdDocument<OfdPageInfo>): void
  onError(error: unknown): void
}

/** Drawn pages that nobody shows stay for a while, because people scroll back. */
const mostIdlePages = 24

/** The open document of a viewer. The latest load wins; pages are drawn one at a time while something shows them. */
export function useOfdSource({ preview, respectsPermissions, onLoaded, onError }: OfdSourceOptions) {
  const overview = shallowRef<OfdDocument<OfdPageInfo>>()
  const loading = ref(true)
  const error = shallowRef<unknown>()
  const pages = shallowReactive(new Map<number, OfdPage>())
  const wanted = new Map<number, number>()
  let bytes: Uint8Array | undefined
  let rendering: OpenPages | undefined
  let running: AbortController | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function close() {
    running?.abort()
    clearTimeout(timer)
    timer = undefined
    rendering?.close()
    rendering = overview.value = bytes = undefined
    pages.clear()
  }

  async function load(source: OfdSource): Promise<void> {
    close()
    const { signal } = (running = new AbortController())
    loading.value = true
    error.value = undefined
    let opened: OpenPages | undefined
    try {
      const read = await loadOfdSource(source, { signal })
      const draw = preview()
      opened = draw
        ? drawnPages(await draw(new Blob([read as BlobPart], { type: OFD_EXPORT_MIME_TYPES.ofd }), { signal }))
        : await OfdRendering.open(read, { signal })
      const document = opened.overview()
      if (respectsPermissions()) for (const { policy } of document.documents) assertOfdPermission(policy, 'read')
      if (signal.aborted) return opened.close()
      ;[bytes, rendering, overview.value, loading.value] = [read, opened, document, false]
      schedule()
      onLoaded(document)
    } catch (failure) {
      if (opened !== rendering) opened?.close()
      if (signal.aborted) return
      loading.value = false
      error.value = failure
      onError(failure)
    }
  }

  function draw(index: number): OfdPage {
    const known = pages.get(index)
    if (known) return known
    const page = rendering!.page(index)
    pages.set(index, page)
    const idle = [...pages.keys()].filter((other) => !wanted.has(other) && other !== index)
    for (const other of idle.slice(0, Math.max(0, idle.length - mostIdlePages))) pages.delete(other)
    return page
  }

  /** A page a time, so that scrolling stays smooth. */
  function schedule() {
    timer ??= setTimeout(() => {
      timer = undefined
      const next = [...wanted.keys()].findLast((index) => !pages.has(index))
      if (next === undefined || !rendering) return
      try {
        draw(next)
        // Notes come up as pages are read.
        const { diagnostics } = rendering.overview()
        if (diagnostics.length !== overview.value!.diagnostics.length)
          overview.value = { ...overview.value!, diagnostics }
      } catch (failure) {
        wanted.delete(next)
        onError(failure)
      }
      schedule()
    })
  }

  return {
    overview,
    loading,
    error,
    pages,
    load,
    dispose: close,
    /** Stops when another document is loaded. */
    signal: () => running?.signal,
    bytes: () => bytes,
    /** Draws the page at once where it isn't there yet. */
    page: draw,
    pageText: (index: number) => pages.get(index) ?? rendering!.pageText(index),
    whole: (signal?: AbortSignal) => rendering!.whole(signal),
    /** Something shows the page, until it lets go of it. */
    need(index: number): () => void {
      wanted.set(index, (wanted.get(index) ?? 0) + 1)
      schedule()
      return () => {
        const count = (wanted.get(index) ?? 1) - 1
        if (count) wanted.set(index, count)
        else wanted.delete(index)
      }
    },
  }
}

export type OfdOpenSource = ReturnType<typeof useOfdSource>
