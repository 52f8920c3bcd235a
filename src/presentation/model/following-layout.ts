import type { PptxLayout, PptxSlide } from './slide'

/** The layout of a slide that is added after this one. */
export function followingLayout(
  layouts: readonly PptxLayout[],
  slide: Pick<PptxSlide, 'layoutId'> | undefined,
): PptxLayout | undefined {
  const current = layouts.find(({ id }) => id === slide?.layoutId)
  const siblings = layouts.filter(({ masterId }) => !current || masterId === current.masterId)
  if (!slide) return siblings.find(({ type }) => type === 'title') ?? siblings[0]
  const content = siblings.find(({ type }) => type === 'obj') ?? siblings[1]
  return current && current.type !== 'title' ? current : (content ?? siblings[0])
}
