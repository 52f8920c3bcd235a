/*
 * Chooses the layout for a slide added after another: title pages give way to content, other
 * layouts repeat, and without a slide a title page is preferred.
 */
import type { PptxLayout, PptxSlide } from './slide'
import { isContentPage, titlePageLayouts } from './title-pages'

/** The layout of a slide that is added after this one. */
export function followingLayout(
  layouts: readonly PptxLayout[],
  slide: Pick<PptxSlide, 'layoutId'> | undefined,
): PptxLayout | undefined {
  const current = layouts.find(({ id }) => id === slide?.layoutId)
  // An unknown layoutId leaves the layouts of all masters to choose from.
  const siblings = layouts.filter(({ masterId }) => !current || masterId === current.masterId)
  const titlePages = titlePageLayouts(layouts)
  const isTitlePage = ({ id }: PptxLayout) => titlePages.has(id)
  if (!slide) return siblings.find(isTitlePage) ?? siblings[0]
  if (current && !isTitlePage(current)) return current
  const others = siblings.filter((layout) => !isTitlePage(layout))
  return others.find(({ type }) => type === 'obj') ?? others.find(isContentPage) ?? others[0] ?? siblings[0]
}
