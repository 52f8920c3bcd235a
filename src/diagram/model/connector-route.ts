import { connectorPath, connectorRoutePoints as routeOf, type DrawingElement, type Point } from '@/graphics/shapes'
import type { VsdxConnector } from './element'

/** The connector as the shared routing takes it. */
function drawn(connector: VsdxConnector): DrawingElement {
  const { id, kind, x, y, width, height, connectorType, routePoints } = connector
  const { fromConnectionSite, toConnectionSite, fromConnectionPosition, toConnectionPosition } = connector
  return {
    id,
    kind,
    x,
    y,
    width,
    height,
    connectorType,
    routePoints,
    fromConnectionSite,
    toConnectionSite,
    fromConnectionPosition,
    toConnectionPosition,
  }
}

/** The points that a connector passes, from start to end; a curve bends between its two. */
export function connectorRoutePoints(connector: VsdxConnector): Point[] {
  return routeOf(drawn(connector))
}

/** The line of a curved connector, which its stored path doesn't show. */
export function curvedConnectorPath(connector: VsdxConnector): string {
  return connectorPath({ ...drawn(connector), connectorType: 'curved' })
}
