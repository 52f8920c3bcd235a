import type { PptxElement } from './element'
import type { PptxLayout, PptxSlide } from './slide'

const isHeading = ({ placeholder }: PptxElement) => /title$/i.test(placeholder?.type ?? '')
/** A place for more than a title and what stands in the footer. */
const isContent = (element: PptxElement) =>
  element.placeholder !== undefined && !isHeading(element) && !/^(?:dt|ftr|sldNum)$/.test(element.placeholder.type)
const isContentPage = ({ elements }: PptxLayout) => elements.some(isHeading) && elements.some(isContent)

/**
 * Layouts that don't say what they are are for title pages if they have a title in the middle, or if they come first and
 * have only a title, while others of their master have room for more.
 */
function isForTitlePages(layout: PptxLayout, siblings: readonly PptxLayout[]): boolean {
  const { type = 'cust', elements } = layout
  if (type !== 'cust') return type === 'title'
  if (elements.some(({ placeholder }) => placeholder?.type === 'ctrTitle')) return true
  return layout === siblings[0] && elements.some(isHeading) && !elements.some(isContent) && siblings.some(isContentPage)
}

/** The layout of a slide that is added after this one. */
export function followingLayout(
  layouts: readonly PptxLayout[],
  slide: Pick<PptxSlide, 'layoutId'> | undefined,
): PptxLayout | undefined {
  const current = layouts.find(({ id }) => id === slide?.layoutId)
  const siblings = layouts.filter(({ masterId }) => !current || masterId === current.masterId)
  const isTitlePage = (layout: PptxLayout) => isForTitlePages(layout, siblings)
  if (!slide) return siblings.find(isTitlePage) ?? siblings[0]
  if (current && !isTitlePage(current)) return current
  const others = siblings.filter((layout) => !isTitlePage(layout))
  return others.find(({ type }) => type === 'obj') ?? others.find(isContentPage) ?? others[0] ?? siblings[0]
}
