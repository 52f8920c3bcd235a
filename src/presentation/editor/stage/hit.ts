import type { PptxElement, PptxSlide } from '../../model'
import { isSelectable } from '../deck-selection'
import type { Point } from './stage-view'

export interface StageHit {
  readonly element: PptxElement
  /** On a line of text, or where one shall be. */
  readonly isText: boolean
  /** On the letters themselves. */
  readonly isLetter: boolean
  /** On what is painted there, not on empty room. */
  readonly isSolid: boolean
  readonly cell?: { readonly row: number; readonly column: number }
}

interface Place {
  readonly clientX: number
  readonly clientY: number
}

/** So far beside a line it can still be taken, in pixels on the screen. */
const LINE_REACH = 7
/** The same for the outline of a shape that lies around other things. */
const OUTLINE_REACH = 3

const isPainted = (fill: string | undefined) => fill !== undefined && fill !== 'none' && fill !== 'transparent'

/** The element that people mean at a place: what is painted there, before empty room above it. */
export function hitAt(sheet: Element, slide: PptxSlide, place: Place): StageHit | undefined {
  const elements = new Map(slide.elements.filter(isSelectable).map((element) => [element.id, element]))
  const found = new Map<PptxElement, Element[]>()
  for (const node of document.elementsFromPoint(place.clientX, place.clientY)) {
    const owner = sheet.contains(node) ? node.closest('[data-element-id]') : null
    const element = owner && elements.get(owner.getAttribute('data-element-id')!)
    if (element) found.set(element, [...(found.get(element) ?? []), node])
  }
  const hits = Array.from(found).flatMap(([element, nodes]) => {
    const isLine = element.type === 'shape' && (element.connector !== undefined || element.shapeType === 'line')
    return isLine ? [] : [{ element, nodes }]
  })
  const near = lineAt(sheet, Array.from(elements.values()), { x: place.clientX, y: place.clientY })
  const solid = hits.find(({ element, nodes }) => isSolid(element, nodes))
  const isLineAbove =
    near &&
    (!solid ||
      (slide.elements.indexOf(near.line) > slide.elements.indexOf(solid.element) &&
        // Where it ends at a shape, what is beside it there is the shape.
        (near.distance <= 2 || !isGluedTo(near.line, solid.element))))
  if (isLineAbove) return { element: near.line, isText: false, isLetter: false, isSolid: true }
  // An empty frame around something is taken by its line.
  const framed = hits.slice(0, solid && hits.indexOf(solid)).find(({ element }) => isOnOutline(sheet, element, place))
  const hit = framed ?? solid ?? hits[0]
  if (!hit) return undefined
  const { element, nodes } = hit
  const td = nodes.find((node) => node.closest('td'))?.closest('td')
  return {
    element,
    isSolid: (framed ?? solid) !== undefined,
    isLetter: !isBlank(element) && nodes.some((node) => node.closest('p span, p a')),
    isText: isBlank(element) ? isForText(element) : element.type === 'text' && nodes.some((node) => node.closest('p')),
    ...(td && { cell: { row: Number(td.dataset.row), column: Number(td.dataset.column) } }),
  }
}

export const isBlank = (element: PptxElement): boolean =>
  element.type === 'text' && element.paragraphs.every(({ runs }) => runs.every(({ text }) => text === ''))

/** Waits for a picture. */
export const isPicturePlace = (element: PptxElement): boolean => element.placeholder?.type === 'pic' && isBlank(element)

/** Made to be typed into; others are shapes that may hold text too. */
export const isForText = (element: PptxElement): boolean =>
  element.type === 'text' && (element.isTextBox === true || element.placeholder !== undefined)

function isSolid(element: PptxElement, nodes: readonly Element[]): boolean {
  if (element.type !== 'text' && element.type !== 'shape') return true
  if (isPainted(element.fill) || element.fillGradient || element.fillImage) return true
  // The words of a prompt count too.
  return nodes.some((node) => node.closest('p span, a, p[data-prompt]'))
}

function isOnOutline(sheet: Element, { id }: PptxElement, { clientX: x, clientY: y }: Place): boolean {
  const drawn = sheet.querySelectorAll<SVGGeometryElement>(
    `[data-element-id="${CSS.escape(id)}"] > svg :is(path, rect)[stroke]:not([stroke="none"])`,
  )
  return Array.from(drawn).some((path) => distanceTo(path, { x, y }) <= OUTLINE_REACH)
}

const isGluedTo = (line: PptxElement, { id }: PptxElement) =>
  line.type === 'shape' && [line.connector?.start, line.connector?.end].some((end) => end?.elementId === id)

interface NearLine {
  readonly line: PptxElement
  readonly distance: number
}

/** The nearest line within reach, the topmost of those that cross there. */
function lineAt(sheet: Element, elements: readonly PptxElement[], place: Point): NearLine | undefined {
  let nearest: NearLine | undefined
  for (const element of elements) {
    if (element.type !== 'shape' || (!element.connector && element.shapeType !== 'line')) continue
    const node = sheet.querySelector(`[data-element-id="${CSS.escape(element.id)}"]`)
    // Lines with corners may run outside their element's frame.
    const paths = Array.from(node?.querySelectorAll<SVGGeometryElement>('path, line, polyline') ?? []).filter(
      (path) => {
        const { left, right, top, bottom } = path.getBoundingClientRect()
        const [across, down] = [Math.max(left - place.x, place.x - right), Math.max(top - place.y, place.y - bottom)]
        return across <= LINE_REACH && down <= LINE_REACH
      },
    )
    const distance = Math.min(...paths.map((path) => distanceTo(path, place)))
    if (distance <= (nearest?.distance ?? LINE_REACH)) nearest = { line: element, distance }
  }
  return nearest
}

/** In whole pixels on the screen. */
function distanceTo(path: SVGGeometryElement, { x, y }: Point): number {
  const matrix = path.getScreenCTM()
  const length = path.getTotalLength()
  if (!matrix || !length) return Infinity
  const scale = Math.hypot(matrix.a, matrix.b) || 1
  const steps = Math.min(400, Math.ceil((length * scale) / 2))
  let least = Infinity
  for (let step = 0; step <= steps; step++) {
    const point = path.getPointAtLength((length * step) / steps).matrixTransform(matrix)
    least = Math.min(least, Math.hypot(point.x - x, point.y - y))
  }
  return Math.floor(least)
}
