/*
 * Turns path data into the text of a Geometry section. The path is parsed and brought into the
 * shape's inches first. When a band is given and the path has no curves, rows that hold the band's
 * line in place are tried; if no point lies there, the general rows are written, as shares of the
 * size where possible. Both ways end in `section`, which adds the flags and removes surplus rows
 * of the master, so rows must be numbered from 1 without gaps before that.
 */
import { tag } from '@/ooxml'
import {
  type LaneBand,
  type Matrix,
  parsePathData,
  type PathSegment,
  roundLength,
  transformPath,
} from '@/diagram/model'
import type { Row } from '../sheet/sheet'
import { cellNumber, cellTag } from './sheet-editor'

export interface OutlineFlags {
  readonly noFill?: boolean
  readonly noLine?: boolean
}

/**
 * An outline as a section of a file. `toInches` brings path points into the shape's own inches; with a size, points are
 * written as shares of it, so that the outline follows the shape.
 */
export function outlineSection(
  index: number,
  d: string,
  toInches: Matrix,
  flags: OutlineFlags,
  size?: readonly [width: number, height: number],
  inherited: readonly Row[] = [],
  /** In inches: a line there keeps its distance from the beginning of the shape. */
  band?: LaneBand,
): string {
  const segments = transformPath(parsePathData(d), toInches)
  if (band && size && segments.every(({ type }) => type !== 'C')) {
    const rows = bandRows(segments, size, band)
    if (rows) return section(index, flags, rows, inherited)
  }
  // A line without width or height can't be divided by it, so its points stay in inches as plain
  // `MoveTo` and `LineTo`.
  const isRelative = size !== undefined && size[0] !== 0 && size[1] !== 0
  const [width, height] = isRelative ? size : [1, 1]
  const rows: string[] = []
  const prefix = isRelative ? 'Rel' : ''
  const row = (type: string, numbers: Readonly<Record<string, number>>) =>
    rows.push(
      tag(
        'Row',
        { T: type, IX: rows.length + 1 },
        Object.entries(numbers)
          .map(([name, value]) => cellTag(name, cellNumber(value)))
          .join(''),
      ),
    )
  const x = (value: number) => value / width
  const y = (value: number) => value / height
  let [startX, startY, atX, atY] = [0, 0, 0, 0]
  for (const { type, points } of segments) {
    // The last two numbers are the end point for moves, lines and curves alike. A closing segment
    // has none and falls back to the start of its subpath.
    const [endX = startX, endY = startY] = points.slice(-2)
    if (type === 'M') {
      row(`${prefix}MoveTo`, { X: x(endX), Y: y(endY) })
      ;[startX, startY] = [endX, endY]
    } else if (type === 'C') {
      const [a, b, c, d_] = points as [number, number, number, number]
      const cells = { X: x(endX), Y: y(endY), A: x(a), B: y(b), C: x(c), D: y(d_) }
      // Curves are only written in shares; lines without height have none.
      if (isRelative) row('RelCubBezTo', cells)
      else for (const point of flattened([atX, atY, ...points])) row('LineTo', { X: point[0], Y: point[1] })
    } else if (type === 'L' || Math.hypot(endX - atX, endY - atY) > 1e-9) {
      row(`${prefix}LineTo`, { X: x(endX), Y: y(endY) })
    }
    ;[atX, atY] = [endX, endY]
  }
  return section(index, flags, rows, inherited)
}

function section(index: number, flags: OutlineFlags, rows: string[], inherited: readonly Row[]): string {
  // What the master's outline has beyond these rows mustn't show.
  for (const { key, type } of inherited) {
    // With three rows written and five in the master, 4 and 5 are marked as deleted. `rows` grows
    // as this runs, so keys have to come in ascending order: after 5, a 4 would be passed over.
    if (Number(key) > rows.length) rows.push(tag('Row', { T: type, IX: key, Del: 1 }))
  }
  const flag = (name: string, value: boolean | undefined) => cellTag(name, value ? 1 : 0)
  const cells = flag('NoFill', flags.noFill) + flag('NoLine', flags.noLine) + flag('NoShow', false)
  return tag('Section', { N: 'Geometry', IX: index }, cells + rows.join(''))
}

/** An outline with a line at the end of the band; nothing when it has none there. */
function bandRows(
  segments: readonly PathSegment[],
  [width, height]: readonly [number, number],
  { axis, depth }: LaneBand,
): string[] | undefined {
  // Depth counts from the left for x and from the top for y: with height 2 and depth 0.5 the line
  // is at y 1.5. A hundredth of an inch of rounding is let through.
  const isAtBand = (x: number, y: number) => Math.abs((axis === 'x' ? x : height - y) - depth) < 0.01
  if (!segments.some(({ points: [x, y] }) => x !== undefined && isAtBand(x, y!))) return undefined
  const share = (name: string, side: string, value: number, length: number) =>
    cellTag(name, cellNumber(value), { formula: `${side}*${roundLength(length ? value / length : 0)}` })
  // Closing segments carry no points, so they are written as a line back to the last move.
  let start: readonly number[] = []
  return segments.map(({ type, points }, index) => {
    if (type === 'M') start = points
    const [x, y] = (type === 'Z' ? start : points) as [number, number]
    const isKept = isAtBand(x, y)
    // On the band X is a bare number, so it stays put when Width changes, while other points scale
    // with it. For y, `Height-0.5IN` keeps the distance from the top in the same way.
    const across = isKept && axis === 'x' ? cellTag('X', cellNumber(x)) : share('X', 'Width', x, width)
    const down =
      isKept && axis === 'y'
        ? cellTag('Y', cellNumber(y), { formula: `Height-${roundLength(depth)}IN` })
        : share('Y', 'Height', y, height)
    return tag('Row', { T: type === 'M' ? 'MoveTo' : 'LineTo', IX: index + 1 }, across + down)
  })
}

function flattened(points: readonly number[]): [number, number][] {
  const [x0, y0, x1, y1, x2, y2, x3, y3] = points as [number, number, number, number, number, number, number, number]
  // Sixteen points at t = 1/16 up to 1. The curve's start is left out because the pen is already
  // there, and the last point is exactly its end.
  return Array.from({ length: 16 }, (_, i) => {
    const [t, u] = [(i + 1) / 16, 1 - (i + 1) / 16]
    const [a, b, c, d] = [u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t]
    return [a * x0 + b * x1 + c * x2 + d * x3, a * y0 + b * y1 + c * y2 + d * y3]
  })
}
