import { shallowRef, type ShallowRef } from 'vue'
import type { PdfBookmark } from '@/graphics/page-pdf'
import type { WordDocument } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { documentOutline } from '../navigation/outline'

/** Pages that are made beside the editor, for paper or for a file. */
export interface PageJob {
  readonly document: WordDocument
  readonly isForPaper: boolean
  /** Called once all pages are there. They go when it is done. */
  use(pages: readonly HTMLElement[]): Promise<void>
  fail(reason: unknown): void
}

export interface DocxPrinting {
  readonly pageJob: Readonly<ShallowRef<PageJob | undefined>>
  finishPageJob(): void
  /** Opens the system's dialog once all pages are there. */
  print(): Promise<void>
  /** Pages as on the screen, with text that can be searched, and bookmarks for headings. */
  exportPdf(options?: { readonly signal?: AbortSignal }): Promise<Blob>
}

/** Headings that stand on the pages, with where they do. */
function headingBookmarks(document: WordDocument, pages: readonly HTMLElement[]): PdfBookmark[] {
  return documentOutline(document).flatMap(({ blockId, level, text, marker }) => {
    const selector = `[data-word-block-id="${CSS.escape(blockId)}"]`
    const pageIndex = pages.findIndex((page) => page.querySelector(selector))
    const page = pages[pageIndex]
    const heading = page?.querySelector(selector)?.getBoundingClientRect()
    const title = [marker, text].filter(Boolean).join(' ').trim()
    if (!page || !heading || !title) return []
    const { left, top } = page.getBoundingClientRect()
    const place = { x: Math.max(0, (heading.left - left) * 0.75), top: Math.max(0, (heading.top - top) * 0.75) }
    return [{ title, level: Math.min(9, level + 1), pageIndex, ...place }]
  })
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
  >,
): DocxPrinting {
  const pageJob = shallowRef<PageJob>()

  async function makePdf(document: WordDocument, pages: readonly HTMLElement[], signal?: AbortSignal): Promise<Blob> {
    const [{ capturePages, drawTextAsImage }, { writePdf }] = await Promise.all([
      import('@/graphics/page-pdf/view'),
      import('@/graphics/page-pdf'),
    ])
    const title = editor.editorFileName.value.replace(/\.[^.]+$/, '')
    const abort = signal ? { signal } : {}
    const plan = await capturePages(pages, { title, textBehind: 'data-word-tab-leader-text', ...abort })
    const fontResolver = editor.exportFontResolver()
    const { blob, diagnostics } = await writePdf(plan, {
      ...abort,
      ...(fontResolver && { fontResolver }),
      bookmarks: headingBookmarks(document, pages),
      drawText: drawTextAsImage,
    })
    // Fonts that stand in for others do so on the screen too; lost characters are another matter.
    const losses = new Set(diagnostics.filter(({ kind }) => kind === 'text').map(({ message }) => message))
    if (losses.size > 0) editor.showClipboardStatus([...losses].slice(0, 3).join('\n'), 'warning')
    return blob
  }

  return {
    pageJob,
    finishPageJob: () => (pageJob.value = undefined),
    async print() {
      if (pageJob.value) return
      const isCurrent = editor.captureDocumentOperation()
      const fail = (reason: unknown) => isCurrent() && editor.reportFailure(reason)
      try {
        const { document } = await editor.controller.capturePrintDocument()
        if (isCurrent()) pageJob.value = { document, isForPaper: true, use: async () => window.print(), fail }
      } catch (error) {
        fail(error)
      }
    },
    async exportPdf({ signal } = {}) {
      if (pageJob.value) throw new Error('The pages are being printed already.')
      const { document } = await editor.controller.capturePrintDocument(signal)
      return new Promise<Blob>((resolve, fail) => {
        const use = async (pages: readonly HTMLElement[]) => resolve(await makePdf(document, pages, signal))
        pageJob.value = { document, isForPaper: false, use, fail }
      })
    },
  }
}
