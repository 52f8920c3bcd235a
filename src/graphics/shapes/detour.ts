import type { Box } from './arrangement'
import type { Point } from './drawing-element'

/** How a line gets past the shapes that it joins, where its usual way would run through them. */

export interface LeavingEnd {
  readonly point: Point
  /** Along x or y, away from the shape. */
  readonly direction: Point
  /** What the end holds on to. */
  readonly box?: Box
}

/** How far the line keeps away from the shapes. */
const CLEARANCE = 24
/** Lines may touch an edge. */
const EDGE = 0.5
/** Narrower gaps between shapes seem closed: a line in one looks like their outlines. */
const NARROWEST_GAP = 8
const MOST_BENDS = 4
/** Each finds what else is in the way. */
const MOST_TRIES = 4
/** A way that saves less isn't worth running closer to the shapes. */
const LONG = 8 * CLEARANCE
/** Trying all places beside more boxes would take too long. */
const MOST_CLOSE = 6

/** Whether a line of horizontal and vertical pieces runs through a box. */
export function runsThrough(route: readonly Point[], { x, y, width, height }: Box): boolean {
  return route.slice(1).some((end, i) => {
    const start = route[i]!
    return (
      Math.max(start.x, end.x) > x + EDGE &&
      Math.min(start.x, end.x) < x + width - EDGE &&
      Math.max(start.y, end.y) > y + EDGE &&
      Math.min(start.y, end.y) < y + height - EDGE
    )
  })
}

/** Whether a piece of a line runs back on the one before it. */
const turnsRound = (route: readonly Point[]): boolean =>
  route.slice(2).some((next, i) => {
    const [before, bend] = [route[i]!, route[i + 1]!]
    return (bend.x - before.x) * (next.x - bend.x) + (bend.y - before.y) * (next.y - bend.y) < 0
  })

/** The point where the line comes out of its own shape: some places to hold on to lie within. */
function outside({ point, direction, box }: LeavingEnd): Point {
  if (!box) return point
  const { x, y, width, height } = box
  const isWithin = point.x > x && point.x < x + width && point.y > y && point.y < y + height
  if (!isWithin) return point
  return direction.x
    ? { x: direction.x > 0 ? x + width : x, y: point.y }
    : { x: point.x, y: direction.y > 0 ? y + height : y }
}

type Span = readonly [low: number, high: number]

/**
 * Where a line may turn along one axis: half-way through each gap between the boxes that is at least as wide, and beyond
 * them on either side.
 */
function turningPlaces(spans: readonly Span[], narrowest: number): number[] {
  const [first, ...rest] = spans.toSorted((a, b) => a[0] - b[0])
  const gaps: number[] = []
  let reach = first![1]
  for (const [low, high] of rest) {
    if (low > reach && low - reach >= narrowest) gaps.push((reach + low) / 2)
    reach = Math.max(reach, high)
  }
  return [...gaps, first![0] - CLEARANCE, reach + CLEARANCE]
}

/** Beside each of the boxes, but not on the edge of another. */
function placesBeside(spans: readonly Span[]): number[] {
  const isOnEdge = (place: number) => spans.flat().some((edge) => Math.abs(edge - place) < CLEARANCE / 2)
  return spans.flatMap(([low, high]) => [low - CLEARANCE, high + CLEARANCE]).filter((place) => !isOnEdge(place))
}

const lengthOf = (route: readonly Point[]) =>
  route.slice(1).reduce((sum, end, i) => sum + Math.abs(end.x - route[i]!.x) + Math.abs(end.y - route[i]!.y), 0)

interface Way {
  readonly bends: readonly Point[]
  readonly length: number
}

/** How far the bends lie from a line of horizontal and vertical pieces. */
function distanceFrom(route: readonly Point[], bends: readonly Point[]): number {
  const outside = (value: number, a: number, b: number) => Math.max(Math.min(a, b) - value, value - Math.max(a, b), 0)
  const distances = bends.map(({ x, y }) =>
    Math.min(...route.slice(1).map((b, i) => outside(x, route[i]!.x, b.x) + outside(y, route[i]!.y, b.y))),
  )
  return distances.reduce((sum, distance) => sum + distance, 0)
}

/**
 * The shortest way with as few bends as it takes to keep out of all boxes; of several, the one that stays nearest to the
 * usual one.
 */
function wayPast(
  start: LeavingEnd,
  end: LeavingEnd,
  boxes: readonly Box[],
  usual: readonly Point[],
  narrowestGap: number,
): Point[] | undefined {
  const [from, to] = [start.point, end.point]
  const ends = [from, to].map(({ x, y }) => ({ x, y, width: 0, height: 0 }))
  const across = [...ends, ...boxes].map(({ x, width }): Span => [x, x + width])
  const down = [...ends, ...boxes].map(({ y, height }): Span => [y, y + height])
  let places = { x: turningPlaces(across, narrowestGap), y: turningPlaces(down, narrowestGap) }
  /** The line goes the right way out of an end when its first bend lies ahead of it. */
  const isAhead = ({ point, direction }: LeavingEnd, bend: Point) =>
    (bend.x - point.x) * direction.x + (bend.y - point.y) * direction.y > 0
  const isUpright = start.direction.x === 0
  const endsUpright = end.direction.x === 0

  /** All ways with that many bends, each at a turning place; the last one follows from the end. */
  function* ways(bends: readonly Point[], count: number): Generator<readonly Point[]> {
    const last = bends.at(-1) ?? from
    const isVertical = bends.length % 2 === 0 ? isUpright : !isUpright
    if (bends.length === count - 1) {
      yield [...bends, isVertical ? { x: last.x, y: to.y } : { x: to.x, y: last.y }]
      return
    }
    for (const place of isVertical ? places.y : places.x) {
      yield* ways([...bends, isVertical ? { x: last.x, y: place } : { x: place, y: last.y }], count)
    }
  }
  /** The shortest one with that many bends, if it is so much shorter than another. */
  const shortest = (count: number, other?: Way, by = 0.01): Way | undefined => {
    let best = other
    for (const bends of ways([], count)) {
      if (!isAhead(start, bends[0]!) || !isAhead(end, bends.at(-1)!)) continue
      const way = [from, ...bends, to]
      const length = lengthOf(way)
      const isShorter = !best || length <= best.length - (best === other ? by : 0.01)
      const isAsShort = best && !other && length < best.length + 0.01
      if (!isShorter && !(isAsShort && distanceFrom(usual, bends) < distanceFrom(usual, best!.bends) - 0.01)) continue
      if (!boxes.some((box) => runsThrough(way, box))) best = { bends, length }
    }
    return best
  }
  // Lines that leave and arrive along the same axis have an even number of bends.
  for (let count = isUpright === endsUpright ? 2 : 1; count <= MOST_BENDS; count += 2) {
    const best = shortest(count)
    if (!best) continue
    if (count < 3 || boxes.length > MOST_CLOSE) return [...best.bends]
    // Boxes that overlap sideways leave no gap, and round them all may be a long way.
    places = { x: [...places.x, ...placesBeside(across)], y: [...places.y, ...placesBeside(down)] }
    return [...shortest(count, best, LONG)!.bends]
  }
  return undefined
}

/**
 * The bends of a line that passes by both shapes and, as far as possible, `others`; nothing when `route`, its usual way
 * from start to end, does so already and has no dead end.
 */
export function detour(
  start: LeavingEnd,
  end: LeavingEnd,
  route: readonly Point[],
  others: readonly Box[] = [],
): Point[] | undefined {
  const [from, to] = [start, end].map((one) => ({ ...one, point: outside(one) })) as [LeavingEnd, LeavingEnd]
  let boxes = [start, end].flatMap(({ box }) => box ?? [])
  let way = route.slice(1, -1)
  let found: Point[] | undefined
  // Right along the edge of a shape it wouldn't run through that.
  const isPlain = !turnsRound(route)
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const isMet = (box: Box) => runsThrough([from.point, ...way, to.point], box)
    const met = others.filter((box) => !boxes.includes(box) && isMet(box))
    if (!met.length && (found || (isPlain && !boxes.some(isMet)))) return found
    boxes = [...boxes, ...met]
    const next = wayPast(from, to, boxes, route, NARROWEST_GAP) ?? wayPast(from, to, boxes, route, 0)
    if (!next) return found
    way = found = next
  }
  return found
}
