import { rotatePoint } from '@/graphics/shapes'
import { isConnector, type PptxConnectorEnd, type PptxSlide } from '../../model'
import { isSelectable } from '../deck-selection'
import type { Point } from './stage-view'

export type ConnectorEnd = Pick<PptxConnectorEnd, 'x' | 'y' | 'elementId' | 'side' | 'connectionIndex'>

const SIDES = ['top', 'right', 'bottom', 'left'] as const

/** So near an end holds on to a shape, in pixels on the screen. */
const REACH = 14

/** Where the end of a connector comes to lie: on the side of a shape nearby, or where the pointer is. */
export function endNear(slide: PptxSlide, ownId: string | undefined, point: Point, zoom: number): ConnectorEnd {
  let best: ConnectorEnd = point
  let least = REACH / zoom
  for (const element of slide.elements) {
    if (element.id === ownId || !isSelectable(element) || isConnector(element)) continue
    const { x, y, width, height, rotation = 0 } = element
    const middle = { x: x + width / 2, y: y + height / 2 }
    const places = [
      { x: middle.x, y },
      { x: x + width, y: middle.y },
      { x: middle.x, y: y + height },
      { x, y: middle.y },
    ]
    places.forEach((place, connectionIndex) => {
      const at = rotatePoint(place, middle, rotation)
      const distance = Math.hypot(at.x - point.x, at.y - point.y)
      if (distance >= least) return
      least = distance
      best = { ...at, elementId: element.id, side: SIDES[connectionIndex]!, connectionIndex }
    })
  }
  return best
}
