import { type Box, parsePathData, pathBounds, selectionBounds } from '@/graphics/shapes'
import { isInside, seenBounds, type VsdxElement, type VsdxPage } from '../../model'
import { vsdxPaintBounds } from '../../render'

/** What reaches over the edges of a page, and the box around it. */
export interface BesidePage {
  readonly page: VsdxPage
  readonly area: Box
}

/** So far texts may stand outside their shapes. */
const REACH = 24

const near = new WeakMap<VsdxElement, Box>()

/** Found without measuring texts: most elements of a large page are nowhere near its edge. */
function roughBox(element: VsdxElement): Box {
  let box = near.get(element)
  if (!box) {
    const way = element.kind === 'connector' ? pathBounds(parsePathData(element.path)) : undefined
    const own = seenBounds(element)
    const { x, y, width, height } = way
      ? selectionBounds([own, { x: way.left, y: way.top, width: way.right - way.left, height: way.bottom - way.top }])!
      : own
    box = { x: x - REACH, y: y - REACH, width: width + 2 * REACH, height: height + 2 * REACH }
    near.set(element, box)
  }
  return box
}

/** Nothing when all of the page's elements are on it. */
export function besidePage(page: VsdxPage): BesidePage | undefined {
  const paper = { x: 0, y: 0, width: page.width, height: page.height }
  const over = page.elements.flatMap((element) => {
    const area = isInside(roughBox(element), paper) ? undefined : vsdxPaintBounds(element)
    return area && !isInside(area, paper) ? { element, area } : []
  })
  const area = selectionBounds(over.map((one) => one.area))
  return area && { page: { ...page, elements: over.map(({ element }) => element) }, area }
}
