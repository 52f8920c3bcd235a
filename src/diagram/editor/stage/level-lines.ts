import {
  connectorBends,
  type Point,
  pointOn,
  type VsdxAction,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxPage,
} from '../../model'
import { vsdxOutlinePoint } from '../../render'
import { nearestConnectionSite, nearestSide, SIDE_MIDDLES } from '../commands/glue'
import { glueChanges } from './connector-ends'

/** Pixels: so far from its corners a line holds on to a side, and so near to its middle it holds on to that. */
const CORNER = 8
const NEAR = 1

/**
 * Straight lines that hold on to the side of a shape stay straight when that gets higher or wider, as far as the side
 * reaches them. The shapes are given as they are afterwards.
 */
export function levelLineActions({ id: pageId, elements }: VsdxPage, resized: readonly VsdxElement[]): VsdxAction[] {
  const shapes = new Map(resized.filter(({ rotation }) => !rotation).map((one) => [one.sourceShapeId, one]))
  return elements.flatMap((line): VsdxAction[] => {
    if (line.kind !== 'connector' || line.connectorType !== 'elbow' || connectorBends(line).length) return []
    const { x, y, width, height } = line
    const [from, to] = [shapes.get(line.fromShapeId!), shapes.get(line.toShapeId!)]
    const [end, shape, place] = from
      ? (['from', from, { x, y }] as const)
      : (['to', to, { x: x + width, y: y + height }] as const)
    const position = line[`${end}ConnectionPosition`]
    if (!shape || (from && to) || !position) return []
    const side = nearestSide(position)
    const [across, length] = side % 2 ? (['y', 'height'] as const) : (['x', 'width'] as const)
    if (Math.abs(line[length]) > NEAR) return []
    const middle = nearestConnectionSite(shape, side)
    const level: Point = { ...pointOn(shape, SIDE_MIDDLES[side]!), [across]: place[across] }
    const room = Math.min(level[across] - shape[across], shape[across] + shape[length] - level[across])
    const isAtMiddle = Math.abs(level[across] - middle[across]) < NEAR
    const beside = isAtMiddle || room < CORNER ? undefined : vsdxOutlinePoint(shape, level, NEAR)
    const site = beside ? undefined : middle.index
    const changes = glueChanges(end, { ...level, element: shape, position: beside ?? middle.position, site })
    const isHeldThere = vsdxLooksEqual(position, beside ?? middle.position, 0.0001)
    return isHeldThere ? [] : [{ type: 'element.update', pageId, elementId: line.id, changes }]
  })
}
