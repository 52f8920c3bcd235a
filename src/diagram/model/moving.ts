/*
 * Moves elements by building new records and leaves those passed in unchanged. A shift goes down
 * through a shape's children; for a connector it becomes a translation matrix that also carries
 * path, bends and label. Children of a connector lead back into the shift, so nesting of both
 * kinds is followed to its end.
 */
import {
  formatPathData,
  type Matrix,
  parsePathData,
  type Point,
  roundLength,
  transformPath,
  transformPoint,
} from '@/graphics/shapes'
import type { VsdxConnector, VsdxElement } from './element'

const translation = (dx: number, dy: number): Matrix => [1, 0, 0, 1, dx, dy]

export const movePoint = (matrix: Matrix, { x, y }: Point): Point => {
  const [nextX, nextY] = transformPoint(matrix, x, y)
  return { x: roundLength(nextX), y: roundLength(nextY) }
}

/** The element elsewhere, with its members, bends and label. */
export function shiftElement<T extends VsdxElement>(element: T, dx: number, dy: number): T {
  // Without a shift the very same record comes back, not a copy.
  if (!dx && !dy) return element
  const moved = { ...element, x: roundLength(element.x + dx), y: roundLength(element.y + dy) } as VsdxElement
  if (moved.kind === 'shape' && moved.children) {
    return { ...moved, children: moved.children.map((child) => shiftElement(child, dx, dy)) } as VsdxElement as T
  }
  return (moved.kind === 'connector' ? placeRoute(moved, translation(dx, dy)) : moved) as T
}

/** All that a connector has beside its ends, brought along by the matrix. */
export function placeRoute(connector: VsdxConnector, matrix: Matrix): VsdxConnector {
  const { path, routePoints, textBox, children } = connector
  return {
    ...connector,
    path: path && formatPathData(transformPath(parsePathData(path), matrix)),
    ...(routePoints && { routePoints: routePoints.map((point) => movePoint(matrix, point)) }),
    ...(textBox && { textBox: { ...textBox, ...movePoint(matrix, textBox) } }),
    ...(children && { children: children.map((child) => movedTo(child, movePoint(matrix, middleOf(child)))) }),
  }
}

export const middleOf = ({ x, y, width, height }: VsdxElement): Point => ({ x: x + width / 2, y: y + height / 2 })

/**
 * Only the middle follows the matrix, size and turn stay: when coordinates double, a child 4 wide
 * with its middle at x 10 goes from x 8 to x 18.
 */
const movedTo = (element: VsdxElement, { x, y }: Point): VsdxElement => {
  const middle = middleOf(element)
  return shiftElement(element, x - middle.x, y - middle.y)
}
