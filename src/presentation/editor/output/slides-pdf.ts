/*
 * Draws the slides that aren't hidden into an off-screen container, batch by batch, while the page
 * exporter asks for them and makes the PDF. The page code and the fonts load first, and the abort
 * signal is checked after them, so an export cancelled meanwhile adds nothing to the document. The
 * container belongs to one export and is removed whether that succeeds or fails.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { PdfExportResult } from '@/graphics/page-pdf'
import type { FontResolver } from '@/text/fonts'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import { type PptxDocument, slideTitle } from '../../model'
import type { PartCache } from '../../render'
import { drawSlides } from './drawn-slides'

export interface SlidesPdfOptions extends ExportOptions {
  readonly title: string
  readonly fontResolver?: FontResolver
}

const AT_ONCE = 4
const loadPagePdf = fetchedAhead(() => import('@/graphics/page-pdf/view'))

/** A page for each slide, with text that can be searched, and titles as bookmarks. */
export async function exportSlidesAsPdf(
  deck: PptxDocument,
  parts: PartCache,
  { fontResolver, ...options }: SlidesPdfOptions,
): Promise<PdfExportResult> {
  const [{ exportPages }, { createOfficeFontResolver }] = await Promise.all([
    loadPagePdf(),
    import('@/text/fonts/view'),
  ])
  throwIfEditorTaskAborted(options.signal)
  const container = document.createElement('div')
  Object.assign(container.style, { position: 'fixed', left: '-100000px', top: '0' })
  document.body.append(container)
  const shown = deck.slides.filter(({ hidden }) => !hidden)
  // Pages are counted without hidden slides: if the second of three is hidden, the third gets
  // pageIndex 1. A slide with neither title nor name has no bookmark.
  const bookmarks = shown.flatMap((slide, pageIndex) => {
    const name = slideTitle(slide) || slide.name
    return name ? [{ title: name, level: 1, pageIndex, x: 0, top: 0 }] : []
  })
  // Empties the container first, so slides of an earlier batch don't pile up in it.
  const draw = (first: number, end: number) => {
    container.replaceChildren()
    return drawSlides(deck, parts, container, shown.slice(first, end))
  }
  try {
    return await exportPages(
      { count: shown.length, atOnce: AT_ONCE, draw },
      { ...options, fontResolver: createOfficeFontResolver(fontResolver), finish: () => ({ bookmarks }) },
    )
  } finally {
    container.remove()
  }
}
