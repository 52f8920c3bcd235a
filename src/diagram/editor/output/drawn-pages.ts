import type { VsdxPage } from '../../model'
import { exportVsdxPageImage, resolveVsdxPageImageExportPage } from '../../render'

/**
 * The pages as drawings of the document, where the fonts that it has loaded are there for them. Background pages are
 * drawn beneath the others only, and what isn't to be printed stays away. The container is the caller’s to take away.
 */
export async function drawPages(
  pages: readonly VsdxPage[],
  container: HTMLElement,
  signal?: AbortSignal,
  wanted = pages.filter(({ isBackground }) => !isBackground),
): Promise<readonly { readonly page: VsdxPage; readonly svg: SVGSVGElement }[]> {
  const drawn = []
  for (const page of wanted) {
    const whole = resolveVsdxPageImageExportPage(pages, page.id)
    const printed = { ...whole, elements: whole.elements.filter(({ unprinted }) => !unprinted) }
    const picture = await exportVsdxPageImage(printed, { format: 'svg', ...(signal && { signal }) })
    const parsed = new DOMParser().parseFromString(await picture.text(), 'image/svg+xml')
    const svg = document.importNode(parsed.documentElement, true) as unknown as SVGSVGElement
    Object.assign(svg.style, { display: 'block', width: `${page.width}px`, height: `${page.height}px` })
    drawn.push({ page, svg })
  }
  container.append(...drawn.map(({ svg }) => svg))
  await document.fonts.ready
  return drawn
}
