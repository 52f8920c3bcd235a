/*
 * Builds Path2D objects from rectangles, point lists and vector paths whose points carry type
 * bytes. vectorOutline maps its points itself, while the other two take coordinates as they come.
 */
import type { VectorPath } from '../drawing-objects'
import type { Point, Rect } from '../geometry'

export function rectanglesPath(rects: readonly Rect[], around?: Rect): Path2D {
  const path = new Path2D()
  for (const { left, top, right, bottom } of around ? [around, ...rects] : rects) {
    path.rect(left, top, right - left, bottom - top)
  }
  return path
}

export function addPolygon(path: Path2D, points: readonly Point[], isClosed = true): void {
  points.forEach(({ x, y }, index) => (index === 0 ? path.moveTo(x, y) : path.lineTo(x, y)))
  if (isClosed && points.length > 0) path.closePath()
}

const CURVE = 3
const CLOSE = 0x80

export function vectorOutline({ points, pointTypes }: VectorPath, map: (point: Point) => Point): Path2D {
  const path = new Path2D()
  const count = Math.min(points.length, pointTypes.length)
  for (let index = 0; index < count; index++) {
    const type = pointTypes[index]!
    const point = map(points[index]!)
    if ((type & 15) === 0) {
      path.moveTo(point.x, point.y)
      continue
    }
    // A curve takes three entries, so index moves on by two and the close flag below is read from
    // the curve's end point. With fewer than three entries left, the point becomes the end of a
    // line.
    if ((type & 15) === CURVE && index + 2 < count) {
      const second = map(points[index + 1]!)
      const end = map(points[index + 2]!)
      path.bezierCurveTo(point.x, point.y, second.x, second.y, end.x, end.y)
      index += 2
    } else path.lineTo(point.x, point.y)
    if (pointTypes[index]! & CLOSE) path.closePath()
  }
  return path
}
