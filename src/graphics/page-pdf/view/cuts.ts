/*
 * Finds the outline that clips an element and wraps page items so that only what lies inside it
 * shows. The outline stays in the element's own coordinates, next to a matrix that leads to the
 * page; parts of drawings that refer to a clip path by url take both from the SVG elements
 * instead. When a cut is applied, the outer group enters those coordinates and clips, and the
 * inner one undoes the matrix, because the items are already in page coordinates.
 */
import type { Matrix, PageItem } from '../plan'
import { edgeOf, type ElementFacts, isAslant } from './element-facts'
import type { PageSpace } from './page-space'
import { pathOf, svgMatrix } from './svg'
import { referenced } from './svg-gradients'
import { boxMatrix, uprightBox } from './upright'

/** What an element is cut out along. */
export interface Cut {
  readonly path: string
  readonly isEvenOdd: boolean
  /** From the path's coordinates to the page. */
  readonly transform: Matrix
}

/** Farther than any page reaches, in pixels. */
const FAR = 1e5

/** The outline that an element is cut to; nothing for most, and for upright rectangles, which need none. */
export function cutOf(element: Element, facts: ElementFacts, rect: DOMRect, space: PageSpace): Cut | undefined {
  const { clipPath } = facts.style
  const isRectangle = clipPath === 'none' || clipPath.startsWith('inset(')
  if (isRectangle && !isAslant(facts.turn)) return undefined
  // Parts of drawings tell their places by themselves, and what holds nothing cuts nothing off.
  const isPart = element instanceof SVGElement && element.ownerSVGElement
  if (isRectangle && (isPart || (clipPath === 'none' && !element.firstChild))) return undefined
  if (element instanceof SVGGraphicsElement && clipPath.startsWith('url('))
    return cutOfDrawing(element, clipPath, space)
  const box = uprightBox(element, facts, rect)
  const transform = boxMatrix(box, facts, space)
  if (isRectangle) {
    const edge = edgeOf(box, facts.style, facts.zoom)
    // Relative to the corner of the box and without zoom: at zoom 2, an edge at 30 of a box that
    // starts at 10 becomes 10. The limits also keep an infinite edge out of the path, where it
    // would not be a number.
    const own = (place: number, start: number) => Math.max(-FAR, Math.min(FAR, (place - start) / facts.zoom))
    if (!edge) return undefined
    const [left, right] = [own(edge.left, box.left), own(edge.right, box.left)]
    const [top, bottom] = [own(edge.top, box.top), own(edge.bottom, box.top)]
    return { path: `M${left} ${top}H${right}V${bottom}H${left}Z`, isEvenOdd: false, transform }
  }
  const [, rule, path] = /^path\((?:(evenodd|nonzero), )?"(.*)"\)$/s.exec(clipPath) ?? []
  if (path !== undefined) return { path, isEvenOdd: rule === 'evenodd', transform }
  const corners = /^polygon\((?:(?:evenodd|nonzero), )?(.*)\)$/.exec(clipPath)?.[1]
  if (corners === undefined) return undefined
  const size = [box.width / facts.zoom, box.height / facts.zoom]
  // The first length of a corner is a share of the width, the second of the height. In a box 200
  // wide at zoom 2, "50% 0px" becomes "50 0".
  const points = corners.split(',').map((corner) =>
    corner
      .trim()
      .split(' ')
      .map((length, axis) => (length.endsWith('%') ? (parseFloat(length) / 100) * size[axis]! : parseFloat(length)))
      .join(' '),
  )
  return { path: `M${points.join('L')}Z`, isEvenOdd: clipPath.includes('evenodd'), transform }
}

function cutOfDrawing(element: SVGGraphicsElement, clipPath: string, space: PageSpace): Cut | undefined {
  const found = referenced(element, clipPath)
  const own = svgMatrix(element, space)
  if (!(found instanceof SVGClipPathElement) || !own) return undefined
  const shapes = [...found.children].filter((one) => one instanceof SVGGraphicsElement)
  // An empty list of transforms consolidates to null, and the matrix below is then used as it is.
  const first = shapes[0]?.transform.baseVal.consolidate()?.matrix
  const matrix = new DOMMatrix([...own])
  if (found.clipPathUnits.baseVal === SVGUnitTypes.SVG_UNIT_TYPE_OBJECTBOUNDINGBOX) {
    const { x, y, width, height } = element.getBBox()
    // Here the clip path counts from 0 to 1 across the element's bounding box. With x 10 and width
    // 40, 0.5 lands on 30. Multiplying on this side makes the step come before the element's own
    // matrix.
    matrix.multiplySelf(new DOMMatrix([width, 0, 0, height, x, y]))
  }
  const { a, b, c, d, e, f } = first ? matrix.multiply(first) : matrix
  const path = shapes.map((shape) => pathOf(shape) ?? '').join('')
  const isEvenOdd = shapes[0] !== undefined && getComputedStyle(shapes[0]).clipRule === 'evenodd'
  return path ? { path, isEvenOdd, transform: [a, b, c, d, e, f] } : undefined
}

/** Items of the page, of which only what lies within the cut is seen. */
export function cutOut(items: readonly PageItem[], { path, isEvenOdd, transform }: Cut): readonly PageItem[] {
  // A matrix that flattens everything has no inverse and yields NaN, so nothing of the items is
  // left to see.
  const back = new DOMMatrix([...transform]).inverse()
  if (items.length === 0 || !Number.isFinite(back.a)) return []
  const { a, b, c, d, e, f } = back
  const inside: PageItem = { kind: 'group', transform: [a, b, c, d, e, f], items }
  return [{ kind: 'group', transform, outline: path, ...(isEvenOdd && { isEvenOdd }), items: [inside] }]
}
