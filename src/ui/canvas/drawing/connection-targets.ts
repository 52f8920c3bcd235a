import { rotatePoint } from '@/graphics/shapes'
import type { DrawingElement, Point } from '@/graphics/shapes'

/** Where an end of a connector can hold on. */
export interface ConnectionTarget extends Point {
  readonly elementId: string
  /** One of the shape's own points, by its number. */
  readonly site?: number
  /** Elsewhere on its outline, in fractions of its box. */
  readonly position?: Point
  /** From the pointer. */
  readonly distance: number
}

const GLUE_REACH = 14
const OUTLINE_REACH = 12

const SIDES: readonly Point[] = [
  { x: 0.5, y: 0 },
  { x: 1, y: 0.5 },
  { x: 0.5, y: 1 },
  { x: 0, y: 0.5 },
]

/** The points at which a shape takes connectors; unless it names its own, the middles of its sides. */
export const gluePointsOf = ({ x, y, width, height, rotation = 0, connectionPoints }: DrawingElement): Point[] =>
  (connectionPoints?.length ? connectionPoints : SIDES).map((point) =>
    rotatePoint({ x: x + point.x * width, y: y + point.y * height }, { x: x + width / 2, y: y + height / 2 }, rotation),
  )

export const canTakeConnectors = ({ kind, hidden }: DrawingElement) => kind === 'shape' && !hidden

/** The screen on which outlines are measured. */
export interface OutlineScreen {
  readonly canvas: HTMLElement
  readonly width: number
  readonly height: number
  nodeOf(id: string): Element | null
}

/** The nearest glue point within reach of a place, else the nearest point of an outline. */
export function findConnectionTarget(
  place: Point,
  elements: readonly DrawingElement[],
  screen: OutlineScreen | undefined,
  accepts: (target: ConnectionTarget) => boolean = () => true,
): ConnectionTarget | undefined {
  // Rotated or not, nothing of a shape lies farther from its middle than its diagonal.
  const near = elements.filter((shape) => {
    if (!canTakeConnectors(shape)) return false
    const { x, y, width, height } = shape
    return Math.hypot(x + width / 2 - place.x, y + height / 2 - place.y) <= Math.hypot(width, height) / 2 + GLUE_REACH
  })
  let best: ConnectionTarget | undefined
  const offer = (target: Omit<ConnectionTarget, 'distance'>, reach: number) => {
    const distance = Math.hypot(target.x - place.x, target.y - place.y)
    const found = { ...target, distance }
    if (distance <= reach && distance < (best?.distance ?? Infinity) && accepts(found)) best = found
  }
  for (const shape of near) {
    gluePointsOf(shape).forEach((point, site) => offer({ ...point, elementId: shape.id, site }, GLUE_REACH))
  }
  if (best) return best
  for (const shape of near) {
    const outline = screen && sampleOutlineConnection(shape, place, screen)
    const points = outline ? (outline.point ? [outline.point] : []) : edgePoints(shape, place)
    const { x, y, width, height, rotation = 0 } = shape
    for (const point of points) {
      const upright = outline ? rotatePoint(point, { x: x + width / 2, y: y + height / 2 }, -rotation) : point
      const position = {
        x: width ? (upright.x - x) / width : 0.5,
        y: height ? (upright.y - y) / height : 0.5,
      }
      offer({ ...point, elementId: shape.id, position }, OUTLINE_REACH)
    }
  }
  return best
}

/** The nearest points on the four edges of a box. */
function edgePoints({ x, y, width, height }: DrawingElement, place: Point): Point[] {
  const [left, right] = [Math.min(x, x + width), Math.max(x, x + width)]
  const [top, bottom] = [Math.min(y, y + height), Math.max(y, y + height)]
  const across = Math.min(right, Math.max(left, place.x))
  const down = Math.min(bottom, Math.max(top, place.y))
  return [
    { x: across, y: top },
    { x: right, y: down },
    { x: across, y: bottom },
    { x: left, y: down },
  ]
}

/**
 * The point of a shape's drawn outline nearest to a place, without one when none is within reach. Nothing when the
 * outline can't be measured.
 */
export function sampleOutlineConnection(
  shape: DrawingElement,
  place: Point,
  { canvas, width, height, nodeOf }: OutlineScreen,
): { readonly point?: Point } | undefined {
  const node = nodeOf(shape.id)
  const frame = canvas.getBoundingClientRect()
  if (!node || !frame.width) return undefined
  const scaleX = width / Math.max(1, frame.width)
  const scaleY = height / Math.max(1, frame.height)
  const onScreen = { x: frame.left + place.x / scaleX, y: frame.top + place.y / scaleY }
  const reach = GLUE_REACH / Math.max(scaleX, scaleY)
  const box = node.getBoundingClientRect()
  const isNear =
    onScreen.x >= box.left - reach &&
    onScreen.x <= box.right + reach &&
    onScreen.y >= box.top - reach &&
    onScreen.y <= box.bottom + reach
  if (!isNear) return {}

  const outlines = [...node.querySelectorAll<SVGPathElement>('[data-ui-drawing-outline]')]
  let isMeasured = false
  let nearest: Point | undefined
  let distance = OUTLINE_REACH
  for (const path of outlines) {
    const matrix = path.getScreenCTM()
    const length = path.getTotalLength()
    if (!matrix || !length) continue
    isMeasured = true
    const scale = Math.max(Math.hypot(matrix.a, matrix.b), Math.hypot(matrix.c, matrix.d))
    const samples = Math.max(12, Math.min(2048, Math.ceil(length * scale)))
    for (let i = 0; i <= samples; i++) {
      const { x, y } = path.getPointAtLength((length * i) / samples)
      const point = {
        x: (matrix.a * x + matrix.c * y + matrix.e - frame.left) * scaleX,
        y: (matrix.b * x + matrix.d * y + matrix.f - frame.top) * scaleY,
      }
      const away = Math.hypot(point.x - place.x, point.y - place.y)
      if (away > distance) continue
      distance = away
      nearest = point
    }
  }
  return isMeasured ? { point: nearest } : undefined
}

export type ConnectorEnd = 'from' | 'to'

type Glue = Partial<
  Pick<
    DrawingElement,
    | 'fromElementId'
    | 'fromConnectionSite'
    | 'fromConnectionPosition'
    | 'toElementId'
    | 'toConnectionSite'
    | 'toConnectionPosition'
  >
>

/** The fields that hold an end of a connector to its target; none for a free end. */
export function glueFields(end: ConnectorEnd, target: ConnectionTarget | undefined): Glue {
  if (!target) return {}
  const { elementId, site, position } = target
  return end === 'from'
    ? {
        fromElementId: elementId,
        ...(site === undefined ? { fromConnectionPosition: position } : { fromConnectionSite: site }),
      }
    : {
        toElementId: elementId,
        ...(site === undefined ? { toConnectionPosition: position } : { toConnectionSite: site }),
      }
}

/** The connector with one end free. */
export function withoutGlue(connector: DrawingElement, end: ConnectorEnd): DrawingElement {
  const glue = new Set([`${end}ElementId`, `${end}ConnectionSite`, `${end}ConnectionPosition`])
  return Object.fromEntries(Object.entries(connector).filter(([name]) => !glue.has(name))) as unknown as DrawingElement
}
