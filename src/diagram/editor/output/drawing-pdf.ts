/*
 * Turns the foreground pages of a drawing into one PDF blob. `exportPages` calls `draw` with
 * ranges of pages; the pages are drawn in a container far off screen, and each SVG is put in a
 * frame with link areas over it. Frame ids and link targets both come from `placeOf`, which is how
 * a link finds another page of the drawing.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { FontResolver } from '@/text/fonts'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import { boxOf, type VsdxPage, withMembers } from '../../model'
import { drawPages } from './drawn-pages'

export interface DrawingPdfOptions extends ExportOptions {
  readonly title: string
  readonly fontResolver?: FontResolver
}

const loadPagePdf = fetchedAhead(() => import('@/graphics/page-pdf/view'))

const placeOf = (pageId: number) => `drawing-page-${pageId}`

/** Areas over shapes that lead elsewhere. */
const linksOn = ({ elements }: VsdxPage): readonly HTMLAnchorElement[] =>
  withMembers(elements).flatMap((element) => {
    const { hyperlink, hidden, unprinted } = element
    if (!hyperlink || hidden || unprinted) return []
    const { x, y, width, height } = boxOf(element)
    const link = document.createElement('a')
    // A target page wins over an address. The test is against undefined because 0 can be a page
    // id: it gives `#drawing-page-0`.
    link.href = hyperlink.targetPageId === undefined ? (hyperlink.address ?? '') : `#${placeOf(hyperlink.targetPageId)}`
    const place = { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` }
    Object.assign(link.style, { position: 'absolute', ...place })
    return [link]
  })

/**
 * A page for each page of the drawing, with text that can be searched and links that can be followed, and their names as
 * bookmarks.
 */
export async function exportDrawingAsPdf(
  pages: readonly VsdxPage[],
  { fontResolver, ...options }: DrawingPdfOptions,
): Promise<Blob> {
  const [{ exportPages }, { createOfficeFontResolver }] = await Promise.all([
    loadPagePdf(),
    import('@/text/fonts/view'),
  ])
  throwIfEditorTaskAborted(options.signal)
  const container = document.createElement('div')
  Object.assign(container.style, { position: 'fixed', left: '-100000px', top: '0' })
  document.body.append(container)
  const shown = pages.filter(({ isBackground }) => !isBackground)
  async function draw(first: number, end: number) {
    // Frames of the range before are dropped, so the container holds one range at a time.
    container.replaceChildren()
    // The whole list goes along because backgrounds are looked up in it; the slice says which
    // pages are wanted.
    const drawn = await drawPages(pages, container, options.signal, shown.slice(first, end))
    return drawn.map(({ svg, page }) => {
      const frame = document.createElement('div')
      frame.id = placeOf(page.id)
      Object.assign(frame.style, { position: 'relative', width: `${page.width}px`, height: `${page.height}px` })
      svg.replaceWith(frame)
      frame.append(svg, ...linksOn(page))
      return frame
    })
  }
  // Indexes count foreground pages: with a background first, the next page has index 0.
  const bookmarks = shown.map(({ name }, pageIndex) => ({ title: name, level: 1, pageIndex, x: 0, top: 0 }))
  try {
    const { blob } = await exportPages(
      { count: shown.length, atOnce: 1, draw },
      { ...options, fontResolver: createOfficeFontResolver(fontResolver), finish: () => ({ bookmarks }) },
    )
    return blob
  } finally {
    container.remove()
  }
}
