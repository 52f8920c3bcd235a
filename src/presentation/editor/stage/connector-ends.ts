import { gluedEnd, isConnector, type PptxConnectorEnd, type PptxElement, type PptxSlide } from '../../model'
import { isSelectable } from '../deck-selection'
import type { Point } from './stage-view'

export type ConnectorEnd = Pick<PptxConnectorEnd, 'x' | 'y' | 'elementId' | 'side' | 'connectionIndex'>

/** So near an end holds on to a shape, in pixels on the screen. */
const REACH = 14

const canHold = (element: PptxElement) =>
  isSelectable(element) && !isConnector(element) && !(element.type === 'shape' && element.shapeType === 'line')

/** Where connectors can hold on to what stands on a slide: one place at each side. */
export const connectorAnchors = (slide: PptxSlide, ownId?: string): readonly ConnectorEnd[] =>
  slide.elements
    .filter((element) => element.id !== ownId && canHold(element))
    .flatMap((element) =>
      [0, 1, 2, 3].map((index) => {
        const { x, y, elementId, side, connectionIndex } = gluedEnd(element, index)
        return { x, y, elementId: elementId!, side: side!, connectionIndex: connectionIndex! }
      }),
    )

/** Where the end of a connector comes to lie: on the side of a shape nearby, or where the pointer is. */
export function endNear(anchors: readonly ConnectorEnd[], point: Point, zoom: number): ConnectorEnd {
  let best: ConnectorEnd = point
  let least = Infinity
  for (const anchor of anchors) {
    const distance = Math.hypot(anchor.x - point.x, anchor.y - point.y)
    if (distance > REACH / zoom || distance >= least) continue
    least = distance
    best = anchor
  }
  return best
}
