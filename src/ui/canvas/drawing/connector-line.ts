import {
  arrowheadPath,
  connectorPath,
  connectorRoutePoints,
  cutPath,
  formatPathData,
  type Matrix,
  parsePathData,
  transformPath,
} from '@/graphics/shapes'
import type { DrawingElement, Point } from '@/graphics/shapes'
import { polylinePathWithStraightEnd } from './box-styles'

export interface Arrowhead {
  readonly d: string
  readonly transform: string
}

export interface ConnectorLine {
  /** The whole way, for the pointer. */
  readonly d: string
  /** The way without what the arrowheads cover. */
  readonly line: string
  readonly arrowheads: readonly Arrowhead[]
}

const DASHES = { solid: undefined, dash: [5, 3], dot: [0.1, 2.5] } as const

/** For the attribute `stroke-dasharray`. */
export const dashArray = ({ dashPattern = 'solid', strokeWidth = 1.5 }: DrawingElement): string | undefined =>
  DASHES[dashPattern]?.map((length) => length * Math.max(1, strokeWidth)).join(' ')

const headScale = (strokeWidth: number) => 0.7 + 0.3 * strokeWidth

/** An arrowhead whose tip stands at `tip`, seen from `from`. */
function headAt(d: string, tip: Point, from: Point, scale: number): Arrowhead {
  const angle = (Math.atan2(tip.y - from.y, tip.x - from.x) * 180) / Math.PI
  return { d, transform: `translate(${tip.x} ${tip.y}) rotate(${angle}) scale(${scale}) translate(-8 -4)` }
}

/**
 * The outline of a shape with arrows at its ends, in pixels; nothing when it has none or is closed. `toPixels` leads there
 * from the coordinates of `d`.
 */
export function openOutline(
  d: string,
  { startArrow, endArrow, strokeWidth = 1.5 }: DrawingElement,
  toPixels: Matrix,
): Omit<ConnectorLine, 'd'> | undefined {
  const [start, end] = [arrowheadPath(startArrow), arrowheadPath(endArrow)]
  if (!start && !end) return undefined
  const scale = headScale(strokeWidth)
  const whole = formatPathData(transformPath(parsePathData(d), toPixels))
  const line = cutPath(whole, start ? 3 * scale : 0, end ? 3 * scale : 0)
  if (!line) return undefined
  const endsOf = (path: string): readonly [Point, Point] => {
    const numbers = path.match(/-?[\d.]+(?:e-?\d+)?/g)!.map(Number)
    return [
      { x: numbers[0]!, y: numbers[1]! },
      { x: numbers.at(-2)!, y: numbers.at(-1)! },
    ]
  }
  const [[from, to], [cutFrom, cutTo]] = [endsOf(whole), endsOf(line)]
  return {
    line,
    arrowheads: [
      ...(start ? [headAt(start, from, cutFrom, scale)] : []),
      ...(end ? [headAt(end, to, cutTo, scale)] : []),
    ],
  }
}

/** Paths of connectors begin and end with a straight stretch, from which the arrowheads take their direction. */
export function connectorLine(connector: DrawingElement): ConnectorLine {
  const { startArrow, endArrow, strokeWidth = 1.5 } = connector
  const scale = headScale(strokeWidth)
  const heads = { start: arrowheadPath(startArrow), end: arrowheadPath(endArrow) }
  const headLength = 8 * scale
  const route = connectorRoutePoints(connector)
  const [from, to] = route.slice(-2)
  // A last stretch shorter than the arrowhead would turn it aside.
  const isCramped =
    connector.connectorType === 'elbow' && !!heads.end && Math.hypot(to!.x - from!.x, to!.y - from!.y) < headLength
  const d = isCramped ? polylinePathWithStraightEnd(route, headLength) : connectorPath(connector)
  // "M x y L x y … x y L x y"
  const words = d.split(' ')
  if (words.length < 6) return { d, line: d, arrowheads: [] }
  const point = (index: number): Point => ({ x: Number(words.at(index)), y: Number(words.at(index + 1)) })
  const ends = { start: { tip: point(1), from: point(4) }, end: { tip: point(-2), from: point(-5) } }
  let line = d
  const arrowheads: Arrowhead[] = []
  for (const side of ['start', 'end'] as const) {
    if (!heads[side]) continue
    const { tip, from } = ends[side]
    const length = Math.hypot(tip.x - from.x, tip.y - from.y)
    arrowheads.push(headAt(heads[side], tip, from, scale))
    const cut = Math.min(3 * scale, length / 2)
    const share = length ? cut / length : 0
    const x = tip.x + (from.x - tip.x) * share
    const y = tip.y + (from.y - tip.y) * share
    line =
      side === 'start'
        ? line.replace(/^M \S+ \S+/, `M ${x} ${y}`)
        : `${line.slice(0, line.lastIndexOf('L'))}L ${x} ${y}`
  }
  return { d, line, arrowheads }
}
