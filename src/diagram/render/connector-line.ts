/*
 * Finds out where a connector's arrowheads go, from the points of its drawn line, and gives each
 * as an outline with the matrix that sizes, turns and places it.
 */
import { arrowheadPath } from '@/graphics/shapes'
import { type Matrix, parsePathData, type VsdxArrow, type VsdxConnector } from '../model'

export interface Arrowhead {
  readonly d: string
  readonly place: Matrix
}

const SCALES = { small: 0.7, medium: 1, large: 1.5 }

/** The heads of both ends, their tips on the line's ends, in the direction in which the line arrives there. */
export function connectorArrowheads(connector: VsdxConnector, line: string): Arrowhead[] {
  const { startArrow, endArrow, arrowSize = 'medium', strokeWidth = 1 } = connector
  const heads = [arrowPath(startArrow), arrowPath(endArrow)]
  if (!heads.some(Boolean)) return []
  const points = parsePathData(line).flatMap(({ points: numbers }) => {
    const pairs: [number, number][] = []
    for (let i = 0; i < numbers.length; i += 2) pairs.push([numbers[i]!, numbers[i + 1]!])
    return pairs
  })
  // Heads grow with their line, but slower.
  const scale = (SCALES[arrowSize] * (8.2 + 2.2 * Math.max(0.5, strokeWidth))) / 7.5
  return heads.flatMap((d, index) => {
    // The end's head reads the points backwards, so that the tip comes first for both.
    const way = index ? points.toReversed() : points
    const tip = way[0]
    // Points on the tip itself give no direction; a line with no others gets no heads.
    const from = tip && way.find(([x, y]) => Math.hypot(x - tip[0], y - tip[1]) > 0.01)
    if (!d || !tip || !from) return []
    const angle = Math.atan2(tip[1] - from[1], tip[0] - from[0])
    const [cos, sin] = [Math.cos(angle) * scale, Math.sin(angle) * scale]
    // The matrix brings the point (8, 4) of the head's outline exactly onto the tip, whatever the
    // angle and scale.
    return [{ d, place: [cos, sin, -sin, cos, tip[0] - 8 * cos + 4 * sin, tip[1] - 8 * sin - 4 * cos] as const }]
  })
}

const arrowPath = (arrow: VsdxArrow | undefined) => (arrow === undefined ? '' : arrowheadPath(String(arrow)))
