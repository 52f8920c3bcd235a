import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { PdfExportResult } from '@/graphics/page-pdf'
import type { FontResolver } from '@/text/fonts'
import { paragraphText, type PptxDocument, type PptxSlide } from '../../model'
import type { PartCache } from '../../render'
import { drawSlides } from './drawn-slides'

export interface SlidesPdfOptions {
  readonly title: string
  readonly fontResolver?: FontResolver
  readonly signal?: AbortSignal
}

const titleOf = ({ elements, name }: PptxSlide) => {
  const title = elements.find((one) => one.type === 'text' && /^(?:title|ctrTitle)$/.test(one.placeholder?.type ?? ''))
  return (title?.type === 'text' ? title.paragraphs.map(paragraphText).join(' ') : '').trim() || name || ''
}

/** A page for each slide, with text that can be searched, and titles as bookmarks. */
export async function exportSlidesAsPdf(
  deck: PptxDocument,
  parts: PartCache,
  { title, fontResolver, signal }: SlidesPdfOptions,
): Promise<PdfExportResult> {
  const [{ capturePages, drawTextAsImage }, { renderPagesToPdf }, { createOfficeFontResolver }] = await Promise.all([
    import('@/graphics/page-pdf/view'),
    import('@/graphics/page-pdf'),
    import('@/text/fonts/view'),
  ])
  throwIfEditorTaskAborted(signal)
  const container = document.createElement('div')
  Object.assign(container.style, { position: 'fixed', left: '-100000px', top: '0' })
  document.body.append(container)
  try {
    const pages = await drawSlides(deck, parts, container)
    const abort = signal ? { signal } : {}
    const plan = await capturePages(pages, { title, ...abort })
    const bookmarks = deck.slides
      .filter(({ hidden }) => !hidden)
      .flatMap((slide, pageIndex) => {
        const name = titleOf(slide)
        return name ? [{ title: name, level: 1, pageIndex, x: 0, top: 0 }] : []
      })
    const fonts = { fontResolver: createOfficeFontResolver(fontResolver) }
    return await renderPagesToPdf(plan, { ...abort, ...fonts, bookmarks, drawText: drawTextAsImage })
  } finally {
    container.remove()
  }
}
