/*
 * Converts the rows of a geometry section into path segments: moves, lines, cubic curves and
 * closings. Rows are drawn in order with one shared pen, because most of them give only where they
 * end and start where the pen stands. Arcs are brought down to a circle through three points,
 * splines to Bézier curves that are then written as cubics. A figure is closed when the next move
 * begins or the rows run out, so the last close is needed too.
 */
import { circleArc, multiply, type Matrix, type PathSegment, rotation } from '@/diagram/model'
import type { Row } from '../sheet/sheet'
import type { ShapeCells } from '../sheet/shape-cells'

/** The outline that a geometry section draws, in inches from the shape's lower left corner, y upwards. */
export function readOutline(shape: ShapeCells, section: string, width: number, height: number): PathSegment[] {
  const pen = new Pen()
  const rows = shape.rows(section)
  for (const [index, row] of rows.entries()) {
    const number = (name: string) => shape.rowNumber(section, row.key, name) ?? 0
    const text = (name: string) => shape.rowText(section, row.key, name) ?? ''
    // Knots are gathered only when a SplineStart row asks for them. The SplineKnot rows after it
    // match no case in draw and add nothing themselves.
    draw(pen, row, number, text, [width, height], () => splineKnots(shape, section, rows, index))
  }
  pen.close()
  return pen.segments
}

/** Inches between two places that are the same. */
const SAME_PLACE = 1e-8

/**
 * The position is kept apart from the segments, because curves and closings don't set it: each
 * caller passes the end that the file gives. `start` is an index into `segments`, not a
 * coordinate.
 */
class Pen {
  readonly segments: PathSegment[] = []
  x = 0
  y = 0
  /** Where the present figure begins. */
  private start = 0

  /** Files lead the line back to its start: there is one corner, not two. */
  close(): void {
    const { segments, start } = this
    const [first, last] = [segments[start], segments.at(-1)]
    // A move with a single segment stays open, and a figure that already ends in Z isn't closed
    // twice.
    if (segments.length - start < 3 || last!.type === 'Z') return
    const [x, y] = first!.points as [number, number]
    if (Math.hypot(this.x - x, this.y - y) > SAME_PLACE) return
    // Z draws the last straight edge itself, so a square of M and four L becomes M, three L and Z.
    // A curve must stay, as Z can't replace it, and so must the second line of a figure that has
    // only two.
    if (last!.type === 'L' && segments.length - start > 3) segments.pop()
    segments.push({ type: 'Z', points: [] })
  }

  move(x: number, y: number): void {
    this.close()
    // Taken after close, which still needs the old start and may change the number of segments.
    this.start = this.segments.length
    this.segments.push({ type: 'M', points: [x, y] })
    ;[this.x, this.y] = [x, y]
  }

  line(x: number, y: number): void {
    this.begin()
    this.segments.push({ type: 'L', points: [x, y] })
    ;[this.x, this.y] = [x, y]
  }

  add(curves: readonly PathSegment[], x: number, y: number): void {
    this.begin()
    this.segments.push(...curves)
    ;[this.x, this.y] = [x, y]
  }

  private begin(): void {
    // Rows that begin without a move start at (0, 0), as a path has to open with M.
    if (!this.segments.length) this.segments.push({ type: 'M', points: [this.x, this.y] })
  }
}

type Size = readonly [width: number, height: number]

function draw(
  pen: Pen,
  { type }: Row,
  number: (name: string) => number,
  text: (name: string) => string,
  [width, height]: Size,
  knots: () => SplineKnots,
): void {
  const [x, y] = [number('X'), number('Y')]
  switch (type) {
    case 'MoveTo':
      return pen.move(x, y)
    case 'LineTo':
      return pen.line(x, y)
    case 'RelMoveTo':
      return pen.move(x * width, y * height)
    case 'RelLineTo':
      return pen.line(x * width, y * height)
    case 'ArcTo':
      return bowedArc(pen, x, y, number('A'))
    case 'EllipticalArcTo':
      // A ratio of 0 or a missing one counts as 1, since the arc divides by it.
      return ellipticalArc(pen, x, y, number('A'), number('B'), number('C'), number('D') || 1)
    case 'RelEllipticalArcTo':
      return ellipticalArc(
        pen,
        x * width,
        y * height,
        number('A') * width,
        number('B') * height,
        number('C'),
        number('D') || 1,
      )
    case 'RelCubBezTo': {
      const points = [number('A') * width, number('B') * height, number('C') * width, number('D') * height]
      return pen.add([{ type: 'C', points: [...points, x * width, y * height] }], x * width, y * height)
    }
    // A quadratic curve as a cubic: each control point lies two thirds of the way from an end to
    // the middle one. With x from 0 over 3 to 6, they are at 2 and 4.
    case 'RelQuadBezTo': {
      const [endX, endY, midX, midY] = [x * width, y * height, number('A') * width, number('B') * height]
      const third = (from: number, to: number) => from + (2 * (to - from)) / 3
      const points = [third(pen.x, midX), third(pen.y, midY), third(endX, midX), third(endY, midY), endX, endY]
      return pen.add([{ type: 'C', points }], endX, endY)
    }
    case 'Ellipse': {
      // X and Y are the centre; the matrix takes (1, 0) of the unit circle to (A, B) and (0, 1) to
      // (C, D). The arc starts at angle 0, hence the move to (A, B).
      const place: Matrix = [number('A') - x, number('B') - y, number('C') - x, number('D') - y, x, y]
      pen.move(number('A'), number('B'))
      return pen.add([...circleArc(0, 2 * Math.PI, place), { type: 'Z', points: [] }], pen.x, pen.y)
    }
    case 'InfiniteLine': {
      // Far enough to leave any page.
      const [dx, dy] = [number('A') - x, number('B') - y]
      // Reaches 1000 inches both ways from (X, Y): points 2 inches apart give a factor of 500.
      // Equal points would divide by zero without the 1.
      const far = 1000 / (Math.hypot(dx, dy) || 1)
      pen.move(x - dx * far, y - dy * far)
      return pen.line(x + dx * far, y + dy * far)
    }
    case 'PolylineTo': {
      // A type of 0 means that the coordinates are shares of the width or height; otherwise they
      // are taken as inches. The row's own X and Y end the line.
      const [xType, yType, ...points] = functionNumbers(text('A'))
      for (let i = 0; i + 1 < points.length; i += 2) {
        pen.line(points[i]! * (xType === 0 ? width : 1), points[i + 1]! * (yType === 0 ? height : 1))
      }
      return pen.line(x, y)
    }
    case 'NURBSTo': {
      // After four leading numbers, the points come in fours: x, y, knot, weight. The first and
      // last control points aren't among them: they are the pen and the row's X and Y, with
      // weights in D and B and knots in C and A.
      const [lastKnot = 0, degree = 3, xType, yType, ...points] = functionNumbers(text('E'))
      const controls: Control[] = [[pen.x, pen.y, number('D') || 1]]
      const spline = [number('C')]
      for (let i = 0; i + 3 < points.length; i += 4) {
        controls.push([
          points[i]! * (xType === 0 ? width : 1),
          points[i + 1]! * (yType === 0 ? height : 1),
          points[i + 3] || 1,
        ])
        spline.push(points[i + 2]!)
      }
      controls.push([x, y, number('B') || 1])
      return pen.add(splineCurves(controls, [...spline, number('A'), lastKnot], degree), x, y)
    }
    case 'SplineStart': {
      const { controls, values, degree } = knots()
      const end = controls.at(-1)!
      return pen.add(splineCurves([[pen.x, pen.y, 1], ...controls], values, degree), end[0], end[1])
    }
  }
}

/** The numbers of "NURBS(…)" or "POLYLINE(…)". */
function functionNumbers(text: string): number[] {
  const inner = /\(([^)]*)\)/.exec(text)?.[1] ?? ''
  // What can't be read becomes 0 rather than being dropped, so that later numbers keep their
  // positions.
  return inner.split(',').map((one) => parseFloat(one) || 0)
}

/** `bow` is how far the arc's middle lies from the chord's, to the right of the way from start to end. */
function bowedArc(pen: Pen, x: number, y: number, bow: number): void {
  const [dx, dy] = [x - pen.x, y - pen.y]
  const chord = Math.hypot(dx, dy)
  if (!chord || Math.abs(bow) < 1e-9) return pen.line(x, y)
  // From (0, 0) to (2, 0) with a bow of 1, the middle is (1, -1): a half circle below the chord.
  ellipticalArc(pen, x, y, (pen.x + x) / 2 + (dy / chord) * bow, (pen.y + y) / 2 - (dx / chord) * bow, 0, 1)
}

/** An arc through a given point on the way, of an ellipse whose axis has that angle and is `ratio` times the other. */
function ellipticalArc(pen: Pen, x: number, y: number, midX: number, midY: number, angle: number, ratio: number): void {
  const degrees = (angle * 180) / Math.PI
  // In a frame where the ellipse is a circle.
  const flatten = multiply([1 / ratio, 0, 0, 1, 0, 0], rotation(-degrees))
  const flat = (px: number, py: number) =>
    [flatten[0] * px + flatten[2] * py, flatten[1] * px + flatten[3] * py] as const
  const [ax, ay] = flat(pen.x, pen.y)
  const [bx, by] = flat(midX, midY)
  const [cx, cy] = flat(x, y)
  const double = 2 * ((bx - ax) * (cy - ay) - (by - ay) * (cx - ax))
  const reach = Math.hypot(cx - ax, cy - ay)
  // Four times the area of the triangle of the three points. Near zero, measured against the
  // chord, they lie on one line or the ends coincide, and no circle can be found.
  if (Math.abs(double) < 1e-9 * Math.max(1e-9, reach * reach)) return pen.line(x, y)
  const [b2, c2] = [(bx - ax) ** 2 + (by - ay) ** 2, (cx - ax) ** 2 + (cy - ay) ** 2]
  const centreX = ax + ((cy - ay) * b2 - (by - ay) * c2) / double
  const centreY = ay + ((bx - ax) * c2 - (cx - ax) * b2) / double
  const radius = Math.hypot(ax - centreX, ay - centreY)
  const from = Math.atan2(ay - centreY, ax - centreX)
  const full = 2 * Math.PI
  const after = (value: number) => ((value % full) + full) % full
  // Both angles count counterclockwise from the start, from 0 to below a full turn. If the middle
  // comes before the end, the arc runs that way; otherwise it goes clockwise: middle 300° and end
  // 90° give a sweep of -270°.
  const middle = after(Math.atan2(by - centreY, bx - centreX) - from)
  const end = after(Math.atan2(cy - centreY, cx - centreX) - from)
  // Undoes `flatten` in reverse order: stretch first, then turn.
  const back = multiply(rotation(degrees), [ratio, 0, 0, 1, 0, 0])
  const place = multiply(back, [radius, 0, 0, radius, centreX, centreY])
  pen.add(circleArc(from, middle < end ? end : end - full, place), x, y)
}

type Control = readonly [x: number, y: number, weight: number]

interface SplineKnots {
  readonly controls: readonly Control[]
  readonly values: readonly number[]
  readonly degree: number
}

/** A spline's first row and the rows of knots that follow it. */
function splineKnots(shape: ShapeCells, section: string, rows: readonly Row[], start: number): SplineKnots {
  const number = (row: Row, name: string) => shape.rowNumber(section, row.key, name) ?? 0
  const first = rows[start]!
  const controls: Control[] = [[number(first, 'X'), number(first, 'Y'), 1]]
  // Knots stand in the order B, A, then A of each following row, and C last, as it closes the
  // list.
  const values = [number(first, 'B'), number(first, 'A')]
  for (const row of rows.slice(start + 1)) {
    if (row.type !== 'SplineKnot') break
    controls.push([number(row, 'X'), number(row, 'Y'), 1])
    values.push(number(row, 'A'))
  }
  return { controls, values: [...values, number(first, 'C')], degree: number(first, 'D') || 3 }
}

/** Cubic curves for a B-spline: exact up to the third degree without weights, else as close as eyes can tell. */
function splineCurves(controls: readonly Control[], given: readonly number[], wanted: number): PathSegment[] {
  // A degree needs at least one more control point than itself, so three points allow 2 at most.
  const degree = Math.max(1, Math.min(Math.round(wanted), controls.length - 1, 16))
  const knots = [...given]
  // Files give fewer knots than the curve needs; repeating the last one makes it end at its last
  // control point. Four points of degree 3 with 0, 0, 0, 0, 1 get three more 1s and make a single
  // curve.
  while (knots.length < controls.length + degree + 1) knots.push(knots.at(-1)!)
  // Multiplied by their weights, points can be mixed linearly; cubicPiece divides the weight out
  // again.
  const points = controls.map(([x, y, weight]) => [x * weight, y * weight, weight] as const)
  const isPlain = degree <= 3 && controls.every(([, , weight]) => weight === controls[0]![2])
  const curves: PathSegment[] = []
  for (let span = degree; span < controls.length; span++) {
    const [from, to] = [knots[span]!, knots[span + 1]!]
    // Repeated knots leave stretches of no length, which draw nothing.
    if (!(to > from)) continue
    // The curve's own control points between two knots.
    const bezier = Array.from({ length: degree + 1 }, (_, index) =>
      blossom(points, knots, span, degree, (level) => (level < index ? to : from)),
    )
    // Equal weights cancel out, so one cubic is exact up to degree 3. Otherwise eight pieces
    // follow the curve.
    const pieces = isPlain ? 1 : 8
    for (let piece = 0; piece < pieces; piece++) {
      curves.push(cubicPiece(bezier, piece / pieces, (piece + 1) / pieces))
    }
  }
  if (curves.length) return curves
  // Without any usable stretch, straight lines join the control points; the first is where the pen
  // already stands.
  return controls.slice(1).map(([x, y]) => ({ type: 'L', points: [x, y] }))
}

type Weighted = readonly [x: number, y: number, weight: number]

const mix = (a: Weighted, b: Weighted, share: number): Weighted => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
  a[2] + (b[2] - a[2]) * share,
]

/**
 * De Boor's scheme with an argument of its own for each level. Using `from` for some levels and
 * `to` for the rest yields the Bézier control points of that span; `from` throughout gives its
 * start.
 */
function blossom(
  points: readonly Weighted[],
  knots: readonly number[],
  span: number,
  degree: number,
  argument: (level: number) => number,
): Weighted {
  const row = points.slice(span - degree, span + 1)
  for (let level = 1; level <= degree; level++) {
    // Runs downwards, so that row[i - 1] still holds the value of the level before.
    for (let i = degree; i >= level; i--) {
      const [low, high] = [knots[span - degree + i]!, knots[span + 1 + i - level]!]
      row[i] = mix(row[i - 1]!, row[i]!, high > low ? (argument(level - 1) - low) / (high - low) : 0)
    }
  }
  return row[degree]!
}

/** The stretch of a curve between two shares of it, by its ends and its directions there. */
function cubicPiece(bezier: readonly Weighted[], from: number, to: number): PathSegment {
  const at = (share: number) => {
    let row = bezier
    // De Casteljau's steps stop at two points: mixing them gives the place, and their difference
    // times the degree gives the direction.
    while (row.length > 2) row = row.slice(1).map((point, i) => mix(row[i]!, point, share))
    const [x, y, weight] = mix(row[0]!, row[1]!, share)
    const slope = [0, 1, 2].map((i) => (row[1]![i]! - row[0]![i]!) * (bezier.length - 1)) as [number, number, number]
    return {
      x: x / weight,
      y: y / weight,
      dx: (slope[0] - (slope[2] * x) / weight) / weight,
      dy: (slope[1] - (slope[2] * y) / weight) / weight,
    }
  }
  // A cubic's inner points lie a third of the stretch along the directions at its ends: 1/24 for
  // one of eight pieces.
  const [a, b, third] = [at(from), at(to), (to - from) / 3]
  return {
    type: 'C',
    points: [a.x + a.dx * third, a.y + a.dy * third, b.x - b.dx * third, b.y - b.dy * third, b.x, b.y],
  }
}
