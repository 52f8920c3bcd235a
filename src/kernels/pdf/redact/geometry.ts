import { apply, type Box, invert, type Matrix, movedBox } from '@/kernels/pdf-core'

export type Point = readonly [number, number]

export const meets = (a: Box | readonly number[], b: Box): boolean =>
  a[0]! < b[2] && a[2]! > b[0] && a[1]! < b[3] && a[3]! > b[1]

export const isWithin = (inner: readonly number[], outer: Box): boolean =>
  inner[0]! >= outer[0] - 0.01 &&
  inner[1]! >= outer[1] - 0.01 &&
  inner[2]! <= outer[2] + 0.01 &&
  inner[3]! <= outer[3] + 0.01

/** The signed distance of a point from a line; positive on the side that is kept. */
type Side = (point: Point) => number

/** The sides of a region of the page, in the space that a matrix leads from. */
function sides(region: Box, matrix: Matrix): { left: Side; right: Side; below: Side; above: Side } {
  const at = ([x, y]: Point) => apply(matrix, x, y)
  return {
    left: (point) => region[0] - at(point)[0],
    right: (point) => at(point)[0] - region[2],
    below: (point) => region[1] - at(point)[1],
    above: (point) => at(point)[1] - region[3],
  }
}

const between = (a: Point, b: Point, part: number): Point => [a[0] + (b[0] - a[0]) * part, a[1] + (b[1] - a[1]) * part]

/** The part of an area on one side of a line. */
function clipArea(area: readonly Point[], side: Side): Point[] {
  const kept: Point[] = []
  for (const [index, point] of area.entries()) {
    const next = area[(index + 1) % area.length]!
    const [here, there] = [side(point), side(next)]
    if (here >= 0) kept.push(point)
    if (here >= 0 !== there >= 0) kept.push(between(point, next, here / (here - there)))
  }
  return kept.length > 2 ? kept : []
}

/** Areas without what lies in a region. The pieces don't overlap, so that they are filled like the whole. */
export function cutAreas(areas: readonly (readonly Point[])[], region: Box, matrix: Matrix): Point[][] {
  const { left, right, below, above } = sides(region, matrix)
  const notLeft: Side = (point) => -left(point)
  const notRight: Side = (point) => -right(point)
  return areas.flatMap((area) => {
    const middle = clipArea(clipArea(area, notLeft), notRight)
    return [clipArea(area, left), clipArea(area, right), clipArea(middle, below), clipArea(middle, above)].filter(
      (piece) => piece.length > 0,
    )
  })
}

/** Lines without what lies in a region. */
export function cutLines(lines: readonly (readonly Point[])[], region: Box, matrix: Matrix): Point[][] {
  const all = Object.values(sides(region, matrix))
  return lines.flatMap((line) => {
    const result: Point[][] = []
    let current: Point[] = []
    const end = () => {
      if (current.length > 1) result.push(current)
      current = []
    }
    for (let index = 0; index + 1 < line.length; index++) {
      const [from, to] = [line[index]!, line[index + 1]!]
      // The stretch of the line that is on the inner side of all four edges.
      let [enter, leave] = [0, 1]
      for (const side of all) {
        const [a, b] = [side(from), side(to)]
        if (a >= 0 && b >= 0) [enter, leave] = [1, 0]
        else if (a >= 0) enter = Math.max(enter, a / (a - b))
        else if (b >= 0) leave = Math.min(leave, a / (a - b))
      }
      if (current.length === 0) current.push(from)
      if (enter >= leave) current.push(to)
      else {
        if (enter > 0) current.push(between(from, to, enter))
        end()
        if (leave < 1) current.push(between(from, to, leave), to)
      }
    }
    end()
    return result
  })
}

/** A region in the space of something that a matrix puts on the page. */
export function regionWithin(region: Box, matrix: Matrix): Box | undefined {
  const back = invert(matrix)
  return back && (movedBox(back, region) as Box)
}
