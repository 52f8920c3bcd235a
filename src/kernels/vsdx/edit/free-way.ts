import { parsePathData, type Point, presetOutline, type ShapeGeometry, type VsdxShape } from '@/diagram/model'

/** Ways along the axes, up, right, down and left. */
const WAYS: readonly Point[] = [
  { x: 0, y: -1 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
]
const PIECES = 8
/** Shares of the way out at which it is looked whether the shape is there. */
const LOOKS = [0.1, 0.3, 0.5, 0.7, 0.9]
/** In shares of the box: what is nearer to its edge lies on it. */
const EDGE = 0.01

type Corners = readonly Point[]
const known = new WeakMap<ShapeGeometry, readonly Corners[]>()

/** The filled outlines of a shape, curves in straight pieces, in shares of its box. */
function outlinesOf(geometry: ShapeGeometry): readonly Corners[] {
  let outlines = known.get(geometry)
  if (outlines) return outlines
  const { width, height, minX = 0, minY = 0 } = geometry
  const place = (x: number, y: number): Point => ({ x: (x - minX) / width, y: (y - minY) / height })
  const shown = geometry.paths.filter(({ noFill, transform }) => !noFill && !transform)
  outlines = shown.map(({ d }) => {
    const corners: Point[] = []
    for (const { type, points } of parsePathData(d)) {
      const [a, b, c, e, f, g] = points as [number, number, number, number, number, number]
      if (type === 'M' || type === 'L') corners.push(place(a, b))
      if (type !== 'C') continue
      const from = corners.at(-1)!
      const [first, second, to] = [place(a, b), place(c, e), place(f, g)]
      for (let piece = 1; piece <= PIECES; piece++) {
        const t = piece / PIECES
        const at = (axis: 'x' | 'y') =>
          (1 - t) ** 3 * from[axis] +
          3 * (1 - t) ** 2 * t * first[axis] +
          3 * (1 - t) * t ** 2 * second[axis] +
          t ** 3 * to[axis]
        corners.push({ x: at('x'), y: at('y') })
      }
    }
    return corners
  })
  known.set(geometry, outlines)
  return outlines
}

function isWithin(corners: Corners, { x, y }: Point): boolean {
  let isInside = false
  for (const [i, a] of corners.entries()) {
    const b = corners[(i + 1) % corners.length]!
    if (a.y > y !== b.y > y && x < a.x + ((y - a.y) * (b.x - a.x)) / (b.y - a.y)) isInside = !isInside
  }
  return isInside
}

/**
 * The way by which a line leaves a place on a shape's outline: the usual one, unless that leads through the shape. From a
 * wave or a notch within the box it is the shortest free one.
 */
export function freeWay(geometry: ShapeGeometry | undefined, { x, y }: Point, usual: Point): Point {
  const isOnEdge = Math.min(x, y, 1 - x, 1 - y) < EDGE
  if (isOnEdge || !geometry?.paths.length || !geometry.width || !geometry.height) return usual
  const outlines = outlinesOf(geometry)
  const lengthOf = (way: Point) => (way.x ? (way.x > 0 ? 1 - x : x) : way.y > 0 ? 1 - y : y)
  const isFree = (way: Point) =>
    LOOKS.every((share) => {
      const length = share * lengthOf(way)
      const point = { x: x + way.x * length, y: y + way.y * length }
      return !outlines.some((corners) => isWithin(corners, point))
    })
  if (isFree(usual)) return usual
  return WAYS.filter(isFree).sort((a, b) => lengthOf(a) - lengthOf(b))[0] ?? usual
}

/** Whether a place on the edge of a shape's box, in shares of that, lies on its outline: not beside the tip of a decision. */
export function isOnOutline(shape: VsdxShape, { x, y }: Point): boolean {
  const own = shape.geometry?.paths.length ? shape.geometry : undefined
  const drawn = { width: 100, height: 100, paths: [{ d: presetOutline({ ...shape, width: 100, height: 100 }) }] }
  const inward = (share: number) => Math.min(1 - 2 * EDGE, Math.max(2 * EDGE, share))
  return outlinesOf(own ?? drawn).some((corners) => isWithin(corners, { x: inward(x), y: inward(y) }))
}
