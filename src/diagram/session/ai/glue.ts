import { heldShape, type Point, positionOn, type VsdxActionOf, type VsdxElement } from '../../model'
import { vsdxAiError } from './error'

/** One end of a line, as callers give it. */
export interface GlueRequest {
  readonly elementId?: string
  readonly clientId?: string
  readonly side?: string
  readonly connectionPointId?: number | null
  /** Along the side, 0 to 1. */
  readonly offset?: number
}

export interface ResolvedGlue {
  readonly point: Point
  /** In fractions of the shape's box. */
  readonly position: Point
  /** 0 top, 1 right, 2 bottom, 3 left. */
  readonly side: number
  readonly pointIndex?: number
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const
export type GlueSide = (typeof SIDES)[number]

interface Sides {
  readonly from: GlueSide
  readonly to: GlueSide
}

/**
 * The sides by which two elements face each other, so that a line between them runs through neither. Where the elements
 * leave a choice, it doesn't begin where one of the `others` ends, nor end where one begins: nobody could tell them apart.
 */
export function facingSides(from: VsdxElement, to: VsdxElement, others: readonly VsdxElement[] = []): Sides {
  const isRight = to.x >= from.x + from.width
  const beside: Sides | undefined = isRight
    ? { from: 'right', to: 'left' }
    : to.x + to.width <= from.x
      ? { from: 'left', to: 'right' }
      : undefined
  const stacked: Sides | undefined =
    to.y >= from.y + from.height
      ? { from: 'bottom', to: 'top' }
      : to.y + to.height <= from.y
        ? { from: 'top', to: 'bottom' }
        : undefined
  if (!beside || !stacked) return stacked ?? beside ?? { from: 'right', to: 'left' }
  const [first, second] = isRight ? [beside, stacked] : [stacked, beside]
  const isFree = (sides: Sides) =>
    !others.some(
      (other) =>
        other.kind === 'connector' &&
        ((other.toShapeId === from.sourceShapeId && SIDES[other.toConnectionSite!] === sides.from) ||
          (other.fromShapeId === to.sourceShapeId && SIDES[other.fromConnectionSite!] === sides.to)),
    )
  const ways = [
    first,
    { from: second.from, to: first.to },
    { from: first.from, to: second.to },
    second,
    // Round to the far side, where lines begin at both near ones.
    { from: stacked.from, to: stacked.from },
    { from: beside.from, to: beside.from },
  ]
  return ways.find(isFree) ?? first
}

const pointAt = ({ x, y, width, height }: VsdxElement, position: Point): Point => ({
  x: x + width * position.x,
  y: y + height * position.y,
})

/** People and devices are smaller than their box: a line ends at what one sees of them. */
function placeSeen(element: VsdxElement, position: Point): Point {
  if (element.kind !== 'shape' || element.rotation) return position
  const seen = heldShape({ ...element, connectionPoints: undefined })
  const place = positionOn(element, pointAt(seen, position))
  return Math.hypot(place.x - position.x, place.y - position.y) < 0.02 ? position : place
}

/** Where a request means to hold on to an element. */
export function resolveGlueSite(
  element: VsdxElement,
  request: GlueRequest | undefined,
  defaultSide: GlueSide,
): ResolvedGlue {
  const named = SIDES.findIndex((side) => side === request?.side)
  const side = named < 0 ? SIDES.indexOf(defaultSide) : named
  const offset = request?.offset ?? 0.5
  const places = [
    { x: offset, y: 0 },
    { x: 1, y: offset },
    { x: offset, y: 1 },
    { x: 0, y: offset },
  ]
  const position = placeSeen(element, places[side]!)
  const index = request?.connectionPointId
  return { point: pointAt(element, position), position, side, ...(typeof index === 'number' && { pointIndex: index }) }
}

export interface GluePlace {
  readonly pageId: number
  readonly commandIndex: number
  readonly field: 'from' | 'to'
  /** Connection points as earlier commands of the call left them, by element. */
  readonly points: Map<string, readonly Point[]>
}

/** The glue on a connection point of the shape, which is added when there is none at that place. */
export function resolveGlueConnectionPoint(
  element: VsdxElement,
  glue: ResolvedGlue,
  { pageId, commandIndex, field, points: known }: GluePlace,
): { readonly glue: Required<ResolvedGlue>; readonly action?: VsdxActionOf<'element.update'> } {
  const path = `commands[${commandIndex}].${field}`
  if (element.kind !== 'shape') {
    const message = `${field} must reference a shape because VSDX glue requires a shape connection point`
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path })
  }
  const points = known.get(element.id) ?? element.connectionPoints ?? []
  if (glue.pointIndex !== undefined) {
    const position = points[glue.pointIndex]
    if (!position) {
      const message = `${field}.connectionPointId ${glue.pointIndex} does not exist on ${element.id}`
      throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `${path}.connectionPointId` })
    }
    const { x, y } = position
    const distances = [Math.abs(y), Math.abs(1 - x), Math.abs(1 - y), Math.abs(x)]
    const side = distances.indexOf(Math.min(...distances))
    return { glue: { pointIndex: glue.pointIndex, position, point: pointAt(element, position), side } }
  }
  const { x, y } = glue.position
  const found = points.findIndex((point) => Math.abs(point.x - x) < 1e-9 && Math.abs(point.y - y) < 1e-9)
  if (found >= 0) return { glue: { ...glue, pointIndex: found } }
  const connectionPoints = [...points, glue.position]
  known.set(element.id, connectionPoints)
  return {
    glue: { ...glue, pointIndex: points.length },
    action: { type: 'element.update', pageId, elementId: element.id, changes: { connectionPoints } },
  }
}
