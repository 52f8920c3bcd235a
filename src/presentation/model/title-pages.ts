import type { PptxElement } from './element'
import type { PptxLayout } from './slide'

const isHeading = ({ placeholder }: PptxElement) => /title$/i.test(placeholder?.type ?? '')
/** A place for more than a title and what stands in the footer. */
export const isContentPlace = ({ placeholder }: PptxElement): boolean =>
  placeholder !== undefined && !/title$|^(?:dt|ftr|sldNum)$/i.test(placeholder.type)
export const isContentPage = ({ elements }: PptxLayout): boolean =>
  elements.some(isHeading) && elements.some(isContentPlace)

/**
 * Layouts that don't say what they are are for title pages if they have a title in the middle, or if they come first and
 * have only a title, while others of their master have room for more.
 */
function isForTitlePages(layout: PptxLayout, siblings: readonly PptxLayout[]): boolean {
  const { type = 'cust', elements } = layout
  if (type !== 'cust') return type === 'title'
  if (elements.some(({ placeholder }) => placeholder?.type === 'ctrTitle')) return true
  return (
    layout === siblings[0] && elements.some(isHeading) && !elements.some(isContentPlace) && siblings.some(isContentPage)
  )
}

/** The layouts that are for title pages, by their ids. */
export function titlePageLayouts(layouts: readonly PptxLayout[] = []): ReadonlySet<string> {
  const found = layouts.filter((layout) => {
    const siblings = layouts.filter(({ masterId }) => masterId === layout.masterId)
    return isForTitlePages(layout, siblings)
  })
  return new Set(found.map(({ id }) => id))
}
