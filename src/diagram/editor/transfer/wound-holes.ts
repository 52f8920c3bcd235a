import { type DrawingGeometry, formatPathData, parsePathData, type PathSegment, type Point } from '@/graphics/shapes'

/*
 * Drawings fill whatever an outline goes around, and leave out only what it goes around the other way. Other editors leave
 * out each part that lies within another one, whichever way it runs.
 */

const CURVE_STEPS = 8
const MOST_PARTS = 500

function partsOf(segments: readonly PathSegment[]): PathSegment[][] {
  const parts: PathSegment[][] = []
  for (const segment of segments) {
    if (segment.type === 'M' || !parts.length) parts.push([])
    parts.at(-1)!.push(segment)
  }
  return parts
}

/** The corners of a part, with some points of its curves. */
function cornersOf(part: readonly PathSegment[]): Point[] {
  const corners: Point[] = []
  for (const { type, points } of part) {
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0, x3 = 0, y3 = 0] = points
    const from = corners.at(-1)
    if (type !== 'C' || !from) {
      if (type !== 'Z') corners.push({ x: x1, y: y1 })
      continue
    }
    for (let step = 1; step <= CURVE_STEPS; step++) {
      const t = step / CURVE_STEPS
      const at = (a: number, b: number, c: number, d: number) =>
        a * (1 - t) ** 3 + 3 * b * t * (1 - t) ** 2 + 3 * c * t ** 2 * (1 - t) + d * t ** 3
      corners.push({ x: at(from.x, x1, x2, x3), y: at(from.y, y1, y2, y3) })
    }
  }
  return corners
}

const sides = (corners: readonly Point[]): (readonly [Point, Point])[] =>
  corners.map((corner, index) => [corner, corners[(index + 1) % corners.length]!])

const areaOf = (corners: readonly Point[]): number =>
  sides(corners).reduce((sum, [a, b]) => sum + a.x * b.y - b.x * a.y, 0)

const holds = (corners: readonly Point[], { x, y }: Point): boolean =>
  sides(corners).filter(([a, b]) => a.y > y !== b.y > y && x < a.x + ((y - a.y) * (b.x - a.x)) / (b.y - a.y)).length %
    2 ===
  1

/** The same part, run through from its end. */
function reversed(part: readonly PathSegment[]): PathSegment[] {
  const drawn = part.filter(({ type }) => type !== 'Z')
  const ends = drawn.map(({ points }) => points.slice(-2))
  const back = drawn.slice(1).map(({ type, points }, index): PathSegment => {
    const [x, y] = ends[index]!
    return type === 'C'
      ? { type, points: [points[2]!, points[3]!, points[0]!, points[1]!, x!, y!] }
      : { type: 'L', points: [x!, y!] }
  })
  const isClosed = drawn.length < part.length
  return [
    { type: 'M', points: ends.at(-1)! },
    ...back.toReversed(),
    ...(isClosed ? [{ type: 'Z', points: [] } as const] : []),
  ]
}

function wound(data: string): string {
  const parts = partsOf(parsePathData(data))
  if (parts.length < 2 || parts.length > MOST_PARTS) return data
  const corners = parts.map(cornersOf)
  const turned = parts.map((part, index) => {
    const [first, second = first] = corners[index]!
    const middle = { x: (first!.x + second!.x) / 2, y: (first!.y + second!.y) / 2 }
    const isHole = corners.filter((others, other) => other !== index && holds(others, middle)).length % 2 === 1
    return areaOf(corners[index]!) > 0 === isHole ? reversed(part) : part
  })
  return formatPathData(turned.flat())
}

/** An outline of another editor, with its holes. */
export const withWoundHoles = (geometry: DrawingGeometry): DrawingGeometry => ({
  ...geometry,
  paths: geometry.paths.map((path) => (path.noFill ? path : { ...path, d: wound(path.d) })),
})
