import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { FontResolver } from '@/text/fonts'
import type { VsdxPage } from '../../model'
import { drawPages } from './drawn-pages'

export interface DrawingPdfOptions {
  readonly title: string
  readonly fontResolver?: FontResolver
  readonly signal?: AbortSignal
}

/** A page for each page of the drawing, with text that can be searched, and their names as bookmarks. */
export async function exportDrawingAsPdf(
  pages: readonly VsdxPage[],
  { title, fontResolver, signal }: DrawingPdfOptions,
): Promise<Blob> {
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
    const drawn = await drawPages(pages, container, signal)
    const frames = drawn.map(({ svg, page: { width, height } }) => {
      const frame = document.createElement('div')
      Object.assign(frame.style, { position: 'relative', width: `${width}px`, height: `${height}px` })
      svg.replaceWith(frame)
      frame.append(svg)
      return frame
    })
    const abort = signal ? { signal } : {}
    const plan = await capturePages(frames, { title, ...abort })
    const bookmarks = drawn.map(({ page }, pageIndex) => ({ title: page.name, level: 1, pageIndex, x: 0, top: 0 }))
    const fonts = { fontResolver: createOfficeFontResolver(fontResolver) }
    const { blob } = await renderPagesToPdf(plan, { ...abort, ...fonts, bookmarks, drawText: drawTextAsImage })
    return blob
  } finally {
    container.remove()
  }
}
