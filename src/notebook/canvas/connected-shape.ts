import {
  type ConnectorSide,
  elementBounds,
  newNotebookId,
  type Point,
  type StrokeElement,
  translateElement,
} from '../model'

/** An arrow that a hand meant to draw straight misses that by so much. */
const TREMBLE = 8

/**
 * A new shape like the source for an arrow that ends on empty paper: the arrow's tip touches its nearer side. It lies
 * level with the source where the arrow nearly does.
 */
export function connectedShape(source: StrokeElement, side: ConnectorSide, end: Point): StrokeElement {
  const { x, y, width, height } = elementBounds(source)
  const beside = (middle: number, old: number) => (Math.abs(middle - old) <= TREMBLE ? old : middle)
  const corner = {
    x: side === 'left' ? end.x - width : side === 'right' ? end.x : beside(end.x - width / 2, x),
    y: side === 'top' ? end.y - height : side === 'bottom' ? end.y : beside(end.y - height / 2, y),
  }
  const { erasures: _, cutouts: __, ...whole } = source
  return { ...translateElement(whole, corner.x - x, corner.y - y), id: newNotebookId() }
}
