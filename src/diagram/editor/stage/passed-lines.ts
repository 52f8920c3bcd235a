import type { JoiningLine } from '@/ui/canvas'
import type { Point, VsdxAction, VsdxConnector, VsdxElement, VsdxPage } from '../../model'
import { boxOf, gluedShape, pointOn, positionOn, shiftElement } from '../../model'
import { nearestConnectionSite, nearestSide, SIDE_MIDDLES } from '../commands/glue'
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

/** Whether a line goes on ahead from both of its ends, straight or round one corner, for more than so many pixels. */
function leadsAhead(
  shapes: readonly [VsdxElement, VsdxElement],
  positions: readonly [Point, Point],
  sides: readonly [number, number],
  least = 0,
): boolean {
  const [start, end] = [pointOn(shapes[0], positions[0]), pointOn(shapes[1], positions[1])]
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const ahead = [-dy, dx, dy, -dx]
  return ahead[sides[0]]! > least && ahead[sides[1]]! < -least
}

/**
 * The sides by which two shapes are joined from now on: the present ones, turned round where the other shape has passed
 * them, so that lines from several sides of a shape stay apart, also where they lead round one corner; else those on the
 * shortest way, or the same one where there is no room between the shapes.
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
  const corners = [[start, (end + 2) % 4] as const, [(start + 2) % 4, end] as const]
  const corner = corners.find((sides) => {
    const middles = [SIDE_MIDDLES[sides[0]]!, SIDE_MIDDLES[sides[1]]!] as const
    return (start + end) % 2 && leadsAhead([from, to], middles, sides, ROOM)
  })
  if (corner) return corner
  const widest = gaps.indexOf(Math.max(...gaps))
  return gaps[widest]! < ROOM ? [start, start] : [widest, (widest + 2) % 4]
}

/** An end of a line at its `0` beginning or `1` arrowhead. */
type End = 0 | 1

/** A line between two shapes, which stand where they will be. */
interface Join {
  readonly line: VsdxConnector
  readonly shapes: readonly [VsdxElement, VsdxElement]
  readonly before: readonly [number, number]
  readonly sides: [number, number]
  /** Whether an end is fixed there. Ends beside the middle of a side were put there by hand, others find a side by themselves. */
  readonly isInMiddle: readonly [boolean, boolean]
}

const lengthOf = ({ shapes: [from, to] }: Join) =>
  Math.abs(from.x + from.width / 2 - to.x - to.width / 2) + Math.abs(from.y + from.height / 2 - to.y - to.height / 2)

/**
 * Where a line has turned to a side that another one leaves, the longer of the two takes a free side: nobody could tell
 * them apart on their common way. Lines may arrive together.
 */
function partLines(joins: readonly Join[]): void {
  const placeOf = ({ shapes, sides }: Join, end: End) => `${sides[end]} ${shapes[end].id}`
  const ends = joins.flatMap((join) => ([0, 1] as const).map((end) => ({ join, end })))
  const rivalsOf = (join: Join, end: End, place = placeOf(join, end)) =>
    ends.filter((one) => one.join !== join && placeOf(one.join, one.end) === place && !(end && one.end))
  const freeSide = (join: Join, end: End) => {
    const [shape, other] = [join.shapes[end], join.shapes[end ? 0 : 1]]
    const gaps = gapsBetween(shape, other).map((gap) => Math.max(gap, 0))
    // Lines run down and to the right where both ways are alike.
    const [first, second] = join.sides[end] % 2 ? (end ? [0, 2] : [2, 0]) : end ? [3, 1] : [1, 3]
    const order = gaps[first!]! >= gaps[second!]! ? [first!, second!] : [second!, first!]
    const rivals = order.map((side) => rivalsOf(join, end, `${side} ${shape.id}`))
    const free = rivals.findIndex((ones) => !ones.length)
    // At least none leaves there.
    return order[free < 0 ? rivals.findIndex((ones) => ones.every((one) => one.end)) : free]
  }
  const turned = ends.filter(({ join, end }) => join.sides[end] !== join.before[end])
  for (const { join, end } of turned) {
    const [rival] = rivalsOf(join, end)
    const both = rival ? [{ join, end }, rival].toSorted((a, b) => lengthOf(b.join) - lengthOf(a.join)) : []
    for (const one of both) {
      const side = one.join.isInMiddle[one.end] ? freeSide(one.join, one.end) : undefined
      if (side === undefined) continue
      one.join.sides[one.end] = side
      break
    }
  }
}

/**
 * Lines between two sides that faced each other take other sides once the shapes have passed each other, instead of
 * running around them. Lines that were led elsewhere, or bent by hand, keep their ends.
 */
export function passedLines(
  { id: pageId, elements }: Pick<VsdxPage, 'id' | 'elements'>,
  /** How far an element is moved, by its id; nothing for one that stays. */
  wayOf: (id: string) => Point | undefined,
): VsdxAction[] {
  const joinOf = (line: VsdxConnector): Join[] => {
    const { connectorType, fromConnectionPosition, toConnectionPosition, routePoints, routeMode } = line
    const [from, to] = [line.fromShapeId, line.toShapeId].map((number) => gluedShape(elements, number))
    if (!from || !to || from.rotation || to.rotation) return []
    const ways = [from, to].map(({ id }) => wayOf(id) ?? { x: 0, y: 0 })
    const isTogether = ways[0]!.x === ways[1]!.x && ways[0]!.y === ways[1]!.y
    const isFixed = fromConnectionPosition && toConnectionPosition
    // Its free ends look for other sides as soon as its shapes are moved.
    if (!isFixed && !isTogether) return []
    const positions = [
      fromConnectionPosition ?? positionOn(from, line),
      toConnectionPosition ?? positionOn(to, { x: line.x + line.width, y: line.y + line.height }),
    ] as const
    const isByHand = connectorType !== 'elbow' || (routePoints && routeMode !== 'auto') || wayOf(line.id)
    const middles = isByHand || !isFixed ? [] : positions.map(sideOf)
    const isInMiddle = [middles[0] !== undefined, middles[1] !== undefined] as const
    const before = [middles[0] ?? nearestSide(positions[0]), middles[1] ?? nearestSide(positions[1])] as const
    const shapes = [shiftElement(from, ways[0]!.x, ways[0]!.y), shiftElement(to, ways[1]!.x, ways[1]!.y)] as const
    const isFacing = (one: VsdxElement, other: VsdxElement) =>
      gapsBetween(one, other)[before[0]]! > 0 && gapsBetween(other, one)[before[1]]! > 0
    const isBeside = before[0] === before[1] && Math.max(...gapsBetween(from, to)) < ROOM
    const isAhead = (pair: readonly [VsdxElement, VsdxElement]) => leadsAhead(pair, positions, before)
    const hasPassed =
      !isTogether &&
      !leadsAhead(shapes, positions, before, ROOM) &&
      (((isFacing(from, to) || isBeside) && !isFacing(...shapes)) || (isAhead([from, to]) && !isAhead(shapes)))
    /** The other shape has passed one end only, as where a line had left its step on the far side. */
    const turnedAlone = (end: End) => {
      const other: End = end ? 0 : 1
      const [side, pair] = [before[end], [from, to] as const]
      const after = gapsBetween(shapes[end], shapes[other])
      const isPassed = gapsBetween(pair[end], pair[other])[side]! > 0 && after[side]! <= 0
      return isPassed && after[(side + 2) % 4]! >= ROOM ? (side + 2) % 4 : side
    }
    const alone = isTogether ? before : ([turnedAlone(0), turnedAlone(1)] as const)
    const sides = hasPassed ? sidesBetween(...shapes, before) : alone
    const isKept = sides.every((side, end) => side === before[end] || isInMiddle[end])
    return [{ line, shapes, before, sides: isKept ? [...sides] : [...before], isInMiddle }]
  }
  const joins = elements.flatMap((element) => (element.kind === 'connector' ? joinOf(element) : []))
  if (joins.some(({ sides, before }) => sides.some((side, end) => side !== before[end]))) partLines(joins)
  return joins.flatMap(({ line, shapes, sides, before, isInMiddle }): VsdxAction[] => {
    if (sides.every((side, end) => side === before[end])) return []
    const glue = (name: 'from' | 'to', end: End) => {
      if (!isInMiddle[end]) return undefined
      const { index, ...point } = nearestConnectionSite(shapes[end], sides[end])
      return glueChanges(name, { ...point, element: shapes[end], ...(index !== undefined && { site: index }) })
    }
    return [{ type: 'element.update', pageId, elementId: line.id, changes: { ...glue('from', 0), ...glue('to', 1) } }]
  })
}

/** The connectors of a page, with the elements that they join. */
export const joiningLines = ({ elements }: Pick<VsdxPage, 'elements'>): readonly JoiningLine[] =>
  elements.flatMap((line) => {
    if (line.kind !== 'connector') return []
    const [from, to] = [line.fromShapeId, line.toShapeId].map((number) => gluedShape(elements, number)?.id)
    return [{ ...(from && { from }), ...(to && { to }), width: line.width, height: line.height }]
  })
