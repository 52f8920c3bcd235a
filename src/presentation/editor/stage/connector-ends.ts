import { presetGeometry, rotatePoint } from '@/graphics/shapes'
import { isConnector, type PptxConnectorEnd, type PptxElement, type PptxSlide } from '../../model'
import { isSelectable } from '../deck-selection'
import type { Point } from './stage-view'

export type ConnectorEnd = Pick<PptxConnectorEnd, 'x' | 'y' | 'elementId' | 'side' | 'connectionIndex'>

const SIDES = ['top', 'right', 'bottom', 'left'] as const

/** So near an end holds on to a shape, in pixels on the screen. */
const REACH = 14

/** Where lines can hold on to an element before it is turned: one place for each side. */
function placesOf(element: PptxElement): readonly Point[] {
  const { width, height } = element
  const middles = [
    { x: width / 2, y: 0 },
    { x: width, y: height / 2 },
    { x: width / 2, y: height },
    { x: 0, y: height / 2 },
  ]
  const hasOutline =
    (element.type === 'text' || element.type === 'shape') && element.shapeType && !element.customGeometry
  const { connectionSites = [] } =
    (hasOutline && presetGeometry(element.shapeType!, width, height, element.shapeAdjustments)) || {}
  if (!connectionSites.length) return middles
  const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)
  return middles.map((middle) =>
    connectionSites.reduce((best, site) => (distance(site, middle) < distance(best, middle) ? site : best)),
  )
}

/** Where the end of a connector comes to lie: on the side of a shape nearby, or where the pointer is. */
export function endNear(slide: PptxSlide, ownId: string | undefined, point: Point, zoom: number): ConnectorEnd {
  let best: ConnectorEnd = point
  let least = REACH / zoom
  for (const element of slide.elements) {
    if (element.id === ownId || !isSelectable(element) || isConnector(element)) continue
    const { x, y, width, height, rotation = 0 } = element
    const middle = { x: x + width / 2, y: y + height / 2 }
    placesOf(element).forEach((place, connectionIndex) => {
      const at = rotatePoint({ x: x + place.x, y: y + place.y }, middle, rotation)
      const distance = Math.hypot(at.x - point.x, at.y - point.y)
      if (distance >= least) return
      least = distance
      best = { ...at, elementId: element.id, side: SIDES[connectionIndex]!, connectionIndex }
    })
  }
  return best
}
