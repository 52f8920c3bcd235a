import { shallowRef, type ShallowRef } from 'vue'
import type { PagePlan, PdfBookmark, PdfExportOptions, PdfExportResult } from '@/graphics/page-pdf'
import type { PageSource } from '@/graphics/page-pdf/view'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import { WordPrintCanvas } from '@/word/canvas'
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
  /** Called once all pages are laid out, and drawn if comments stand beside them. They go when it is done. */
  use(pages: PageSource, comments?: PrintedComments): Promise<void>
  fail(reason: unknown): void
}

/** Makes files of them. */
const loadPagePdf = fetchedAhead(() => import('@/graphics/page-pdf/view'))

/** What draws the pages of a job, whole: without a connection, a part that is missing would never be ready. */
export const loadPrintLayer = async () => (await Promise.all([import('./DocxPrintLayer.vue'), WordPrintCanvas()]))[0]

export interface DocxPrinting {
  readonly pageJob: Readonly<ShallowRef<PageJob | undefined>>
  finishPageJob(): void
  /** Opens the system's dialog once all pages are there. */
  print(): Promise<void>
  /** Pages as on the screen, with text that can be searched, and bookmarks for headings. */
  exportPdf(options?: PagePdfOptions): Promise<PdfExportResult>
}

export type PagePdfOptions = ExportOptions &
  Pick<PdfExportOptions, 'conformance' | 'requireOriginalFonts' | 'allowOriginalFontSynthesis'>

interface Place {
  readonly pageIndex: number
  /** Points from the page's top left corner. */
  readonly x: number
  readonly top: number
}

type PlaceOf = (blockId: string) => Place | undefined

/** Where the blocks of a document begin, as far as its pages were read. */
function createBlockPlaces(comments: PrintedComments | undefined) {
  const places = new Map<string, Place>()
  const points = (pixels: number) => Math.max(0, pixels * 0.75)
  return {
    placeOf: (blockId: string) => places.get(blockId),
    readPage(page: HTMLElement, pageIndex: number) {
      const { left, top } = page.getBoundingClientRect()
      for (const block of page.querySelectorAll<HTMLElement>('[data-word-block-id]')) {
        const id = block.dataset.wordBlockId!
        if (places.has(id)) continue
        const box = block.getBoundingClientRect()
        const place = { pageIndex, x: points(box.left - left), top: points(box.top - top) }
        places.set(id, comments?.moved(page, place) ?? place)
      }
    },
  }
}

function headingBookmarks(document: WordDocument, placeOf: PlaceOf): PdfBookmark[] {
  return documentOutline(document).flatMap(({ blockId, level, text, marker }) => {
    const place = placeOf(blockId)
    const title = [marker, text].filter(Boolean).join(' ').trim()
    return place && title ? [{ title, level: Math.min(9, level + 1), ...place }] : []
  })
}

/** The pages, with the bookmarks that links in the text lead to. */
function withBookmarks(plan: PagePlan, document: WordDocument, placeOf: PlaceOf): PagePlan {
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
    pages: PageSource,
    comments: PrintedComments | undefined,
    options: PagePdfOptions,
  ): Promise<PdfExportResult> {
    const { capturePages, exportPages } = await loadPagePdf()
    const { signal } = options
    const { placeOf, readPage } = createBlockPlaces(comments)
    const drawn = comments ? await pages.draw(0, pages.count) : []
    const layered = drawn.flatMap((page) => comments?.layerOf(page) ?? [])
    const layers = layered.length > 0 ? (await capturePages(layered, signal ? { signal } : {})).pages : []
    const layerOf = new Map(layers.map((layer, index) => [layered[index], layer]))
    const joined = (plan: PagePlan): PagePlan => ({
      ...plan,
      pages: plan.pages.map((page, index) => {
        const sheet = drawn[index]
        const layer = sheet && layerOf.get(comments?.layerOf(sheet))
        return layer ? comments!.joined(sheet, page, layer) : page
      }),
    })
    const result = await exportPages(comments ? [...drawn, ...comments.pages] : pages, {
      ...options,
      title: editor.editorFileName.value.replace(/\.[^.]+$/, ''),
      textBehind: 'data-word-tab-leader-text',
      textAbove: 'data-word-guide',
      linkTarget: (element) => element.getAttribute('data-word-hyperlink'),
      readPage,
      fontResolver: editor.exportFontResolver(),
      finish: (plan) => ({
        plan: withBookmarks(joined(plan), document, placeOf),
        bookmarks: headingBookmarks(document, placeOf),
      }),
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
        await loadPrintLayer()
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
      await loadPrintLayer()
      const { document } = await editor.controller.capturePrintDocument(options.signal)
      assertCurrent()
      return new Promise<PdfExportResult>((resolve, fail) => {
        const use: PageJob['use'] = async (pages, comments) => {
          const result = await makePdf(document, pages, comments, options)
          assertCurrent()
          resolve(result)
        }
        const job: PageJob = { document, isForPaper: false, comments: shownComments(document), use, fail }
        pageJob.value = job
        // The pages go, and tell so, also while they are still laid out.
        options.signal?.addEventListener('abort', () => pageJob.value === job && (pageJob.value = undefined))
      })
    },
  }
}
