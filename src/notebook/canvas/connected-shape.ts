import {
  type ConnectorSide,
  elementBounds,
  newNotebookId,
  type Point,
  type StrokeElement,
  translateElement,
} from '../model'

/** A new shape like the source for an arrow that ends on empty paper: the arrow's tip touches its nearer side. */
export function connectedShape(source: StrokeElement, side: ConnectorSide, end: Point): StrokeElement {
  const { x, y, width, height } = elementBounds(source)
  const corner = {
    x: side === 'left' ? end.x - width : side === 'right' ? end.x : end.x - width / 2,
    y: side === 'top' ? end.y - height : side === 'bottom' ? end.y : end.y - height / 2,
  }
  const { erasures: _, cutouts: __, ...whole } = source
  return { ...translateElement(whole, corner.x - x, corner.y - y), id: newNotebookId() }
}
