import { shallowRef, type ShallowRef } from 'vue'
import type { PagePlan, PdfBookmark, PdfExportOptions, PdfExportResult } from '@/graphics/page-pdf'
import { collectBookmarkTargets, type WordComment, type WordDocument, WordEditorError } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { documentOutline } from '../navigation/outline'
import type { PrintedComments } from './printed-comments'

/** Pages that are made beside the editor, for paper or for a file. */
export interface PageJob {
  readonly document: WordDocument
  readonly isForPaper: boolean
  /** Those that are printed along. */
  readonly comments: readonly WordComment[]
  /** Called once all pages are there. They go when it is done. */
  use(pages: readonly HTMLElement[], comments: PrintedComments): Promise<void>
  fail(reason: unknown): void
}

export interface DocxPrinting {
  readonly pageJob: Readonly<ShallowRef<PageJob | undefined>>
  finishPageJob(): void
  /** Opens the system's dialog once all pages are there. */
  print(): Promise<void>
  /** Pages as on the screen, with text that can be searched, and bookmarks for headings. */
  exportPdf(options?: PagePdfOptions): Promise<PdfExportResult>
}

export type PagePdfOptions = Pick<
  PdfExportOptions,
  'signal' | 'conformance' | 'requireOriginalFonts' | 'allowOriginalFontSynthesis'
>

interface Place {
  readonly pageIndex: number
  /** Points from the page's top left corner. */
  readonly x: number
  readonly top: number
}

/** Where the blocks of a document begin on its pages. */
function blockPlaces(pages: readonly HTMLElement[]): (blockId: string) => Place | undefined {
  const first = new Map<string, readonly [HTMLElement, number]>()
  for (const [pageIndex, page] of pages.entries()) {
    for (const block of page.querySelectorAll<HTMLElement>('[data-word-block-id]')) {
      const id = block.dataset.wordBlockId!
      if (!first.has(id)) first.set(id, [block, pageIndex])
    }
  }
  return (blockId) => {
    const [block, pageIndex = 0] = first.get(blockId) ?? []
    if (!block) return undefined
    const [page, box] = [pages[pageIndex]!.getBoundingClientRect(), block.getBoundingClientRect()]
    const points = (pixels: number) => Math.max(0, pixels * 0.75)
    return { pageIndex, x: points(box.left - page.left), top: points(box.top - page.top) }
  }
}

function headingBookmarks(document: WordDocument, placeOf: ReturnType<typeof blockPlaces>): PdfBookmark[] {
  return documentOutline(document).flatMap(({ blockId, level, text, marker }) => {
    const place = placeOf(blockId)
    const title = [marker, text].filter(Boolean).join(' ').trim()
    return place && title ? [{ title, level: Math.min(9, level + 1), ...place }] : []
  })
}

/** The pages, with the bookmarks that links in the text lead to. */
function withBookmarks(plan: PagePlan, document: WordDocument, placeOf: ReturnType<typeof blockPlaces>): PagePlan {
  const wanted = new Set(plan.pages.flatMap(({ links = [] }) => links.map(({ target }) => target)))
  if (![...wanted].some((target) => target.startsWith('#'))) return plan
  const found = collectBookmarkTargets(document).flatMap(({ name, blockId }) => {
    const place = wanted.has(`#${name}`) ? placeOf(blockId) : undefined
    return place ? [{ name, ...place }] : []
  })
  if (wanted.has('#_top')) found.push({ name: '_top', pageIndex: 0, x: 0, top: 0 })
  const pages = plan.pages.map((page, index) => ({
    ...page,
    places: found.filter(({ pageIndex }) => pageIndex === index).map(({ name, x, top }) => ({ name, x, top })),
  }))
  return { ...plan, pages }
}

export function useDocxPrinting(
  editor: Pick<
    DocxEditorController,
    | 'exportFontResolver'
    | 'controller'
    | 'reportFailure'
    | 'captureDocumentOperation'
    | 'editorFileName'
    | 'showClipboardStatus'
    | 'handOverText'
    | 'revisionMarkup'
  >,
): DocxPrinting {
  const pageJob = shallowRef<PageJob>()
  const shownComments = ({ comments }: WordDocument) => {
    const { showComments, hiddenReviewers } = editor.revisionMarkup.value
    return showComments ? comments.filter(({ author }) => !hiddenReviewers.includes(author)) : []
  }

  async function makePdf(
    document: WordDocument,
    pages: readonly HTMLElement[],
    comments: PrintedComments,
    options: PagePdfOptions,
  ): Promise<PdfExportResult> {
    const [{ capturePages, drawTextAsImage }, { renderPagesToPdf }] = await Promise.all([
      import('@/graphics/page-pdf/view'),
      import('@/graphics/page-pdf'),
    ])
    const title = editor.editorFileName.value.replace(/\.[^.]+$/, '')
    const abort = options.signal ? { signal: options.signal } : {}
    const plan = await capturePages([...pages, ...comments.pages], {
      title,
      textBehind: 'data-word-tab-leader-text',
      textAbove: 'data-word-guide',
      linkTarget: (element) => element.getAttribute('data-word-hyperlink'),
      ...abort,
    })
    const layered = pages.flatMap((page) => comments.layerOf(page) ?? [])
    const drawn = layered.length > 0 ? (await capturePages(layered, abort)).pages : []
    const layers = new Map(drawn.map((layer, index) => [layered[index], layer]))
    const captured = {
      ...plan,
      pages: plan.pages.map((page, index) => {
        const layer = pages[index] && layers.get(comments.layerOf(pages[index]))
        return layer ? comments.joined(pages[index]!, page, layer) : page
      }),
    }
    const findPlace = blockPlaces(pages)
    const placeOf = (blockId: string) => {
      const place = findPlace(blockId)
      return place && comments.moved(pages[place.pageIndex], place)
    }
    const result = await renderPagesToPdf(withBookmarks(captured, document, placeOf), {
      ...options,
      fontResolver: editor.exportFontResolver(),
      bookmarks: headingBookmarks(document, placeOf),
      drawText: drawTextAsImage,
    })
    // Fonts that stand in for others do so on the screen too; lost characters are another matter.
    const losses = new Set(result.diagnostics.filter(({ kind }) => kind === 'text').map(({ message }) => message))
    if (losses.size > 0) editor.showClipboardStatus([...losses].slice(0, 3).join('\n'), 'warning')
    return result
  }

  return {
    pageJob,
    finishPageJob: () => (pageJob.value = undefined),
    async print() {
      if (pageJob.value) return
      editor.handOverText()
      const isCurrent = editor.captureDocumentOperation()
      const fail = (reason: unknown) => isCurrent() && editor.reportFailure(reason)
      try {
        const { document } = await editor.controller.capturePrintDocument()
        if (!isCurrent()) return
        const comments = shownComments(document)
        pageJob.value = { document, isForPaper: true, comments, use: async () => window.print(), fail }
      } catch (error) {
        fail(error)
      }
    },
    async exportPdf(options = {}) {
      if (pageJob.value) throw new Error('The pages are being printed already.')
      const isCurrent = editor.captureDocumentOperation()
      // The pictures of a document that was closed or replaced are gone.
      const assertCurrent = () => {
        if (!isCurrent()) throw new WordEditorError('Aborted', 'PDF export was aborted.')
      }
      const { document } = await editor.controller.capturePrintDocument(options.signal)
      assertCurrent()
      return new Promise<PdfExportResult>((resolve, fail) => {
        const use: PageJob['use'] = async (pages, comments) => {
          const result = await makePdf(document, pages, comments, options)
          assertCurrent()
          resolve(result)
        }
        pageJob.value = { document, isForPaper: false, comments: shownComments(document), use, fail }
      })
    },
  }
}
