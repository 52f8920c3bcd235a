import { fetchedAhead } from '@/ui/base'
import type { PagePlan, PlanPage } from '../plan'
import type { PdfExportOptions, PdfExportResult } from '../write/render-pages'
import { type CaptureOptions, capturePages, type PageSource } from './capture-pages'
import { drawTextAsImage } from './draw-text'
import { createPicturePacker, packPictures } from './packed-pictures'

const loadWriter = fetchedAhead(() => import('../write/render-pages'))

/** Reading a page takes about so much of the time that it costs in all. */
const READING = 0.7
const BETWEEN_TELLING_MS = 250

export interface PagesExportOptions
  extends
    Omit<CaptureOptions, 'onPage' | 'finishPage' | 'redrawPicture'>,
    Omit<PdfExportOptions, 'onPage' | 'drawText' | 'readPixels' | 'bookmarks'> {
  /** How many pages are done, as far as that can be said while each is read before the first is written. */
  readonly onPage?: (done: number, all: number) => void
  /** The last word on what was read, and bookmarks that lead into it. */
  readonly finish?: (plan: PagePlan) => { readonly plan?: PagePlan; readonly bookmarks?: PdfExportOptions['bookmarks'] }
}

/** Pages of the screen as a PDF file, with text that can be searched. All editors export by this. */
export async function exportPages(
  pages: readonly HTMLElement[] | PageSource,
  { onPage, finish, ...options }: PagesExportOptions,
): Promise<PdfExportResult> {
  const { renderPagesToPdf } = await loadWriter()
  let toldAt = -Infinity
  const tell = (from: number, share: number) => (done: number, all: number) => {
    // What shows it is drawn anew each time, which takes as long as a page.
    if (performance.now() - toldAt < BETWEEN_TELLING_MS) return
    onPage?.(Math.max(1, Math.round(from * all + share * done)), all)
    toldAt = performance.now()
  }
  const packer = createPicturePacker()
  try {
    const finishPage = (page: PlanPage) => packPictures(page, packer)
    const captured = await capturePages(pages, {
      ...options,
      onPage: tell(0, READING),
      redrawPicture: packer.redraw,
      finishPage,
    })
    const { plan = captured, bookmarks = [] } = finish?.(captured) ?? {}
    return await renderPagesToPdf(plan, {
      ...options,
      bookmarks,
      drawText: drawTextAsImage,
      readPixels: packer.pack,
      onPage: tell(READING, 1 - READING),
    })
  } finally {
    packer.dispose()
  }
}
