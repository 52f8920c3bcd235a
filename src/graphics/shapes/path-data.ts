import type { Point } from './drawing-element'

/**
 * SVG path data as plain segments. Arcs and quadratic curves become cubic ones, so that outlines can be turned,
 * stretched and mirrored, and written into files, by moving their points.
 */
export interface PathSegment {
  readonly type: 'M' | 'L' | 'C' | 'Z'
  /** Pairs of x and y: one for M and L, three for C, none for Z. */
  readonly points: readonly number[]
}

/** As in SVG: x' = a x + c y + e, y' = b x + d y + f. */
export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

export const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0]

/** What comes of applying `inner` first, then `outer`. */
export function multiply(outer: Matrix, inner: Matrix): Matrix {
  const [a, b, c, d, e, f] = outer
  const [g, h, i, j, k, l] = inner
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f]
}

/** About the origin, degrees clockwise where y points down. */
export function rotation(degrees: number): Matrix {
  const angle = (degrees * Math.PI) / 180
  return [Math.cos(angle), Math.sin(angle), -Math.sin(angle), Math.cos(angle), 0, 0]
}

export function rotationAbout(degrees: number, x: number, y: number): Matrix {
  return multiply(multiply([1, 0, 0, 1, x, y], rotation(degrees)), [1, 0, 0, 1, -x, -y])
}

/** Takes back what the matrix does; nothing for one that makes everything flat. */
export function inverse([a, b, c, d, e, f]: Matrix): Matrix | undefined {
  const area = a * d - b * c
  if (Math.abs(area) < 1e-12) return undefined
  return [d / area, -b / area, -c / area, a / area, (c * f - d * e) / area, (b * e - a * f) / area]
}

export function transformPoint([a, b, c, d, e, f]: Matrix, x: number, y: number): [x: number, y: number] {
  return [a * x + c * y + e, b * x + d * y + f]
}

export function transformPath(segments: readonly PathSegment[], matrix: Matrix): PathSegment[] {
  return segments.map(({ type, points }) => {
    const moved: number[] = []
    for (let i = 0; i < points.length; i += 2) moved.push(...transformPoint(matrix, points[i]!, points[i + 1]!))
    return { type, points: moved }
  })
}

const ARGUMENTS: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 }

/** Reads path data up to the first thing that makes no sense, as SVG does. */
export function parsePathData(data: string): PathSegment[] {
  const tokens = data.match(/[a-zA-Z]|[-+]?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/g) ?? []
  const segments: PathSegment[] = []
  let at = 0
  let command = ''
  let [x, y, startX, startY] = [0, 0, 0, 0]
  /** Where a smooth curve takes its first control point from. */
  let control: { readonly of: 'C' | 'Q'; readonly x: number; readonly y: number } | undefined
  while (at < tokens.length) {
    if (/[a-zA-Z]/.test(tokens[at]!)) command = tokens[at++]!
    else if (command === 'M') command = 'L'
    else if (command === 'm') command = 'l'
    const name = command.toUpperCase()
    const count = ARGUMENTS[name]
    if (count === undefined || (name === 'Z' && at < tokens.length && !/[a-zA-Z]/.test(tokens[at]!))) break
    if (name === 'A') separateArcFlags(tokens, at)
    const values = tokens.slice(at, at + count).map(Number)
    if (values.length < count || values.some(Number.isNaN)) break
    at += count
    const isRelative = command !== name
    const [dx, dy] = isRelative ? [x, y] : [0, 0]
    const point = (i: number): [number, number] => [values[i]! + dx, values[i + 1]! + dy]
    let next: typeof control
    if (name === 'Z') {
      segments.push({ type: 'Z', points: [] })
      ;[x, y] = [startX, startY]
    } else if (name === 'H' || name === 'V') {
      if (name === 'H') x = values[0]! + dx
      else y = values[0]! + dy
      segments.push({ type: 'L', points: [x, y] })
    } else if (name === 'M' || name === 'L') {
      ;[x, y] = point(0)
      if (name === 'M') [startX, startY] = [x, y]
      segments.push({ type: name, points: [x, y] })
    } else if (name === 'C' || name === 'S') {
      const first = name === 'C' ? point(0) : control?.of === 'C' ? [2 * x - control.x, 2 * y - control.y] : [x, y]
      const second = point(name === 'C' ? 2 : 0)
      const end = point(name === 'C' ? 4 : 2)
      segments.push({ type: 'C', points: [...first, ...second, ...end] })
      next = { of: 'C', x: second[0], y: second[1] }
      ;[x, y] = end
    } else if (name === 'Q' || name === 'T') {
      const middle: readonly number[] =
        name === 'Q' ? point(0) : control?.of === 'Q' ? [2 * x - control.x, 2 * y - control.y] : [x, y]
      const end = point(name === 'Q' ? 2 : 0)
      segments.push(quadratic(x, y, middle[0]!, middle[1]!, end[0], end[1]))
      next = { of: 'Q', x: middle[0]!, y: middle[1]! }
      ;[x, y] = end
    } else {
      const end = point(5)
      segments.push(...svgArc(x, y, values, end))
      ;[x, y] = end
    }
    control = next
  }
  return segments
}

/** Flags of an arc may stand without a gap before what follows: "a5 5 0 0110 10". */
function separateArcFlags(tokens: string[], at: number): void {
  for (const flag of [at + 3, at + 4]) {
    const token = tokens[flag]
    if (token && token.length > 1) tokens.splice(flag, 1, token[0]!, token.slice(1))
  }
}

function quadratic(x0: number, y0: number, x1: number, y1: number, x2: number, y2: number): PathSegment {
  const third = (from: number, to: number) => from + (2 * (to - from)) / 3
  return { type: 'C', points: [third(x0, x1), third(y0, y1), third(x2, x1), third(y2, y1), x2, y2] }
}

function svgArc(x: number, y: number, values: readonly number[], [endX, endY]: readonly [number, number]) {
  let [rx, ry] = [Math.abs(values[0]!), Math.abs(values[1]!)]
  const [degrees, large, sweep] = [values[2]!, values[3]!, values[4]!]
  if (!rx || !ry || (x === endX && y === endY)) return [{ type: 'L', points: [endX, endY] } as const]
  // In the ellipse's own frame, where it is a circle of radius 1.
  const back = rotation(-degrees)
  const [halfX, halfY] = transformPoint(back, (x - endX) / 2, (y - endY) / 2)
  const stretch = Math.hypot(halfX / rx, halfY / ry)
  if (stretch > 1) [rx, ry] = [rx * stretch, ry * stretch]
  const [ux, uy] = [halfX / rx, halfY / ry]
  const length = ux * ux + uy * uy
  const offset = Math.sqrt(Math.max(0, 1 / length - 1)) * (large === sweep ? -1 : 1)
  const [cx, cy] = [uy * offset, -ux * offset]
  const from = Math.atan2(uy - cy, ux - cx)
  let turn = Math.atan2(-uy - cy, -ux - cx) - from
  if (sweep && turn < 0) turn += 2 * Math.PI
  if (!sweep && turn > 0) turn -= 2 * Math.PI
  const forward = multiply(rotation(degrees), [rx, 0, 0, ry, 0, 0])
  const [centreX, centreY] = transformPoint(forward, cx, cy)
  const place: Matrix = [
    forward[0],
    forward[1],
    forward[2],
    forward[3],
    centreX + (x + endX) / 2,
    centreY + (y + endY) / 2,
  ]
  return circleArc(from, turn, place)
}

/** A stretch of the unit circle about the origin, put in its place by the matrix. Angles are radians. */
export function circleArc(from: number, turn: number, place: Matrix): PathSegment[] {
  const pieces = Math.max(1, Math.ceil(Math.abs(turn) / (Math.PI / 2) - 1e-6))
  const step = turn / pieces
  const reach = (4 / 3) * Math.tan(step / 4)
  const segments: PathSegment[] = []
  for (let i = 0; i < pieces; i++) {
    const [a, b] = [from + i * step, from + (i + 1) * step]
    segments.push({
      type: 'C',
      points: [
        ...transformPoint(place, Math.cos(a) - reach * Math.sin(a), Math.sin(a) + reach * Math.cos(a)),
        ...transformPoint(place, Math.cos(b) + reach * Math.sin(b), Math.sin(b) - reach * Math.cos(b)),
        ...transformPoint(place, Math.cos(b), Math.sin(b)),
      ],
    })
  }
  return segments
}

/** Lengths are kept to a ten-thousandth of a pixel, so that every machine computes the same drawing. */
export const roundLength = (value: number): number => Math.round(value * 10_000) / 10_000 || 0

export function formatPathData(segments: readonly PathSegment[]): string {
  let text = ''
  for (const { type, points } of segments) {
    text += text ? ` ${type}` : type
    for (const value of points) text += ` ${roundLength(value)}`
  }
  return text
}

/** The box of all points, control points too; nothing for an empty path. */
export function pathBounds(segments: readonly PathSegment[]) {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { points } of segments) {
    for (let i = 0; i < points.length; i += 2) {
      left = Math.min(left, points[i]!)
      right = Math.max(right, points[i]!)
      top = Math.min(top, points[i + 1]!)
      bottom = Math.max(bottom, points[i + 1]!)
    }
  }
  return left <= right ? { left, top, right, bottom } : undefined
}

/** The matrix of an SVG `transform` text; slanting isn't known. */
export function parseSvgTransform(text: string): Matrix {
  let matrix = IDENTITY
  for (const [, name, list] of text.matchAll(/(matrix|translate|scale|rotate)\s*\(([^)]*)\)/gi)) {
    const numbers = list!
      .split(/[\s,]+/)
      .filter(Boolean)
      .map(Number)
      .filter(Number.isFinite)
    const [a = 0, b, c] = numbers
    const kind = name!.toLowerCase()
    if (kind === 'matrix') {
      if (numbers.length >= 6) matrix = multiply(matrix, numbers.slice(0, 6) as unknown as Matrix)
    } else if (kind === 'translate') matrix = multiply(matrix, [1, 0, 0, 1, a, b ?? 0])
    else if (kind === 'scale') {
      const scale = numbers.length ? a : 1
      matrix = multiply(matrix, [scale, 0, 0, b ?? scale, 0, 0])
    } else matrix = multiply(matrix, rotationAbout(a, b ?? 0, c ?? 0))
  }
  return matrix
}

/** The corners of a path, with some points of its curves: near enough for what stands on it or lies within. */
export function pointsAlongPath(path: readonly PathSegment[], piecesOfCurve = 16): Point[] {
  const along: Point[] = []
  for (const { type, points } of path) {
    const from = along.at(-1)
    if (type !== 'C' || !from) {
      if (points.length) along.push({ x: points[0]!, y: points[1]! })
      continue
    }
    const [x1, y1, x2, y2, x3, y3] = points as [number, number, number, number, number, number]
    for (let piece = 1; piece <= piecesOfCurve; piece++) {
      const t = piece / piecesOfCurve
      const at = (a: number, b: number, c: number, d: number) =>
        a * (1 - t) ** 3 + 3 * b * t * (1 - t) ** 2 + 3 * c * t ** 2 * (1 - t) + d * t ** 3
      along.push({ x: at(from.x, x1, x2, x3), y: at(from.y, y1, y2, y3) })
    }
  }
  return along
}
