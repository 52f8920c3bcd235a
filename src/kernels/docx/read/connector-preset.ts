import {
  type Box,
  connectorRoutePoints,
  type DrawingElement,
  type Point,
  presetGeometry,
  rotatePoint,
} from '@/graphics/shapes'

/*
 * Files keep the line of a connector as a preset: in a box that is mirrored and turned, with bends at shares of its
 * sides. The first piece lies level in the box, and the pieces are level and upright in turn.
 */

export interface PresetConnector {
  readonly preset: string
  readonly adjustments: readonly { readonly name: string; readonly value: number }[]
}

interface TurnedBox extends Box {
  readonly rotation?: number
  readonly flipH?: boolean
  readonly flipV?: boolean
}

type ConnectorLine = Pick<DrawingElement, 'x' | 'y' | 'width' | 'height' | 'routePoints'>

/** Never −0. */
const round = (value: number) => Math.round(value * 1000) / 1000 + 0

/** Where the line of a preset begins, bends and ends. */
export function connectorOfPreset({ preset, adjustments }: PresetConnector, box: TurnedBox): ConnectorLine {
  const { x, y, width, height, rotation = 0, flipH, flipV } = box
  const middle = { x: x + width / 2, y: y + height / 2 }
  const place = (point: Point): Point => {
    const mirrored = { x: x + (flipH ? width - point.x : point.x), y: y + (flipV ? height - point.y : point.y) }
    const turned = rotation ? rotatePoint(mirrored, middle, rotation) : mirrored
    return { x: round(turned.x), y: round(turned.y) }
  }
  const isBent = preset.startsWith('bent')
  const outline = isBent && presetGeometry(preset, Math.max(0.01, width), Math.max(0.01, height), adjustments)
  const points = (outline ? outline.paths[0]!.commands : []).flatMap((one) => ('x' in one ? place(one) : []))
  const [start, end] = [place({ x: 0, y: 0 }), place({ x: width, y: height })]
  const bends = points.slice(1, -1)
  return {
    ...start,
    width: round(end.x - start.x),
    height: round(end.y - start.y),
    ...(bends.length > 0 && { routePoints: bends }),
  }
}

/** Bends are shares of the box, which so needs both sides. */
export const sideOf = (length: number): number => (Math.abs(length) < 1 ? (length < 0 ? -1 : 1) : length)

const USUAL: PresetConnector = { preset: 'bentConnector3', adjustments: [] }
/** Presets have so many bends at most. */
const MOST_BENDS = 4

/** The preset for an elbow connector as it is drawn, in a box that isn't turned. */
export function presetOfElbow(connector: DrawingElement): PresetConnector {
  const { x, y, width, height } = connector
  const route = connectorRoutePoints(connector)
  const bends = route.slice(1, -1)
  const first = route.findIndex((point, index) => index > 0 && (point.x !== x || point.y !== y))
  if (bends.length === 0 || first < 0) return USUAL
  const isLevel = Math.abs(route[first]!.x - x) >= Math.abs(route[first]!.y - y)
  // A line that leaves upwards or downwards begins with a level piece without length.
  const corners = isLevel === (first % 2 === 1) ? bends : [{ x, y }, ...bends]
  if (corners.length > MOST_BENDS) return USUAL
  const [wide, high] = [sideOf(width), sideOf(height)]
  const shares = corners.slice(0, -1).map((corner, index) => {
    const share = index % 2 ? (corner.y - y) / high : (corner.x - x) / wide
    return { name: `adj${index + 1}`, value: Math.round(share * 100_000) }
  })
  return { preset: `bentConnector${corners.length + 1}`, adjustments: shares }
}
