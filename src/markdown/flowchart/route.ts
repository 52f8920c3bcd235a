import { rankGap, type Box } from './layout'
import type { FlowchartEdge } from './parse'

export interface Point {
  readonly x: number
  readonly y: number
}

/** The way of an edge, and where the middle of its label stands. */
export interface Route {
  readonly corners: readonly Point[]
  readonly label: Point
}

const elbowRadius = 6
const arrowLength = 7
const laneGap = 16
/** Between a row of boxes and an edge along it, above the labels between two rows. */
const rowGap = 8

/** Routes are worked out as if ranks went down; for ranks to the right the axes change places. */
const turnBox = (box: Box, vertical: boolean): Box =>
  vertical ? box : { x: box.y, y: box.x, width: box.height, height: box.width }
const turnBack = ({ corners, label }: Route, vertical: boolean): Route => {
  const turn = ({ x, y }: Point): Point => (vertical ? { x, y } : { x: y, y: x })
  return { corners: corners.map(turn), label: turn(label) }
}

type Ends = Pick<FlowchartEdge, 'head' | 'tail'>

/** From the side of one box to the facing side of the other, in at most two bends. The label has room at the bend. */
export function directRoute(
  from: Box,
  to: Box,
  vertical: boolean,
  { head, tail }: Ends,
  label: Pick<Box, 'width' | 'height'>,
): Route {
  const [a, b] = [turnBox(from, vertical), turnBox(to, vertical)]
  const isDown = b.y + b.height / 2 >= a.y + a.height / 2
  const sign = isDown ? 1 : -1
  const start = { x: a.x + a.width / 2, y: (isDown ? a.y + a.height : a.y) + (tail ? arrowLength * sign : 0) }
  const end = { x: b.x + b.width / 2, y: (isDown ? b.y : b.y + b.height) - (head ? arrowLength * sign : 0) }
  if (Math.abs(end.x - start.x) < 1) {
    return turnBack({ corners: [start, end], label: { x: start.x, y: (start.y + end.y) / 2 } }, vertical)
  }
  // An edge past other ranks bends only before its end, so that it doesn't run behind their nodes.
  const isLong = Math.abs(end.y - start.y) > 2 * rankGap
  const room = Math.max(rankGap, (vertical ? label.height : label.width) + 2 * arrowLength) / 2
  const middle = isLong ? end.y - room * sign : (start.y + end.y) / 2
  const corners = [start, { x: start.x, y: middle }, { x: end.x, y: middle }, end]
  return turnBack({ corners, label: { x: (start.x + end.x) / 2, y: middle } }, vertical)
}

/** Whether one of the boxes stands in the way. */
export const isBlocked = ({ corners }: Route, boxes: readonly Box[]): boolean =>
  corners.slice(1).some((end, index) => {
    const start = corners[index]!
    return boxes.some(
      ({ x, y, width, height }) =>
        Math.min(start.x, end.x) < x + width - 1 &&
        Math.max(start.x, end.x) > x + 1 &&
        Math.min(start.y, end.y) < y + height - 1 &&
        Math.max(start.y, end.y) > y + 1,
    )
  })

/** Whether an edge leads to a box that stands before the one it comes from. */
export const leadsBack = (from: Box, to: Box, vertical: boolean): boolean => {
  const [a, b] = [turnBox(from, vertical), turnBox(to, vertical)]
  return b.y + b.height <= a.y
}

/** Where a way around the others leaves a box, enters the next one, and at which side of all it runs. */
export interface Detour {
  readonly side: 'far' | 'near'
  /** Between neighbours, a box can be left only below them. */
  readonly leaves: 'side' | 'below'
  readonly enters: 'side' | 'above'
}

/** The usual ones first. */
export const detours: readonly Detour[] = (
  [
    ['side', 'side'],
    ['below', 'side'],
    ['side', 'above'],
    ['below', 'above'],
  ] as const
).flatMap(([leaves, enters]) => (['far', 'near'] as const).map((side) => ({ side, leaves, enters })))

/** Around everything between the two boxes, along a lane of its own beside the others. */
export function detour(
  from: Box,
  to: Box,
  vertical: boolean,
  { head, tail }: Ends,
  others: readonly Box[],
  label: Pick<Box, 'width' | 'height'>,
  { side, leaves, enters }: Detour,
): Route {
  const place = (box: Box): Box => {
    const turned = turnBox(box, vertical)
    return side === 'far' ? turned : { ...turned, x: -turned.x - turned.width }
  }
  const placeBack = ({ x, y }: Point): Point => (side === 'far' ? { x, y } : { x: -x, y })
  const [a, b, ...around] = [from, to, ...others].map(place) as [Box, Box, ...Box[]]
  const neighbours = (box: Box) =>
    [box, ...around].filter(({ y, height }) => y < box.y + box.height + rowGap && y + height > box.y - rowGap)
  const [out, into] = [tail ? arrowLength : 0, head ? arrowLength : 0]
  const start: Point[] = [{ x: a.x + a.width + out, y: a.y + a.height / 2 }]
  if (leaves === 'below') {
    const x = a.x + a.width / 2
    const below = Math.max(...neighbours(a).map(({ y, height }) => y + height)) + rowGap
    start.splice(0, 1, { x, y: a.y + a.height + out }, { x, y: below })
  }
  const end: Point[] = [{ x: b.x + b.width + into, y: b.y + b.height / 2 }]
  if (enters === 'above') {
    const x = b.x + b.width / 2
    const above = Math.min(...neighbours(b).map(({ y }) => y)) - rowGap
    end.splice(0, 1, { x, y: above }, { x, y: b.y - into })
  }
  const [first, last] = [start.at(-1)!.y, end[0]!.y]
  const [top, bottom] = [Math.min(a.y, b.y, last), Math.max(a.y + a.height, b.y + b.height, first)]
  const passed = around.filter(({ y, height }) => y < bottom && y + height > top)
  const edge = Math.max(...[a, b, ...passed].map(({ x, width }) => x + width))
  const lane = edge + Math.max(laneGap, (vertical ? label.width : label.height) / 2 + 6)
  const corners = [...start, { x: lane, y: first }, { x: lane, y: last }, ...end]
  const middle = { x: lane, y: (first + last) / 2 }
  return turnBack({ corners: corners.map(placeBack), label: placeBack(middle) }, vertical)
}

/** To hundredths of a pixel. */
export const round = (value: number) => Math.round(value * 100) / 100

/** The way as a path with round bends. */
export function pathOf(corners: readonly Point[]): string {
  const write = ({ x, y }: Point) => `${round(x)} ${round(y)}`
  const towards = (from: Point, to: Point): Point => {
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    const share = length && Math.min(elbowRadius, length / 2) / length
    return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }
  }
  const bends = corners.slice(1, -1).map((corner, index) => {
    const [before, after] = [corners[index]!, corners[index + 2]!]
    return `L${write(towards(corner, before))}Q${write(corner)} ${write(towards(corner, after))}`
  })
  return `M${write(corners[0]!)}${bends.join('')}L${write(corners.at(-1)!)}`
}
