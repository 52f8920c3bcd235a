/*
 * Ties arrows to the sides of rectangles and ellipses. An arrow stores the ids and sides of its
 * two shapes; its points are derived from the shapes' present bounds. After shapes have moved or
 * gone, rerouteConnectors goes through the page draft and replaces, keeps or drops its arrows.
 */
import { elementBounds } from './geometry'
import type { ConnectorSide, NotebookElement, PageDraft, Point, StrokeElement, StrokePoint } from './records'

/** Whether arrows can begin and end there. */
export const isConnectableShape = (element: NotebookElement | undefined): element is StrokeElement =>
  element?.kind === 'stroke' && (element.shape === 'rectangle' || element.shape === 'ellipse')

export const isConnector = (element: NotebookElement): element is StrokeElement =>
  element.kind === 'stroke' && !!element.connector

export const CONNECTOR_SIDES: readonly ConnectorSide[] = ['top', 'right', 'bottom', 'left']

/**
 * The middle of a side of the drawn box, which includes the line's width: a box of 100 by 40 at
 * the origin has its right anchor at 100,20.
 */
export function connectorAnchor(element: NotebookElement, side: ConnectorSide): Point {
  const { x, y, width, height } = elementBounds(element)
  return {
    x: side === 'left' ? x : side === 'right' ? x + width : x + width / 2,
    y: side === 'top' ? y : side === 'bottom' ? y + height : y + height / 2,
  }
}

/**
 * On a tie the side that comes first in CONNECTOR_SIDES wins, so the centre of a square gives the
 * top.
 */
export function nearestConnectorSide(element: NotebookElement, point: Point): ConnectorSide {
  const distance = (side: ConnectorSide) => {
    const anchor = connectorAnchor(element, side)
    return Math.hypot(anchor.x - point.x, anchor.y - point.y)
  }
  return CONNECTOR_SIDES.reduce((best, side) => (distance(side) < distance(best) ? side : best))
}

/** A shaft and two barbs as one line that returns to the tip. */
export function connectorArrowPoints(a: Point, b: Point): StrokePoint[] {
  const angle = Math.atan2(b.y - a.y, b.x - a.x)
  // A third of the length, at most 9: an arrow of 12 has barbs of 4. With both ends in one place
  // it is 0.
  const head = Math.min(9, Math.hypot(b.x - a.x, b.y - a.y) / 3)
  const barb = (turn: number) => ({ x: b.x - head * Math.cos(angle + turn), y: b.y - head * Math.sin(angle + turn) })
  return [a, b, barb(-0.48), b, barb(0.48)].map(({ x, y }) => ({ x, y, pressure: 0.5 }))
}

/** The connector's points between the shapes where they are now; nothing when it lost one of them. */
export function connectorPoints(
  { connector }: StrokeElement,
  find: (id: string) => NotebookElement | undefined,
): StrokePoint[] | undefined {
  // The stroke must have a connector; isConnector tells beforehand.
  const [from, to] = [find(connector!.from.elementId), find(connector!.to.elementId)]
  if (!isConnectableShape(from) || !isConnectableShape(to)) return undefined
  return connectorArrowPoints(connectorAnchor(from, connector!.from.side), connectorAnchor(to, connector!.to.side))
}

/** Lets arrows follow their shapes, and go with them. Those that needn't move stay the same records. */
export function rerouteConnectors(page: PageDraft): void {
  const elements = page.layers.flatMap((layer) => layer.elements)
  if (!elements.some(isConnector)) return
  // Covers the whole page, as an arrow may lie on another layer than its shapes.
  const byId = new Map(elements.map((element) => [element.id, element]))
  for (const layer of page.layers) {
    layer.elements = layer.elements.flatMap<NotebookElement>((element) => {
      if (!isConnector(element)) return [element]
      const points = connectorPoints(element, (id) => byId.get(id))
      if (!points) return []
      // Only positions are compared. Keeping the record also keeps what is cached under it, such
      // as its bounds.
      const isSame =
        points.length === element.points.length &&
        points.every(({ x, y }, index) => x === element.points[index]!.x && y === element.points[index]!.y)
      return [isSame ? element : { ...element, points }]
    })
  }
}
