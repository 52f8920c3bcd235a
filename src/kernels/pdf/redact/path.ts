/*
 * Collects the path operators of page content as lists of points, then tells whether the path
 * meets a region and what is left of it without the regions. `add` takes the operators in their
 * order, as each goes on from the point before; the questions come after and change nothing.
 * Points stay in the path's own coordinates, and the matrix relates them to the regions. Nothing
 * empties a builder, so each path needs a new one.
 */
import { type Box, type Matrix, movedBox, type PdfValue } from '@/kernels/pdf-core'
import { numbers } from '../drawing'
import { cutAreas, cutLines, meets, type Point } from './geometry'

/**
 * A closed part doesn't repeat its first point at the end; `isClosed` stands for that last line.
 */
interface SubPath {
  readonly points: Point[]
  isClosed: boolean
}

/** So many straight pieces stand for a curve. */
const curveSteps = 8

/** The path that is being built, with curves as short lines. */
export class PathBuilder {
  private readonly parts: SubPath[] = []
  /** Where its first operator stands in the content. */
  start = -1
  /** One upright rectangle and nothing else. */
  isRectangle = true

  get isEmpty(): boolean {
    return this.start < 0
  }

  /** Whether the operator belongs to a path. */
  add(operator: string, operands: readonly PdfValue[], start: number): boolean {
    // Operands that are missing or no numbers count as 0.
    const values = operands.map((value) => (typeof value === 'number' ? value : 0))
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = values
    const isFirst = this.isEmpty
    const last = this.parts.at(-1)
    const from = last?.points.at(-1) ?? [a, b]
    switch (operator) {
      case 'm':
        this.parts.push({ points: [[a, b]], isClosed: false })
        break
      case 'l':
        this.open().push([a, b])
        break
      case 'c':
        this.curve(from, [a, b], [c, d], [e, f])
        break
      case 'v':
        // `v` uses the current point as its first control point; `y` below uses its end as the
        // second.
        this.curve(from, from, [a, b], [c, d])
        break
      case 'y':
        this.curve(from, [a, b], [c, d], [c, d])
        break
      case 'h':
        if (last) last.isClosed = true
        break
      case 're':
        this.parts.push({
          points: [
            [a, b],
            [a + c, b],
            [a + c, b + d],
            [a, b + d],
          ],
          isClosed: true,
        })
        break
      default:
        return false
    }
    // Operators that don't belong to a path have returned before this and leave the state alone.
    if (isFirst) this.start = start
    this.isRectangle = isFirst && operator === 're'
    return true
  }

  /** Points of the part that goes on; after closing, a new one begins where the last began. */
  private open(): Point[] {
    let last = this.parts.at(-1)
    if (!last || last.isClosed) {
      last = { points: last ? [last.points[0]!] : [], isClosed: false }
      this.parts.push(last)
    }
    return last.points
  }

  /**
   * Adds eight points but not the start, which the open part normally ends with. From 0, 0 to 8, 0
   * with controls 0, 8 and 8, 8, the fourth step gives 4, 6; the last lands on the end.
   */
  private curve(from: Point, first: Point, second: Point, to: Point): void {
    const points = this.open()
    for (let step = 1; step <= curveSteps; step++) {
      const t = step / curveSteps
      const s = 1 - t
      const at = (axis: 0 | 1) =>
        s * s * s * from[axis] + 3 * s * s * t * first[axis] + 3 * s * t * t * second[axis] + t * t * t * to[axis]
      points.push([at(0), at(1)])
    }
  }

  /** Whether what is painted reaches into a region. */
  meets(region: Box, matrix: Matrix, lineWidth: number): boolean {
    const xs: number[] = []
    const ys: number[] = []
    for (const { points } of this.parts) {
      for (const [x, y] of points) {
        xs.push(x)
        ys.push(y)
      }
    }
    if (!xs.length) return false
    // Spreading a very long list into `Math.min` could exceed the limit for arguments.
    const least = (values: readonly number[]) => values.reduce((a, b) => Math.min(a, b))
    const most = (values: readonly number[]) => values.reduce((a, b) => Math.max(a, b))
    const half = lineWidth / 2
    // Compares the box around the whole path, so a path that merely runs around a region counts
    // too.
    return meets(movedBox(matrix, [least(xs) - half, least(ys) - half, most(xs) + half, most(ys) + half]), region)
  }

  /** The areas that are left when regions are taken out, as content. */
  areasWithout(regions: readonly Box[], matrix: Matrix): string {
    // Each region cuts what the one before has left.
    let areas: readonly (readonly Point[])[] = this.parts.map(({ points }) => points)
    for (const region of regions) areas = cutAreas(areas, region, matrix)
    return areas.map((points) => `${pathOf(points)}h\n`).join('')
  }

  linesWithout(regions: readonly Box[], matrix: Matrix, closes: boolean, lineWidth: number): string {
    const lastIndex = this.parts.length - 1
    let lines: readonly (readonly Point[])[] = this.parts.map(({ points, isClosed }, index) =>
      isClosed || (closes && index === lastIndex) ? [...points, points[0]!] : points,
    )
    // The regions are not in the path's coordinates, so the line width is scaled by the mean
    // growth of the matrix: scales of 2 and 8 give 4, and a width of 3 widens each region by 6 on
    // all sides. A line cut at its middle would otherwise still reach in.
    const scale = Math.sqrt(Math.abs(matrix[0] * matrix[3] - matrix[1] * matrix[2]))
    const half = (lineWidth * scale) / 2
    for (const [left, bottom, right, top] of regions) {
      lines = cutLines(lines, [left - half, bottom - half, right + half, top + half], matrix)
    }
    return lines.map(pathOf).join('')
  }
}

const pathOf = (points: readonly Point[]): string =>
  points.map(([x, y], index) => `${numbers(x, y)} ${index ? 'l' : 'm'}\n`).join('')
