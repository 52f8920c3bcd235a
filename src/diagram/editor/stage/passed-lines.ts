import type { Point, VsdxAction, VsdxConnector, VsdxElement, VsdxPage } from '../../model'
import { boxOf, gluedShape, shiftElement } from '../../model'
import { nearestConnectionSite, nearestSide } from '../commands/glue'
import { glueChanges } from './connector-ends'

/** Pixels between two shapes that a line needs to run there. */
const ROOM = 16

/** How far the other shape lies beyond each side: top, right, bottom and left. */
function gapsBetween(shape: VsdxElement, other: VsdxElement): readonly number[] {
  const [a, b] = [boxOf(shape), boxOf(other)]
  return [a.y - b.y - b.height, b.x - a.x - a.width, b.y - a.y - a.height, a.x - b.x - b.width]
}

/** The side in whose middle an end holds on; slanted and wavy sides lie further in there. */
function sideOf({ x, y }: Point): number | undefined {
  const side = nearestSide({ x, y })
  return Math.abs((side % 2 ? y : x) - 0.5) < 0.02 ? side : undefined
}

/**
 * The sides by which two shapes are joined from now on: the present ones, turned round where the other shape has passed
 * them, so that lines from several sides of a shape stay apart; else those on the shortest way, or the same one where
 * there is no room between the shapes.
 */
function sidesBetween(
  from: VsdxElement,
  to: VsdxElement,
  [start, end]: readonly [number, number],
): readonly [number, number] {
  const gaps = gapsBetween(from, to)
  const facing = (side: number, room: readonly number[]) => [side, (side + 2) % 4].find((one) => room[one]! >= ROOM)
  const turned = [facing(start, gaps), facing(end, gapsBetween(to, from))] as const
  if (turned[0] !== undefined && turned[1] !== undefined) return [turned[0], turned[1]]
  const widest = gaps.indexOf(Math.max(...gaps))
  return gaps[widest]! < ROOM ? [start, start] : [widest, (widest + 2) % 4]
}

/**
 * Lines between the middles of two sides that faced each other take other sides once the shapes have passed each other,
 * instead of running around them. Lines that were led elsewhere, or bent by hand, keep their ends.
 */
export function passedLines(
  { id: pageId, elements }: Pick<VsdxPage, 'id' | 'elements'>,
  /** How far an element is moved, by its id; nothing for one that stays. */
  wayOf: (id: string) => Point | undefined,
): VsdxAction[] {
  const changesOf = (line: VsdxConnector): VsdxAction[] => {
    const { connectorType, fromConnectionPosition, toConnectionPosition, routePoints, routeMode } = line
    if (connectorType !== 'elbow' || !fromConnectionPosition || !toConnectionPosition || wayOf(line.id)) return []
    const [from, to] = [line.fromShapeId, line.toShapeId].map((number) => gluedShape(elements, number))
    const isByHand = routePoints && routeMode !== 'auto'
    if (!from || !to || isByHand || from.rotation || to.rotation) return []
    const ways = [from, to].map(({ id }) => wayOf(id) ?? { x: 0, y: 0 })
    if (ways[0]!.x === ways[1]!.x && ways[0]!.y === ways[1]!.y) return []
    const sides = [sideOf(fromConnectionPosition), sideOf(toConnectionPosition)] as const
    const [start, end] = sides
    if (start === undefined || end === undefined) return []
    const isFacing = (one: VsdxElement, other: VsdxElement) =>
      gapsBetween(one, other)[start]! > 0 && gapsBetween(other, one)[end]! > 0
    const isBeside = start === end && Math.max(...gapsBetween(from, to)) < ROOM
    const nextFrom = shiftElement(from, ways[0]!.x, ways[0]!.y)
    const nextTo = shiftElement(to, ways[1]!.x, ways[1]!.y)
    if (!(isFacing(from, to) || isBeside) || isFacing(nextFrom, nextTo)) return []
    const next = sidesBetween(nextFrom, nextTo, [start, end])
    if (next[0] === start && next[1] === end) return []
    const glue = (name: 'from' | 'to', element: VsdxElement, side: number) => {
      const { index, ...point } = nearestConnectionSite(element, side)
      return glueChanges(name, { ...point, element, ...(index !== undefined && { site: index }) })
    }
    const changes = { ...glue('from', nextFrom, next[0]), ...glue('to', nextTo, next[1]) }
    return [{ type: 'element.update', pageId, elementId: line.id, changes }]
  }
  return elements.flatMap((element) => (element.kind === 'connector' ? changesOf(element) : []))
}
