import {
  type DrawingGeometry,
  formatPathData,
  parsePathData,
  type PathSegment,
  type Point,
  pointsAlongPath,
} from '@/graphics/shapes'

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
  const corners = parts.map((part) => pointsAlongPath(part, CURVE_STEPS))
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
